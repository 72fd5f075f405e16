import type { MessageItem } from "../../shared/core-port/messages.ts";
import type { PinnedList } from "../../shared/core-port/reading.ts";
import { atOnce } from "../at-once.ts";
import type { RoomChange } from "../session/changes.ts";

/** Messages that come one after another are told together. */
const GATHER_MS = 100;
const LOADED_AT_ONCE = 8;
/** So many rows are made in one turn of the core's thread. */
const A_TURN = 50;

interface PinnedListOptions {
  /** The pinned messages' ids as they are now, in their order. */
  readonly pinned: () => readonly string[];
  /** Loads a message unless it is there; gives whether it is. */
  readonly load: (eventId: string) => Promise<boolean>;
  readonly itemOf: (eventId: string) => MessageItem | undefined;
  /** The message that an event edits, or relates to otherwise. */
  readonly targetOf: (eventId: string) => string | undefined;
  readonly onPinned: (list: PinnedList) => void;
}

/** A room's pinned messages for somebody who looks at them: what is there at once, then the others as they load. */
export function openPinnedList({ pinned, load, itemOf, targetOf, onPinned }: PinnedListOptions) {
  /** The row of every pin that was looked for; none where it can't be had. */
  const items = new Map<string, MessageItem | undefined>();
  const loading = new Set<string>();
  const inTurn = atOnce(LOADED_AT_ONCE);
  let timer: NodeJS.Timeout | undefined;
  let isOpen = true;

  const tell = (): void => {
    clearTimeout(timer);
    timer = undefined;
    const ids = pinned();
    const messages = ids.flatMap((id) => items.get(id) ?? []);
    const awaited = ids.filter((id) => loading.has(id)).length;
    onPinned({ messages, loading: awaited, failed: ids.length - messages.length - awaited });
  };
  const tellSoon = (): void => {
    if (isOpen) timer ??= setTimeout(tell, GATHER_MS);
  };
  const keep = (id: string, item: MessageItem | undefined): void => {
    loading.delete(id);
    items.set(id, item);
  };
  const fetch = async (id: string): Promise<void> => {
    await inTurn(async () => isOpen && load(id));
    keep(id, itemOf(id));
    tellSoon();
  };
  const read = async (ids: readonly string[], whenRead: () => void): Promise<void> => {
    for (const [index, id] of ids.entries()) {
      if (index % A_TURN === A_TURN - 1) {
        tellSoon();
        await new Promise(setImmediate);
      }
      if (!isOpen) return;
      const item = itemOf(id);
      if (item) keep(id, item);
      else void fetch(id);
    }
    whenRead();
  };

  return {
    /** The pins are others, or are looked at for the first time. */
    look(): void {
      const news = pinned().filter((id) => !items.has(id) && !loading.has(id));
      for (const id of news) loading.add(id);
      void read(news, tell);
    },
    /** Something happened in the room. Only what is about a pinned message or its writer is looked at. */
    take({ events, changedEvents, state }: RoomChange): void {
      const touched = [...events.map(({ event }) => event.event_id), ...changedEvents];
      const about = new Set(touched.flatMap((id) => [id, targetOf(id) ?? id]));
      const people = new Set(state.filter(({ type }) => type === "m.room.member").map(({ state_key }) => state_key));
      const changed = [...items].filter(([id, item]) => about.has(id) || people.has(item?.senderId ?? ""));
      if (changed.length === 0) return;
      void read(
        changed.map(([id]) => id),
        tellSoon,
      );
    },
    close(): void {
      isOpen = false;
      clearTimeout(timer);
    },
  };
}
