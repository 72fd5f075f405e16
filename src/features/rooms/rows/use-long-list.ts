import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { drawnRows, useRowsInView } from "../../../common/controls/use-rows-in-view.ts";
import type { ChosenPlace } from "../../../common/core/places/open-room.ts";
import type { RowShape } from "./row-frame.tsx";

/** Lists of up to so many rows are drawn whole. */
const SHORT = 50;

/** How high a row of each shape is with the gap below it, in pixels. */
type RowHeights = Readonly<Record<RowShape, number>>;

interface LongListInputs {
  readonly scroller: RefObject<HTMLElement | null>;
  readonly list: RefObject<HTMLElement | null>;
  /** The shape of every row of the list. */
  readonly shapes: readonly RowShape[];
  /** The places of the rows that are drawn wherever the list stands. */
  readonly always: readonly number[];
  /** The choice of the open room where it is in the list: its row is scrolled into view. */
  readonly opened: ChosenPlace | undefined;
}

/** The choices whose rows were brought into view. Later the reader scrolls as they like, and unfolds categories. */
const brought = new WeakSet<ChosenPlace>();

interface LongList {
  /** The rows to draw, each with the space of those left out before it. */
  readonly rows: readonly { readonly index: number; readonly space: number }[];
  /** The space of those left out after the last. */
  readonly rest: number;
  /** Given for a long list: takes the element that holds a conversation's row and a channel's, to be measured. */
  readonly samples: RefObject<HTMLLIElement | null> | undefined;
}

/**
 * Tells which rows a list of rooms draws. A long one is virtualised: those near the view, and space in place of the
 * others.
 */
export function useLongList({ scroller, list, shapes, always, opened }: LongListInputs): LongList {
  const isLong = shapes.length > SHORT;
  const samples = useRef<HTMLLIElement>(null);
  const [heights, setHeights] = useState<RowHeights>();
  useLayoutEffect(() => {
    const rows = samples.current;
    if (!isLong || !rows) return;
    const read = (): void => {
      const [Conversation = 0, Channel = 0] = [...rows.children].map((row) => row.getBoundingClientRect().height);
      setHeights((before) =>
        before?.Conversation === Conversation && before.Channel === Channel ? before : { Conversation, Channel },
      );
    };
    read();
    const resizes = new ResizeObserver(() => flushSync(read));
    resizes.observe(rows);
    return () => resizes.disconnect();
  }, [isLong]);
  const isPlaced = !isLong || heights !== undefined;
  // The room may have been opened from elsewhere, and stand far down its list.
  useLayoutEffect(() => {
    if (!isPlaced || !opened || brought.has(opened)) return;
    brought.add(opened);
    // A channel may stand in several categories, and the reader sees the row that they press.
    const pressed = scroller.current?.querySelector("[aria-current]:focus");
    const row = pressed ?? list.current?.querySelector("[aria-current]");
    row?.closest("li")?.scrollIntoView({ block: "nearest" });
  }, [scroller, list, isPlaced, opened]);
  const near = useRowsInView(
    scroller,
    list,
    isLong && heights ? (_, pixels) => rowAt(shapes, heights, pixels) : undefined,
  );
  if (!isLong) {
    return { rows: shapes.map((_, index) => ({ index, space: 0 })), rest: 0, samples: undefined };
  }
  const space = (from: number, to: number): number =>
    shapes.slice(from, to).reduce((sum, shape) => sum + (heights?.[shape] ?? 0), 0);
  const indices = drawnRows(shapes.length, near, ...always);
  return {
    rows: indices.map((index, at) => ({ index, space: space((indices[at - 1] ?? -1) + 1, index) })),
    rest: space((indices.at(-1) ?? -1) + 1, shapes.length),
    samples,
  };
}

/** What stands so many pixels below a list's top, in rows. Over its ends the list is taken to go on as it begins and ends. */
function rowAt(shapes: readonly RowShape[], heights: RowHeights, pixels: number): number {
  let [row, below] = [0, pixels];
  const height = (): number => heights[shapes[row] ?? "Channel"];
  for (; row < shapes.length - 1 && below >= height(); row += 1) below -= height();
  return row + below / height();
}
