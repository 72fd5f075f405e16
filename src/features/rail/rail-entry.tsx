/*
 * Draws one entry of the rail: a list item with a pill, a button in a tooltip and, where there is
 * something to count, a badge. Pill and badge are hidden from assistive technology, and `stateOf`
 * puts the same facts into the button's description. The roving props pass through to
 * `rovingItemProps`, so which entry is the tab stop is decided outside.
 */
import type { ReactNode } from "react";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../common/controls/class-names.ts";
import { rovingItemProps } from "../../common/controls/focus/roving-focus.ts";
import { CountBadge, mentionsText, shownCount } from "../../common/controls/marks/marks.tsx";
import { contextMenuOf, type OpenContextMenu } from "../../common/controls/menus/context-menu.ts";
import styles from "./rail-entry.module.css";

/** The mark beside an entry. */
type RailPill = "Selected" | "Unread" | "None";

/**
 * Selected wins over unread: `pillOf(true, true)` is "Selected", so an open place is not described
 * as unread, though its count may still be told.
 */
export function pillOf(selected: boolean, unread: boolean): RailPill {
  if (selected) return "Selected";
  return unread ? "Unread" : "None";
}

/** How an entry stands in the rail's one tab stop. */
export interface RailRoving {
  readonly itemKey: string;
  readonly isStop: boolean;
  readonly onFocused: (key: string) => void;
}

interface RailEntryProps extends RailRoving {
  readonly label: string;
  readonly pill: RailPill;
  readonly count?: number | undefined;
  /** What is counted, in words; mentions unless it is given. */
  readonly countText?: ((count: number) => string) | undefined;
  /**
   * Runs on a click and gets no arguments of use, so the caller binds what the entry stands for
   * into it.
   */
  readonly onChoose: () => void;
  readonly onMenu?: OpenContextMenu | undefined;
  readonly children: ReactNode;
}

const PILLS: Readonly<Record<RailPill, string | undefined>> = {
  Selected: styles.selected,
  Unread: styles.unread,
  None: undefined,
};

/** One place on the rail: its tile, the mark beside it and the count on it. */
export function RailEntry(props: RailEntryProps) {
  const { label, pill, count = 0, countText = mentionsText, onChoose, onMenu, children, ...roving } = props;
  // Undefined means no badge and no words about a count. The words are made from `shown` and not
  // from `count`, so the description and the badge agree on the number.
  const shown = shownCount(count);
  return (
    <li className={classNames(styles.entry, PILLS[pill])}>
      <span className={styles.pill} data-pill={pill} aria-hidden="true" />
      <Tooltip text={label} placement="Right">
        <button
          {...rovingItemProps(roving.itemKey, roving.isStop, roving.onFocused)}
          type="button"
          aria-label={label}
          aria-description={stateOf(pill, shown === undefined ? undefined : countText(shown))}
          aria-current={pill === "Selected" ? "page" : undefined}
          className={styles.button}
          onClick={onChoose}
          onContextMenu={contextMenuOf(onMenu)}
        >
          {children}
        </button>
      </Tooltip>
      {shown !== undefined && (
        <span aria-hidden="true">
          <CountBadge count={shown} kind="Rail" className={styles.badge} />
        </span>
      )}
    </li>
  );
}

/** What the pill and the badge say, in words. */
function stateOf(pill: RailPill, count: string | undefined): string | undefined {
  // `filter(Boolean)` drops whichever part is absent: "Unread" with "3 messages" gives "Unread, 3
  // messages", and a selected entry with that count gives "3 messages". With neither part the
  // joined text is empty, and `|| undefined` leaves the attribute out.
  return [pill === "Unread" && "Unread", count].filter(Boolean).join(", ") || undefined;
}
