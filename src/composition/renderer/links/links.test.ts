/*
 * Tests the links that join the page's stores to the main process and the core host. Each test
 * builds one link, drives it through fake signals, window events or store values, and checks what
 * arrived on the other side. Three of them share one paired core, so its account and recorded
 * requests carry over from test to test, while the window need test has a store of its own. Links
 * are closed at the end, so that they don't react during later tests.
 */
import { expect, test, vi } from "vitest";
import { PageStores } from "../../../common/core/page-stores.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import type { PageState, RoomToOpen } from "../../../shared/bridge/payloads.ts";
import type { Account } from "../../../shared/core-port/account.ts";
import { pairedCore } from "../../../testing/paired-core.ts";
import { room } from "../../../testing/records.ts";
import { MainProcessLink } from "./main-process-link.ts";
import { PresenceLink } from "./presence-link.ts";
import { ReconnectLink } from "./reconnect-link.ts";
import { WindowNeedLink } from "./window-need-link.ts";

// Nobody writes anywhere.
vi.stubGlobal("document", { activeElement: null });
/**
 * The first test expects an empty list of requests, so nothing may ask this host for anything
 * before it.
 */
const pair = pairedCore();

/** Something that tells its listeners when the test says so. */
function signal<Value>() {
  // A set, so a listener that is added twice is told once.
  const listeners = new Set<(value: Value) => void>();
  return {
    follow(listener: (value: Value) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    tell(value: Value) {
      for (const listener of listeners) listener(value);
    },
  };
}

test("a session that begins is told of an idling reader and a hidden window, and then of each change", async () => {
  const { core, host } = pair;
  // The refusal is deliberate: it shows that a failed request is logged and doesn't keep the link
  // from sending the next one.
  host.answers("setIdle", undefined).refuses("setPresencePaused", "Failed");
  const [idle, visible] = [signal<boolean>(), signal<void>()];
  let isHidden = true;
  const visibility = { isHidden: () => isHidden, onChange: visible.follow };
  const link = new PresenceLink({ onIdle: idle.follow }, core, visibility);
  // Both signs come before there is a session, so nothing may be sent yet. The link has to
  // remember the idling for the sign-in.
  idle.tell(true);
  visible.tell();
  expect(host.requests).toEqual([]);
  await pair.signIn("@ada:home");
  await host.asked("setPresencePaused");
  idle.tell(false);
  isHidden = false;
  visible.tell();
  await host.asked("setPresencePaused", 2);
  // Each inner list holds the arguments of one call: true for the state at sign-in, false for the
  // change after it.
  expect([host.sent("setIdle"), host.sent("setPresencePaused")]).toEqual([
    [[true], [false]],
    [[true], [false]],
  ]);
  // One line for each of the two refused pauses.
  await vi.waitFor(() => expect(pair.logged).toHaveLength(2));
  link.close();
  // Closing the link must also end its subscription to the account.
  await vi.waitFor(() => expect(host.follows("account")).toEqual([]));
});

test("a reader who comes back to an offline window has it reconnect at once, but not at each key", async () => {
  const { core, host } = pair;
  host.answers("reconnect", undefined);
  const window = new EventTarget();
  const link = new ReconnectLink(core, window);
  const happens = (...signs: readonly string[]) => signs.forEach((sign) => void window.dispatchEvent(new Event(sign)));
  await pair.signIn("@ada:home");
  // The session isn't offline yet, so these signs must not ask for anything. A request from them
  // would spoil the count below.
  happens("focus", "online");
  host.starts("account", { kind: "SignedIn", userId: "@ada:home", sync: "Offline" });
  const unfollow = core.account.subscribe(() => undefined);
  await vi.waitFor(() => expect(core.account.snapshot()).toMatchObject({ sync: "Offline" }));
  // Three signs in a row bring a single request at first; the second follows later, on behalf of
  // the last sign.
  happens("keydown", "keydown", "pointerdown");
  await host.asked("reconnect");
  expect(host.sent("reconnect")).toHaveLength(1);
  // The last sign counts too, if only after a while.
  await host.asked("reconnect", 2);
  unfollow();
  link.close();
});

test("the window is needed each time the reader comes to have to sign in", () => {
  const account = new ValueStore<Account>({ kind: "Restoring" });
  const needWindow = vi.fn();
  const link = new WindowNeedLink({ needWindow }, account);
  const userId = "@ada:home";
  const times = [
    { kind: "SignedOut" },
    { kind: "SigningIn", step: "Password" },
    { kind: "SignedIn", userId, sync: "Running" },
    { kind: "SoftLoggedOut", userId, way: "Password" },
  ].map((next) => {
    // The cast is needed because the list's literals are inferred with a plain string as their
    // kind.
    account.set(next as Account);
    return needWindow.mock.calls.length;
  });
  // The numbers are running totals: one call by the time of SignedOut, none added by SigningIn or
  // SignedIn, and a second for SoftLoggedOut.
  expect(times).toEqual([1, 1, 1, 2]);
  link.close();
});

test("the main process hears what is on screen, and a clicked notification leads to what it is about", async () => {
  const { core, host } = pair;
  host.keeps("desktopNotifications", true).keeps("autoUpdates", true).starts("unreadTotal", 2);
  host.answers("rememberedPlaces", { shown: { kind: "Home" }, spaceRooms: {} });
  await pair.signIn("@ada:home");
  const stores = new PageStores(core);
  const { threadTimeline: thread, threads, jumps, chosenPlace, covered } = stores;
  const reports: PageState[] = [];
  const clicked = signal<RoomToOpen>();
  const bridge = { reportPageState: (state: PageState) => void reports.push(state), onOpenRoom: clicked.follow };
  const link = new MainProcessLink(bridge, core, stores);
  const plain = { desktopNotifications: true, autoUpdates: true, unreadTotal: 2 };
  await vi.waitFor(() => expect(reports.at(-1)).toEqual(plain));
  thread.open({ roomId: "!a", threadRootId: "$t" });
  thread.close();
  // Opening and closing each send a report at once, with no wait between. The second equals the
  // state before, without a thread.
  expect(reports.slice(-2)).toEqual([{ ...plain, openThreadRootId: "$t" }, plain]);

  host.answers("roomPlace", { isDirect: true }).answers("rememberPlace", undefined).answers("rememberRoom", undefined);
  clicked.tell({ roomId: "!b", eventId: "$e", threadRootId: "$r" });
  await vi.waitFor(() => expect(threads.snapshot()).toEqual({ roomId: "!b", threadRootId: "$r" }));
  const inRoom = { ...plain, chosenRoomId: "!b" };
  // The click names an event as well, but with a thread to open it leaves no jump for the room.
  // The report names the room alone, as `threadTimeline` hasn't opened the chosen thread.
  expect([jumps.snapshot(), reports.at(-1)]).toEqual([undefined, inRoom]);

  // What lies under a dialogue that fills the window, or gave way to Explore, is on no screen.
  covered.set(true);
  covered.set(false);
  chosenPlace.explore.show();
  // The three reports are for the covered room, the uncovered room and Explore.
  expect(reports.slice(-3)).toEqual([plain, inRoom, plain]);

  const invitation = room("Chess night", { inviter: "Yuki Tanaka" });
  host.starts("invitations", [{ kind: "Reset", values: [invitation] }]);
  const unfollow = core.invitations.subscribe(() => undefined);
  // The click below must find the invitation in the list, so the test waits until it has arrived.
  await vi.waitFor(() => expect(core.invitations.snapshot()).toHaveLength(1));
  // Moves away from Home first, so that the place checked at the end can only come from the click.
  void chosenPlace.choosePlace({ kind: "Rooms" });
  clicked.tell({ roomId: invitation.roomId });
  // With the conversation that was open there, its box would take what is written to the inviter.
  expect(chosenPlace.snapshot()).toEqual({ place: { kind: "Home" } });
  unfollow();
  link.close();
});
