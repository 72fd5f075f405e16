import type { MessageItem } from "../../shared/core-port/messages.ts";
import type { PinnedList, RoomPins } from "../../shared/core-port/reading.ts";
import { IGNORED, ignoredPeople } from "../events/ignored.ts";
import { SEEN_PINS } from "../events/own-data.ts";
import type { Follower } from "../interface.ts";
import { type Content, texts } from "../matrix-event.ts";
import type { RoomChange } from "../session/changes.ts";
import { openErrands } from "../session/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeState, showState, takeOwnAccountData } from "../sync/own-step.ts";
import { openPinnedList } from "./pinned-list.ts";

const PINNED = "m.room.pinned_events";
/** So many of the newest pins are looked at for news. */
const LOOKED_AT = 25;
/** More are remembered as seen: once some of those are unpinned, the ones behind them are no news. */
const SEEN_KEPT = 50;

interface Pin {
  readonly roomId: string;
  readonly eventId: string;
  /** Whether it is to be pinned then. */
  readonly isPinned: boolean;
}
interface Seen {
  readonly roomId: string;
  readonly pinned: readonly string[];
}

const changing =
  ({ eventId, isPinned }: Pin) =>
  ({ pinned }: Content): Content => ({
    pinned: [...texts(pinned).filter((id) => id !== eventId), ...(isPinned ? [eventId] : [])],
  });

interface PinnedRows {
  /** Loads a message unless it is there; gives whether it is. */
  readonly load: (roomId: string, eventId: string) => Promise<boolean>;
  readonly itemOf: (roomId: string, eventId: string) => MessageItem | undefined;
}

/** Rooms' pinned messages. */
export function pinOperations(context: SessionContext, rows: PinnedRows) {
  const { database, rooms, events, changes } = context;

  /** Without what the homeserver has yet to take. */
  const told = (roomId: string): readonly string[] => texts(rooms.told({ roomId, type: PINNED, isState: true }).pinned);
  const pinned = (roomId: string): readonly string[] => texts(rooms.contentIn(roomId, PINNED).pinned).toReversed();
  /** Without those that the reader doesn't see because they ignore who wrote them. */
  const shown = (roomId: string): readonly string[] => {
    const ids = pinned(roomId);
    const hidden = database.column<string>(
      `SELECT event_id FROM event WHERE event_id IN (SELECT value FROM json_each(?))
       AND sender IN (SELECT value FROM json_each(?))`,
      JSON.stringify(ids),
      JSON.stringify([...ignoredPeople(rooms)]),
    );
    return ids.filter((id) => !hidden.includes(id));
  };
  const seen = (roomId: string): readonly string[] => {
    const room = rooms.numberOf(roomId);
    return room === undefined ? [] : texts(rooms.accountData(room, SEEN_PINS)?.pinned);
  };
  const pinsIn = (roomId: string): RoomPins => {
    const ids = pinned(roomId);
    const known = seen(roomId);
    return { pinned: ids, unseen: ids.slice(0, LOOKED_AT).some((id) => !known.includes(id)) };
  };

  /** Tells each change in the room; nothing with it at first, and when the reader ignores somebody. */
  const follow = (roomId: string, tell: (change: RoomChange | undefined) => void): Follower => {
    tell(undefined);
    const close = changes.follow((step) => {
      const change = step.rooms.get(roomId);
      if (change) tell(change);
      if (step.accountData.includes(IGNORED)) tell(undefined);
    });
    return { close };
  };
  const seeing = openErrands<Seen>(context, "seen-pins", {
    about: ({ roomId }) => roomId,
    // Another device may have seen newer ones since.
    stands: ({ roomId }) => seen(roomId),
    async work({ roomId, pinned }, { homeserver }) {
      await homeserver.setRoomAccountData(roomId, SEEN_PINS, { pinned });
    },
  });
  /** Holds here at once. The homeserver tells the reader's other devices. */
  const see = (roomId: string, ids: readonly string[]): void => {
    const newest = [...new Set(ids)].slice(0, SEEN_KEPT);
    const before = seen(roomId);
    if (newest.length === before.length && newest.every((id, index) => id === before[index])) return;
    takeOwnAccountData(context, SEEN_PINS, { pinned: newest }, roomId);
    void seeing.runInBackground({ roomId, pinned: newest });
  };
  const pinning = openErrands<Pin>(context, "pins", {
    about: ({ eventId }) => eventId,
    stands: ({ roomId, eventId }) => told(roomId).includes(eventId),
    partOf: (pin) => ({ roomId: pin.roomId, type: PINNED, isState: true, change: changing(pin) }),
    show: (pin) => showState(context, pin.roomId, PINNED, changing(pin)),
    work: (pin, errand) => changeState(errand.context, pin.roomId, PINNED, "", changing(pin)),
  });
  const pin = async (roomId: string, eventId: string, isPinned: boolean): Promise<void> => {
    // It is no news to them, but what others pin meanwhile is.
    const known = seen(roomId);
    if (!known.includes(eventId)) see(roomId, [eventId, ...known]);
    await pinning.run({ roomId, eventId, isPinned });
  };
  const isAboutPins = (change: RoomChange | undefined): boolean =>
    !change || change.state.some(({ type }) => type === PINNED) || change.accountData.includes(SEEN_PINS);

  return {
    pinMessage: (roomId: string, eventId: string): Promise<void> => pin(roomId, eventId, true),
    unpinMessage: (roomId: string, eventId: string): Promise<void> => pin(roomId, eventId, false),

    // What the reader takes away is back where that is refused.
    seePins: async (roomId: string): Promise<void> => see(roomId, [...pinned(roomId), ...told(roomId)]),

    followPins: (roomId: string, onPins: (pins: RoomPins) => void): Follower =>
      follow(roomId, (change) => {
        if (isAboutPins(change)) onPins(pinsIn(roomId));
      }),

    followPinned(roomId: string, onPinned: (list: PinnedList) => void): Follower {
      const list = openPinnedList({
        pinned: () => shown(roomId),
        load: (eventId) => rows.load(roomId, eventId),
        itemOf: (eventId) => rows.itemOf(roomId, eventId),
        targetOf: (eventId) => events.byId(eventId)?.relation?.target,
        onPinned,
      });
      const follower = follow(roomId, (change) => {
        if (change) list.take(change);
        if (isAboutPins(change)) list.look();
      });
      return {
        close: () => {
          follower.close();
          list.close();
        },
      };
    },
  };
}
