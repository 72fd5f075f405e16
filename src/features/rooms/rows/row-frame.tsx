/*
 * Builds the list item that rows share: a main button with icon, name, optional line and marks,
 * then the small buttons beside it. The caller decides what appears by passing or omitting
 * callbacks, while the look and shape only pick styles. The item itself tracks whether focus is
 * inside it, and that decides whether the cross can be reached without a pointer. It also exports
 * empty sample rows with the same styles, for measuring.
 */
import { type FocusEvent, type ReactNode, type Ref, useState } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import type { RovingItemProps } from "../../../common/controls/focus/roving-focus.ts";
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import { ChannelHash } from "../../../common/controls/marks/marks.tsx";
import { contextMenuOf, type OpenContextMenu } from "../../../common/controls/menus/context-menu.ts";
import styles from "./row-frame.module.css";
import type { RowCross, RowLook } from "./row-look.ts";

/** Conversations have a picture and room for a second line; channels are lower, with the channel mark. */
export type RowShape = "Conversation" | "Channel";

interface RowFrameProps {
  /**
   * Shown as text and also set as the button's aria-label. That label replaces the button's
   * contents as its accessible name, so the line and marks have to be told through state.
   */
  readonly name: string;
  /** What the row's marks say, for assistive technology. */
  readonly state?: string | undefined;
  readonly look: RowLook;
  readonly menuOpen?: boolean | undefined;
  readonly shape: RowShape;
  readonly line?: string | undefined;
  readonly icon: ReactNode;
  readonly onClick: () => void;
  readonly onMenu?: OpenContextMenu | undefined;
  /**
   * Without it the button stands bare, with no Tooltip around it.
   */
  readonly tooltip?: string | undefined;
  readonly roving: RovingItemProps;
  readonly onSettings?: (() => void) | undefined;
  readonly onInvite?: (() => void) | undefined;
  readonly cross?: RowCross | undefined;
  readonly onPointerEnter?: (() => void) | undefined;
  /** The row's number in its list and how many that has, given where some are left out. */
  readonly number?: number | undefined;
  /**
   * With rows left out of the document, assistive technology can't count the items itself; these
   * become aria-setsize and aria-posinset, the latter counted from 1.
   */
  readonly count?: number | undefined;
  /** The marks at the row's end. */
  readonly children?: ReactNode;
}

/**
 * Keyed by the tone type, so a new tone doesn't compile until it has an entry here.
 */
const TONES: Readonly<Record<RowLook["tone"], string | undefined>> = {
  Rest: styles.rest,
  Unread: styles.unread,
  Faint: styles.faint,
  Selected: styles.selected,
};

const SHAPES: Readonly<Record<RowShape, string | undefined>> = {
  Conversation: styles.conversation,
  Channel: styles.channel,
};

interface RowSamplesProps {
  readonly ref: Ref<HTMLLIElement>;
}

/** A conversation's row and a channel's, empty and out of sight, as high as every other. */
export function RowSamples({ ref }: RowSamplesProps) {
  // Keep the order, conversation first and then channel: useLongList reads the heights of these
  // children by position. The wrappers carry the item and row styles of real rows, and the
  // non-breaking space gives the row a line of text.
  return (
    <li ref={ref} aria-hidden="true" className={styles.samples}>
      {[styles.conversation, styles.channel].map((shape) => (
        <div key={shape} className={styles.sample}>
          <div className={styles.item}>
            <span className={classNames(styles.row, shape)}>&nbsp;</span>
          </div>
        </div>
      ))}
    </li>
  );
}

