import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { signedInUser } from "../../../common/core/signed-in-user.ts";
import { timelineKeyOfState } from "../../../common/core/timeline/timeline-state.ts";
import type { TimelineStore } from "../../../common/core/timeline/timeline-store.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import type { PageState, RoomToOpen } from "../../../shared/bridge/payloads.ts";

const FIELDS = ["desktopNotifications", "autoUpdates", "unreadTotal", "chosenRoomId", "openThreadRootId"] as const;

/** Tells the main process what the page shows, and opens the room of a clicked notification. */
export class MainProcessLink {
  readonly #bridge: Pick<PageBridge, "reportPageState" | "onOpenRoom">;
  readonly #core: Core;
  readonly #chosen: ChosenPlaceStore;
  readonly #thread: TimelineStore;
  readonly #stops: readonly (() => void)[];
  /** Present while a signed-in session is followed. */
  #stopSession: (() => void) | undefined;
  #reported: PageState | undefined;

  constructor(
    bridge: Pick<PageBridge, "reportPageState" | "onOpenRoom">,
    core: Core,
    page: { readonly chosen: ChosenPlaceStore; readonly thread: TimelineStore },
    opener: RoomOpener,
  ) {
    this.#bridge = bridge;
    this.#core = core;
    this.#chosen = page.chosen;
    this.#thread = page.thread;
    this.#stops = [
      core.account.subscribe(this.#followSession),
      core.desktopNotifications.subscribe(this.#report),
      core.autoUpdates.subscribe(this.#report),
      bridge.onOpenRoom(({ roomId, eventId, threadRootId }: RoomToOpen) => {
        if (threadRootId === undefined) void opener.open(roomId, eventId);
        else void opener.openThread({ roomId, threadRootId });
      }),
    ];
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
      const stops = [this.#chosen, this.#thread, this.#core.unreadTotal].map((store) => store.subscribe(this.#report));
      this.#stopSession = () => {
        for (const stop of stops) stop();
      };
    }
    this.#report();
  };

  readonly #report = (): void => {
    const desktopNotifications = this.#core.desktopNotifications.snapshot();
    const autoUpdates = this.#core.autoUpdates.snapshot();
    if (desktopNotifications === undefined || autoUpdates === undefined) return;
    const state: PageState = { desktopNotifications, autoUpdates, unreadTotal: 0, ...this.#sessionState() };
    if (FIELDS.every((field) => this.#reported && state[field] === this.#reported[field])) return;
    this.#reported = state;
    this.#bridge.reportPageState(state);
  };

  #sessionState(): Partial<PageState> {
    if (!this.#stopSession) return {};
    const chosenRoomId = this.#chosen.snapshot()?.roomId;
    const openThreadRootId = timelineKeyOfState(this.#thread.snapshot())?.threadRootId;
    return {
      unreadTotal: this.#core.unreadTotal.snapshot() ?? 0,
      ...(chosenRoomId !== undefined && { chosenRoomId }),
      ...(openThreadRootId !== undefined && { openThreadRootId }),
    };
  }
}
