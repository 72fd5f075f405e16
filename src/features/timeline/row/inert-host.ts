/*
 * Builds a row host whose callbacks do nothing and whose questions get fixed answers, so that
 * message rows can be drawn without a working room behind them. Each call to inertHost creates its
 * own stores, then passes them to inertActions and inertActing, which fill in the larger groups of
 * callbacks. The core it receives is the caller's own, handed on to playback, links, editing and
 * quick reactions.
 */
import type { MessageParts } from "../../../common/controls/messages/message-parts.ts";
import type { Picture } from "../../../common/controls/pictures/use-picture.ts";
import type { Core } from "../../../common/core/core.ts";
import { CLOSED } from "../../../common/core/timeline/timeline-state.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import type { MessageDisplay } from "../../../shared/core-port/settings.ts";
import { NO_OFFERS } from "../acting/message-offers.ts";
import type { MessageActing } from "../acting/use-message-acting.ts";
import { PointedRow } from "../list/pointed-row.ts";
import { PlaybackStore } from "../players/playback-store.ts";
import { QuickReactions } from "./quick-reactions.ts";
import type { RowHost } from "./row-host.ts";
import { RowMarkStore } from "./row-marks.ts";
import type { RowActions } from "./use-row-actions.ts";

interface InertHostInputs {
  readonly core: Core;
  readonly parts: MessageParts;
  readonly display: MessageDisplay;
}

/**
 * Serves both as an event callback and as an unsubscribe function. Members whose callers need a
 * promise or a list have their own stubs below.
 */
const NOTHING = (): void => {};
const NO_ROOM = { roomId: "" };
/**
 * The state stays "Unasked": subscribe drops its listener, so no change is ever announced, and
 * still returns a function to call on cleanup.
 */
const noPicture = (): Picture => ({ state: { kind: "Unasked" }, subscribe: () => NOTHING });

/** The host of rows that are only looked at: they draw as in a room, and nothing in them does anything. */
export function inertHost({ core, parts, display }: InertHostInputs): RowHost {
  // The returned host and its PointedRow must share this one store, or marks set through one would
  // be missing from the other.
  const marks = new RowMarkStore();
  // One instance goes to both actions and acting, so the two read the same quick reactions.
  const quickReactions = new QuickReactions(core, NO_ROOM.roomId);
  return {
    timeline: "Room",
    colouring: "Palette",
    display,
    parts,
    pictures: noPicture,
    players: { playback: new PlaybackStore(core, new ValueStore(CLOSED)), timelineKey: NO_ROOM },
    links: { core, timelineKey: NO_ROOM, pictureOf: noPicture, open: NOTHING },
    polls: {
      clock: new ValueStore(0),
      ballots: new ValueStore(new Map()),
      changeBallot: NOTHING,
      vote: NOTHING,
      removeVote: NOTHING,
      end: NOTHING,
    },
    senders: { openCard: NOTHING, openMenu: NOTHING },
    actions: inertActions(quickReactions),
    acting: inertActing(quickReactions),
    editing: {
      save: NOTHING,
      cancel: NOTHING,
      keep: NOTHING,
      core,
      // Resolves to an empty list, so completion offers no suggestions.
      complete: async () => [],
    },
    marks,
    pointed: new PointedRow(marks),
    jump: NOTHING,
    readOn: NOTHING,
    exits: {
      toComposer: NOTHING,
      openThread: NOTHING,
      openRoom: NOTHING,
      openNewRoom: async () => {},
      verifyDevice: NOTHING,
      followLink: async () => false,
    },
  };
}

/**
 * As a const arrow function, this exists only once the module has finished loading, so inertHost
 * must not be called during loading.
 */
const inertActions = (quickReactions: QuickReactions): RowActions => ({
  quickReactions,
  retrySend: NOTHING,
  cancelSend: NOTHING,
  react: NOTHING,
  deleteMessage: NOTHING,
  longText: async () => undefined,
  copyText: NOTHING,
  copyLink: NOTHING,
  copyId: NOTHING,
  saveFile: NOTHING,
  openLink: NOTHING,
  setFullScreen: NOTHING,
});

const inertActing = (quickReactions: QuickReactions): MessageActing => ({
  card: new ValueStore(undefined),
  room: new ValueStore({ timeline: "Room", pinned: undefined, canPin: false }),
  shiftHeld: new ValueStore(false),
  quickReactions,
  offersOf: () => NO_OFFERS,
  toggle: NOTHING,
  pick: NOTHING,
  openCard: NOTHING,
  close: NOTHING,
  reply: NOTHING,
  edit: NOTHING,
  createThread: NOTHING,
  endPoll: NOTHING,
  pin: NOTHING,
  unpin: NOTHING,
  // Resolves to false without asking, so code that awaits an answer still continues.
  confirmDelete: async () => false,
  copyLink: NOTHING,
  copyId: NOTHING,
  deleteNow: NOTHING,
  menuEntries: () => [],
});