/** One row of a channel list: the button that opens its room, and the small buttons that show at its end. */
export function RowFrame({
  name,
  state,
  look,
  menuOpen = false,
  shape,
  line,
  icon,
  onClick,
  onMenu,
  tooltip,
  roving,
  onSettings,
  onInvite,
  cross,
  onPointerEnter,
  number,
  count,
  children,
}: RowFrameProps) {
  const [holdsFocus, setHoldsFocus] = useState(false);
  // Counts invite and settings, 0 to 2, to pick the style for one or two buttons. The cross has a
  // style of its own and isn't counted.
  const actions = Number(onInvite !== undefined) + Number(onSettings !== undefined);
  const button = (
    <button
      {...roving}
      type="button"
      aria-label={name}
      aria-description={state}
      aria-current={look.tone === "Selected" ? "page" : undefined}
      className={classNames(styles.row, SHAPES[shape])}
      onClick={onClick}
      onContextMenu={contextMenuOf(onMenu)}
    >
      {icon}
      <span className={styles.words}>
        <span className={classNames(styles.name, look.bold && styles.bold)}>{name}</span>
        {line !== undefined && <span className={styles.line}>{line}</span>}
      </span>
      {children && <span className={styles.marks}>{children}</span>}
    </button>
  );
  // React's focus and blur events bubble, so the item hears them from both the main button and the
  // cross. A row without a cross gets no handlers and never changes this state.
  const focusNotes = cross && {
    onFocus: () => setHoldsFocus(true),
    onBlur: ({ currentTarget, relatedTarget }: FocusEvent) => {
      // Moving from the button to the cross also fires a blur, but relatedTarget is then still
      // inside the item and the state stays true. Without this check the cross would turn
      // pointer-only just as focus moved to it. When focus goes to nothing, relatedTarget is null,
      // contains gives false and the state is cleared.
      if (!currentTarget.contains(relatedTarget)) setHoldsFocus(false);
    },
  };
  return (
    <li
      {...focusNotes}
      aria-posinset={number}
      aria-setsize={count}
      data-menu-open={menuOpen || undefined}
      className={classNames(
        styles.item,
        TONES[look.tone],
        cross && styles.withCross,
        actions === 1 && styles.withAction,
        actions === 2 && styles.withActions,
      )}
      onPointerEnter={onPointerEnter}
    >
      {look.dot && <span className={styles.dot} aria-hidden="true" />}
      {tooltip === undefined ? (
        button
      ) : (
        <Tooltip text={tooltip} placement="Above">
          {button}
        </Tooltip>
      )}
      {actions > 0 && <QuickActions onInvite={onInvite} onSettings={onSettings} />}
      {cross && <CrossAction cross={cross} reachable={holdsFocus} />}
    </li>
  );
}

/** A channel's mark in a row. */
export function RowHash({ locked }: { readonly locked: boolean }) {
  return (
    <span className={styles.hash}>
      <ChannelHash locked={locked} />
    </span>
  );
}

interface RowActionProps {
  readonly label: string;
  readonly icon: GlyphName;
  readonly pointerOnly?: boolean | undefined;
  readonly className?: string | undefined;
  readonly onClick: () => void;
}

/**
 * The rest, icon and pointerOnly, goes on to IconButton unchanged. The click is wrapped so that
 * the callback is called with no event.
 */
function RowAction({ label, className, onClick, ...button }: RowActionProps) {
  return (
    <Tooltip text={label} placement="Above">
      <IconButton
        {...button}
        label={label}
        className={classNames(styles.action, className)}
        onClick={() => onClick()}
      />
    </Tooltip>
  );
}

/**
 * Both stay pointerOnly whatever the focus, unlike the cross.
 */
function QuickActions({ onInvite, onSettings }: Pick<RowFrameProps, "onInvite" | "onSettings">) {
  return (
    <span className={styles.actions}>
      {onInvite && <RowAction label="Invite to Channel" icon="UserPlus" pointerOnly onClick={onInvite} />}
      {onSettings && <RowAction label="Edit Channel" icon="Gear" pointerOnly onClick={onSettings} />}
    </span>
  );
}

/** Tab reaches the cross from its own row only, so that a long list stays one stop. */
function CrossAction({ cross, reachable }: { readonly cross: RowCross; readonly reachable: boolean }) {
  // Reachable follows the row's holdsFocus, so pointerOnly is lifted while focus is inside the row
  // and returns when it leaves.
  return (
    <RowAction
      label={cross.label}
      icon="X"
      pointerOnly={!reachable}
      className={styles.actions}
      onClick={cross.onCross}
    />
  );
}
