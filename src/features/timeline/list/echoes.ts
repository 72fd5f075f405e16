import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";

/**
 * What the reader has sent from here and no sync has brought back, for a moment or until they give up sending it. It ends
 * the rows: whatever arrives meanwhile comes to stand above it.
 */
export function echoesOf(rows: readonly MessageItem[]): ReadonlySet<ItemId> {
  const newest = rows.findLastIndex(({ isLocalEcho }) => !isLocalEcho);
  return new Set(rows.slice(newest + 1).map(({ itemId }) => itemId));
}

/** Whether the reader has sent a message since the rows were as before. */
export function hasJustSent(rows: readonly MessageItem[], before: readonly MessageItem[]): boolean {
  return !echoesOf(rows).isSubsetOf(echoesOf(before));
}
