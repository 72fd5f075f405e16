import { type FocusEvent, type KeyboardEvent, type RefObject, useMemo, useRef } from "react";
import { tabStopsOf } from "../../../common/controls/dialogs/tab-stops.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { focusableRows } from "./message-keys.ts";

interface ListGatesOptions {
  readonly rows: readonly MessageItem[];
  /** The rows that another one draws. */
  readonly folded: ReadonlySet<ItemId>;
  readonly list: RefObject<HTMLElement | null>;
  /** Puts the keyboard on a message in view. */
  readonly focusInView: () => void;
}

interface GateProps {
  readonly ref: RefObject<HTMLDivElement | null>;
  readonly tabIndex: number;
  readonly onFocus: (event: FocusEvent) => void;
}

interface ListGates {
  /** For two elements without a size, just before and behind the list's scrolling box. */
  readonly before: GateProps;
  readonly behind: GateProps;
  /** To be told of the keys that are pressed in the list. */
  readonly keyDown: (event: KeyboardEvent) => void;
}

/**
 * Lets Tab reach one message of a list with its controls, not those of every message: it enters through a gate on either
 * side, which leads to a message in view, and from that message's last control it passes over the others.
 */
export function useListGates({ rows, folded, list, focusInView }: ListGatesOptions): ListGates {
  const before = useRef<HTMLDivElement>(null);
  const behind = useRef<HTMLDivElement>(null);
  const messages = useMemo(() => new Set(focusableRows(rows, folded)), [rows, folded]);

  const onFocus = useLatest(({ relatedTarget }: FocusEvent) => {
    const leaves = relatedTarget instanceof Node && list.current?.contains(relatedTarget);
    if (!leaves) focusInView();
  });

  const keyDown = useLatest(({ key, target, shiftKey, defaultPrevented }: KeyboardEvent) => {
    if (key !== "Tab" || defaultPrevented) return;
    const items = [...(list.current?.children ?? [])];
    const index = items.findIndex((item) => target instanceof Node && item.contains(target));
    const item = items[index];
    if (!item) return;
    shutDuringPress([before.current, behind.current]);
    const stops = [...(item.matches('[tabindex="0"]') ? [item] : []), ...tabStopsOf(item)];
    const passed = shiftKey ? rows.slice(0, index) : rows.slice(index + 1);
    const isLast = target === stops.at(shiftKey ? 0 : -1);
    if (isLast && passed.some(({ itemId }) => messages.has(itemId))) (shiftKey ? before : behind).current?.focus();
  });

  const gate = { tabIndex: messages.size > 0 ? 0 : -1, onFocus };
  return { before: { ...gate, ref: before }, behind: { ...gate, ref: behind }, keyDown };
}

/** The press that leaves the list must not end at a gate: the engine goes on from there, or past it. */
function shutDuringPress(gates: readonly (HTMLElement | null)[]): void {
  for (const gate of gates) {
    if (!gate || gate.tabIndex < 0) continue;
    gate.tabIndex = -1;
    // A timer could come after the next press.
    const open = (): void => {
      gate.tabIndex = 0;
    };
    document.addEventListener("focusin", open, { once: true });
  }
}
