import { type RefObject, useEffect, useRef } from "react";
import { laterText, NOT_SENT_TEXT, oneLineText } from "../../../common/controls/messages/message-item.ts";
import { speak } from "../../../common/controls/speak.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";

interface SpokenArrivalsOptions {
  readonly rows: readonly MessageItem[];
  readonly list: RefObject<HTMLElement | null>;
  /** Whether the rows end with the newest message: else new ones at their end are old ones that were loaded. */
  readonly isLive: boolean;
  readonly active: boolean;
}

/** After a pause a whole talk may come at once: only its end is said. */
const MOST_SPOKEN = 5;

/**
 * Has a screen reader say what others write in the open timeline, and what of the reader's own could not be sent, as long
 * as the reader is there.
 */
export function useSpokenArrivals({ rows, list, isLive, active }: SpokenArrivalsOptions): void {
  const newest = useRef<ItemId>(undefined);
  const onTheirWay = useRef<ReadonlySet<ItemId>>(new Set());
  useEffect(() => {
    const before = newest.current;
    newest.current = rows.findLast(({ eventId, isLocalEcho }) => eventId !== undefined && !isLocalEcho)?.itemId;
    const unsent = rows.filter(({ itemId, sendState }) => sendState === "Failed" && onTheirWay.current.has(itemId));
    onTheirWay.current = new Set(rows.flatMap(({ itemId, sendState }) => (sendState === "Sending" ? itemId : [])));
    const index = rows.findLastIndex(({ itemId }) => itemId === before);
    if (index < 0 || !isLive || !active) return;
    const said = rows.slice(index + 1).filter(({ kind, isOwn }) => kind === "Message" && !isOwn);
    const words = [
      ...said
        .slice(-MOST_SPOKEN)
        .map((item) => `${item.senderName}: ${[oneLineText(item), laterText(item)].join("\n").trim()}`),
      ...unsent.slice(-MOST_SPOKEN).map((item) => `${NOT_SENT_TEXT} ${oneLineText(item)}`),
    ];
    if (words.length > 0) speak(list.current, words.join("\n"));
  }, [rows, list, isLive, active]);
}
