/*
 * Sends the main process a small state of the page whenever one of its reported fields changes,
 * and opens the room or thread that the main process asks for. An account change runs
 * `#followSession`, which subscribes to the session's stores or lets them go and then calls
 * `#report`. `#report` joins the two settings with what `#sessionState` reads from the stores,
 * compares the result with the last one sent, and passes it over the bridge when they differ.
 * `#stopSession` doubles as the sign that a session is followed, so it has to be set before the
 * report that follows.
 */
import type { Core } from "../../../common/core/core.ts";
import type { PageStores } from "../../../common/core/page-stores.ts";
import { signedInUser } from "../../../common/core/signed-in-user.ts";
import { timelineKeyOfState } from "../../../common/core/timeline/timeline-state.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import type { PageState, RoomToOpen } from "../../../shared/bridge/payloads.ts";

/**
 * The fields that decide whether a state counts as new. A change in a field that isn't listed here
 * causes no report of its own.
 */
const FIELDS = ["desktopNotifications", "autoUpdates", "unreadTotal", "chosenRoomId", "openThreadRootId"] as const;

type LinkedStores = Pick<PageStores, "chosenPlace" | "threadTimeline" | "covered" | "roomCovered" | "opener">;

/** Tells the main process what the page shows, and opens what a clicked notification is about. */
export class MainProcessLink {
  readonly #bridge: Pick<PageBridge, "reportPageState" | "onOpenRoom">;
  readonly #core: Core;
  readonly #page: LinkedStores;
  readonly #stops: readonly (() => void)[];
  /** Present while a signed-in session is followed. */
  #stopSession: (() => void) | undefined;
  #reported: PageState | undefined;

  constructor(bridge: Pick<PageBridge, "reportPageState" | "onOpenRoom">, core: Core, page: LinkedStores) {
    this.#bridge = bridge;
    this.#core = core;
    this.#page = page;
    this.#stops = [
      core.account.subscribe(this.#followSession),
      core.setting("desktopNotifications").subscribe(this.#report),
      core.setting("autoUpdates").subscribe(this.#report),
      bridge.onOpenRoom(({ roomId, eventId, threadRootId, spaceId }: RoomToOpen) => {
        // What they write next is no answer to a question that stands open, nor a shortcut of some message.
        const focused = document.activeElement as HTMLElement | null;
        // An element with editable content keeps its focus, while a focused button or plain input
        // loses it before the room opens.
        if (!focused?.isContentEditable) focused?.blur();
        // The room of an invitation can't be opened yet.
        if (core.invitations.snapshot().some((room) => room.roomId === roomId)) page.chosenPlace.showInvitations();
        else if (threadRootId === undefined) void page.opener.open(roomId, eventId, spaceId);
        else void page.opener.openThread({ roomId, threadRootId }, spaceId);
      }),
    ];
    // The account may already be signed in here, so it is looked at once without waiting for a
    // change.
    this.#followSession();
  }

  close(): void {
    this.#stopSession?.();
    for (const stop of this.#stops) stop();
  }

  readonly #followSession = (): void => {
    const isSignedIn = signedInUser(this.#core.account.snapshot()) !== undefined;
    if (!isSignedIn) {
      this.#stopSession?.();
      this.#stopSession = undefined;
    } else if (!this.#stopSession) {
      const { chosenPlace, threadTimeline, covered, roomCovered } = this.#page;
      const stores = [chosenPlace, chosenPlace.explore, threadTimeline, covered, roomCovered, this.#core.unreadTotal];
      const stops = stores.map((store) => store.subscribe(this.#report));
      this.#stopSession = () => {
        for (const stop of stops) stop();
      };
    }
    this.#report();
  };

  readonly #report = (): void => {
    const desktopNotifications = this.#core.setting("desktopNotifications").snapshot();
    const autoUpdates = this.#core.setting("autoUpdates").snapshot();
    // Nothing is sent until the core has answered both settings.
    if (desktopNotifications === undefined || autoUpdates === undefined) return;
    // The zero is overwritten by the session's own count: signed out gives 0, signed in with three
    // unread messages gives 3.
    const state: PageState = { desktopNotifications, autoUpdates, unreadTotal: 0, ...this.#sessionState() };
    // Before the first report `#reported` is undefined, so the comparison fails and the state is
    // sent. An absent id compares as undefined.
    if (FIELDS.every((field) => this.#reported && state[field] === this.#reported[field])) return;
    this.#reported = state;
    this.#bridge.reportPageState(state);
  };

  #sessionState(): Partial<PageState> {
    if (!this.#stopSession) return {};
    const unreadTotal = this.#core.unreadTotal.snapshot() ?? 0;
    const { chosenPlace, threadTimeline, covered, roomCovered } = this.#page;
    // The reader is to be notified of what they can't see here.
    if (covered.snapshot() || chosenPlace.explore.snapshot()) return { unreadTotal };
    // A covered room is left out, but an open thread beside it is still reported.
    const chosenRoomId = roomCovered.snapshot() ? undefined : chosenPlace.snapshot()?.roomId;
    const openThreadRootId = timelineKeyOfState(threadTimeline.snapshot())?.threadRootId;
    return {
      unreadTotal,
      ...(chosenRoomId !== undefined && { chosenRoomId }),
      ...(openThreadRootId !== undefined && { openThreadRootId }),
    };
  }
}
