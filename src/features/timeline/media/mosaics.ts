import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";

/** Which rows draw the pictures after them with their own. */
export interface Mosaics {
  /** The rows of each mosaic, by the item id of its first row. */
  readonly mosaics: ReadonlyMap<ItemId, readonly MessageItem[]>;
  /** The rows that another one draws. */
  readonly joined: ReadonlySet<ItemId>;
}

export const NO_MOSAICS: Mosaics = { mosaics: new Map(), joined: new Set() };

/**
 * Groups runs of pictures; the row `first` joins none, and may begin one. A run that is as it was before stays the same
 * list, so that its row isn't drawn again.
 */
export function mosaicsOf(rows: readonly MessageItem[], first?: ItemId, before: Mosaics = NO_MOSAICS): Mosaics {
  const mosaics = new Map<ItemId, readonly MessageItem[]>();
  const joined = new Set<ItemId>();
  let run: MessageItem[] = [];
  const close = (): void => {
    const [head] = run;
    if (head && run.length > 1) {
      const known = before.mosaics.get(head.itemId);
      const isSame = known?.length === run.length && known.every((row, index) => row === run[index]);
      mosaics.set(head.itemId, isSame ? known : run);
    }
  };
  for (const row of rows) {
    if (row.joinsMosaic && row.itemId !== first && run.length > 0) {
      run.push(row);
      joined.add(row.itemId);
    } else {
      close();
      run = row.media?.kind === "Image" ? [row] : [];
    }
  }
  close();
  return { mosaics, joined };
}
