/*
 * Checks the notification broker with a fake core host and a fake desktop that write down what
 * they are asked. A test reports a page state, sends alerts through the captured listener, then
 * calls the events of the shown notifications as a desktop would. What was shown, opened, asked
 * and closed is compared at the end, in the order in which it happened.
 */
import { describe, expect, it } from "vitest";
import type { NotificationContent, NotificationEvents } from "../../desktop-shell/interface.ts";
import type { DesktopPlatform, PageState, RoomToOpen } from "../../shared/bridge/payloads.ts";
import { CoreError } from "../../shared/core-error.ts";
import type { Alert } from "../../shared/core-host-messages.ts";
import { startLog } from "../../shared/log.ts";
import { startAlerts } from "./notification-broker.ts";

const ALERT: Alert = { senderName: "Ada", body: "Hi", roomId: "!a", eventId: "$e" };
/**
 * The switch is on and no room is chosen, so an alert passes unless a test reports something else.
 */
const STATE: PageState = { desktopNotifications: true, autoUpdates: false, unreadTotal: 0 };

/** The broker with everything around it written down. */
function startBroker(platform: DesktopPlatform = "Linux", focused = true) {
  const shown: (NotificationContent & { readonly events: NotificationEvents })[] = [];
  const opened: RoomToOpen[] = [];
  const asked: string[] = [];
  const closed: string[] = [];
  // Does nothing until startAlerts hands over its listener, which happens before startBroker
  // returns.
  let alert: (alert: Alert) => void = () => undefined;
  const broker = startAlerts(
    {
      onAlert: (listener) => {
        alert = listener;
        return () => undefined;
      },
      replyToAlert: async (...reply) => {
        asked.push(`reply ${reply.join(" ")}`);
        // The text "late" is the sign for a reply that fails; it is written down before the error
        // is thrown.
        if (reply[2] === "late") throw new CoreError({ kind: "Failed", message: "the core host has stopped" });
      },
      // The push gives the new length, which is at least 1, so this answers true.
      markAlertRead: async (roomId) => asked.push(`read ${roomId}`) > 0,
    },
    {
      show: (content, events) => {
        shown.push({ ...content, events });
        // Closing writes the title down but calls no closed event, so the broker must forget the
        // notification by itself.
        return { close: () => closed.push(content.title) };
      },
      clicked: (room) => opened.push(room),
      focused: () => focused,
      platform,
    },
  );
  return { broker, shown, opened, asked, closed, alert: (next: Alert) => alert(next) };
}

describe("an alert", () => {
  const room = { chosenRoomId: "!a" };
  const thread = { ...ALERT, threadRootId: "$t" };
  // The columns are the name, whether it shows, the alert, the page's report and whether the
  // window has the focus.
  it.each<[string, boolean, Alert, Partial<PageState> | undefined, boolean]>([
    ["before the page's first report", false, ALERT, undefined, true],
    ["with the reader's switch off", false, ALERT, { desktopNotifications: false }, false],
    ["of another room", true, ALERT, {}, true],
    ["of the room that the reader looks at", false, ALERT, room, true],
    ["of the chosen room without the focus", true, ALERT, room, false],
    ["of the chosen room while a thread is open", false, ALERT, { ...room, openThreadRootId: "$t" }, true],
    ["of an open thread, whatever room is chosen", false, thread, { openThreadRootId: "$t" }, true],
    ["of a closed thread of the chosen room", true, thread, room, true],
  ])("%s: shows %s", (_, shows, alert, state, focused) => {
    const run = startBroker("Linux", focused);
    // Undefined means that no report was made at all, while an empty object reports the plain
    // state.
    if (state !== undefined) run.broker.report({ ...STATE, ...state });
    run.alert(alert);
    expect(run.shown.length).toBe(shows ? 1 : 0);
  });
});

