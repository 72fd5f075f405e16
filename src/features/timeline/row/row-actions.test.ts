/*
 * Checks what the actions of a timeline row do with the core's and the system's answers, above all
 * what the reader is told when something fails. The tests share one paired core: each scripts the
 * host's answer by request name, fires an action, and then waits for the effect, because the work
 * goes on after the call returns. Toasts are gathered in a fresh list per test, so a list with
 * exactly one entry also shows that nothing was said twice.
 */
import { expect, test, vi } from "vitest";
import type { Toast } from "../../../common/controls/toasts/use-toast.ts";
import type { System } from "../../../common/core/system.ts";
import type { RequestName } from "../../../shared/core-port/requests.ts";
import { pairedCore } from "../../../testing/paired-core.ts";
import { type RowActions, rowActions } from "./use-row-actions.ts";

const pair = pairedCore();
const KEY = { roomId: "!room" };

/**
 * Only the system methods a test hands in exist; the cast hides the rest from the type checker, so
 * an action that reaches for another one throws. Toasts land in the returned array in the order
 * they are raised.
 */
function actionsOn(system: Partial<System>) {
  const toasts: Toast[] = [];
  const actions = rowActions(
    pair.core,
    KEY,
    system as System,
    (toast) => toasts.push(toast),
    async () => false,
  );
  return { actions, toasts };
}

test("a link that no browser opens is noted in the log, and the reader hears of it", async () => {
  const { actions, toasts } = actionsOn({ openInBrowser: async () => false });
  actions.openLink("https://example.org");
  await vi.waitFor(() => expect(pair.logged).toHaveLength(1));
  expect(pair.logged[0]).toMatchObject({
    category: "common/controls/links/open-link",
    message: "a link could not be opened in the browser",
    fields: { roomId: "!room" },
  });
  // Looked at without another wait, so the toast has to be there by the time the log entry is
  // seen.
  expect(toasts).toEqual([{ kind: "Failure", text: "The link could not be opened in your browser." }]);
});

test("a link that the core can't make is not copied, and the reader hears of it", async () => {
  const copyText = vi.fn(async () => {});
  const { actions, toasts } = actionsOn({ copyText });
  pair.host.refuses("messageLink", "NotFound");
  actions.copyLink("$event");
  await vi.waitFor(() =>
    expect(toasts).toEqual([{ kind: "Failure", text: "The message's link could not be copied." }]),
  );
  // Checked only after the toast has come: by then the refusal has been dealt with, and a copy
  // made in spite of it would show.
  expect(copyText).not.toHaveBeenCalled();
});

// Each row holds the request to refuse, the toast expected for it and the call that sends it. The
// test's title takes up only the first.
test.each<[RequestName, string, (actions: RowActions) => unknown]>([
  ["retrySend", "The message could not be sent again.", ({ retrySend }) => retrySend("item")],
  ["cancelSend", "The message could not be removed.", ({ cancelSend }) => cancelSend("item")],
  ["react", "The reaction could not be changed.", ({ react }) => react("item", "👍")],
  ["deleteMessage", "The message could not be deleted.", ({ deleteMessage }) => deleteMessage("item")],
  ["longText", "The rest of the message could not be loaded.", ({ longText }) => longText("item", 2)],
])("the reader hears of it when %s is refused", async (request, text, act) => {
  const { actions, toasts } = actionsOn({});
  pair.host.refuses(request, "Forbidden");
  act(actions);
  await vi.waitFor(() => expect(toasts).toEqual([{ kind: "Failure", text }]));
});

test("a message is copied whole, however much of it is shown", async () => {
  const copyText = vi.fn(async () => {});
  const { actions } = actionsOn({ copyText });
  pair.host.answers("wholeText", "all of it");
  actions.copyText("item");
  await vi.waitFor(() => expect(copyText).toHaveBeenCalledWith("all of it"));
});

test("the quick reactions are read again after a reaction was added, not after one was taken away", async () => {
  const { actions } = actionsOn({});
  pair.host.answers("quickReactions", ["👍"]).answers("react", true);
  actions.react("item", "👍");
  await pair.host.asked("quickReactions");
  // The same call now comes back with false, which stands for a reaction taken away, where true
  // stood for one added.
  pair.host.answers("react", false);
  actions.react("item", "👍");
  await pair.host.asked("react", 2);
  // That nothing more is asked can't be waited for, so a second read gets 20 ms to turn up. The
  // one request counted below belongs to the first reaction.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(pair.host.sent("quickReactions")).toHaveLength(1);
});

test.each([
  [{ outcome: "Cancelled" as const }, []],
  [
    { outcome: "Failed" as const, kind: "Store", reason: "the disk is full" },
    [{ kind: "Failure", text: "The file could not be saved: the disk is full." }],
  ],
])("a save that came to %j says %j", async (outcome, expected) => {
  const saveFile = vi.fn(async () => outcome);
  const { actions, toasts } = actionsOn({ saveFile });
  actions.saveFile("item", "plan.pdf");
  await vi.waitFor(() =>
    expect(saveFile).toHaveBeenCalledWith({ kind: "TimelineRow", key: KEY, itemId: "item" }, "plan.pdf"),
  );
  // The wait above ends once the save is called, before its outcome is handled. One timer turn
  // lets the pending promise steps run; without it the empty list expected for "Cancelled" would
  // match too early.
  await new Promise((resolve) => setTimeout(resolve));
  expect(toasts).toEqual(expected);
});