it("opens the room of a click with exactly what the alert named, and closes the rest at the quit", () => {
  const run = startBroker();
  run.broker.report(STATE);
  // Three in one room are just within the limit, so none of them pushes out another.
  for (const alert of [ALERT, { ...ALERT, threadRootId: "$t", spaceId: "!s" }, { ...ALERT, senderName: "Ben" }])
    run.alert(alert);
  expect(run.shown[0]).toMatchObject({ title: "Ada", body: "Hi", actions: [] });
  expect(run.shown[0]).not.toHaveProperty("replyPlaceholder");
  // A click takes a notification off the broker's list. Two of three are clicked, so the later
  // close reaches Ben's alone.
  for (const { events } of run.shown.slice(0, 2)) events.clicked();
  expect(run.opened).toEqual([
    { roomId: "!a", eventId: "$e" },
    { roomId: "!a", eventId: "$e", threadRootId: "$t", spaceId: "!s" },
  ]);
  run.broker.close();
  expect(run.closed).toEqual(["Ben"]);
});

it("keeps only the latest notifications of a room and of invitations, and leaves mentions and those of other rooms", () => {
  const run = startBroker();
  run.broker.report(STATE);
  run.alert({ ...ALERT, roomId: "!b", senderName: "Ben" });
  run.alert({ ...ALERT, isMention: true, senderName: "Cleo" });
  // Five from one room with a limit of three close the first two. Ben's is of another room and
  // Cleo's is a mention, so both are counted apart.
  for (let count = 1; count <= 5; count += 1) run.alert({ ...ALERT, senderName: `Eve ${count}` });
  expect(run.closed).toEqual(["Eve 1", "Eve 2"]);
  // Without an event these count as invitations, together although their rooms differ: four less
  // three closes the first.
  for (let count = 1; count <= 4; count += 1)
    run.alert({ senderName: `Hanne ${count}`, body: "", roomId: `!${count}` });
  expect(run.closed.slice(2)).toEqual(["Hanne 1"]);
});

it("says once why a desktop shows no notifications, not at each message", () => {
  const told: string[] = [];
  const endLog = startLog(({ message }) => told.push(message));
  const run = startBroker();
  run.broker.report(STATE);
  // Three equal reasons are logged once and the changed one once more, which makes two lines.
  for (const reason of ["no service", "no service", "no service", "no answer"]) {
    run.alert(ALERT);
    run.shown.at(-1)?.events.failed(new Error(reason));
  }
  expect(told).toEqual(Array(2).fill("a notification could not be shown"));
  endLog();
});

it("sends replies and marks read on macOS, and says when a reply was not sent", async () => {
  const run = startBroker("macOS");
  run.broker.report(STATE);
  // Even on macOS an alert without an event gets no reply field, as there is no message to answer.
  run.alert({ senderName: "Ada", body: "no event", roomId: "!a" });
  for (let times = 0; times < 3; times += 1) run.alert(ALERT);
  expect(run.shown.map(({ replyPlaceholder }) => replyPlaceholder)).toEqual([
    undefined,
    ...Array(3).fill("Message @Ada"),
  ]);
  run.shown[1]?.events.replied("  *hi* ");
  // Index 0 is the button that marks as read.
  run.shown[2]?.events.acted(0);
  run.shown[3]?.events.replied("late");
  // The calls to the host are not awaited by the events, so a timer lets their promises settle
  // before the checks.
  await new Promise((later) => setTimeout(later));
  // The reply arrives with its spaces untouched: one from the join and two of its own stand before
  // the star.
  expect(run.asked).toEqual(["reply !a $e   *hi* ", "read !a", "reply !a $e late"]);
  // Four alerts took the indexes 0 to 3, so 4 is the notice about the failed reply. A click on it
  // opens the room of the alert that was answered.
  expect(run.shown[4]).toMatchObject({ title: "Your reply to Ada was not sent.", body: "the core host has stopped" });
  run.shown[4]?.events.clicked();
  expect(run.opened).toEqual([{ roomId: "!a", eventId: "$e" }]);
});
