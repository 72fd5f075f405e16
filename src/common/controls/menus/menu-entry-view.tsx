/*
 * Turns one menu entry into its element, branching on the entry's kind. Items and tiles take their
 * id, ref, highlight and pointer handlers from `spotProps`, looked up by key, so the menu that
 * renders them owns the highlight and decides what a click does. Separators and headings take
 * nothing from it and can't be highlighted. A trailing button goes its own way, through
 * `runTrailing`.
 */
import type { MouseEvent, RefCallback } from "react";
import { IconButton } from "../buttons/icon-button.tsx";
import { Tooltip } from "../cards/tooltip.tsx";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import { RadioRing } from "../marks/radio-ring.tsx";
import { TickBox } from "../marks/tick-box.tsx";
import { StatusDot } from "../people/status-dot.tsx";
import styles from "./menu.module.css";
import { checkedOf, type MenuEntry, type MenuItem, type MenuMark, type TrailingAction } from "./menu-entries.ts";

/** What the element of an item or a tile takes from its menu. */
export interface SpotProps {
  readonly id: string;
  readonly ref: RefCallback<HTMLElement>;
  readonly "data-highlighted": boolean;
  readonly onPointerMove: () => void;
  readonly onPointerLeave: () => void;
  readonly onClick: (event: MouseEvent) => void;
}

interface MenuEntryViewProps {
  readonly entry: MenuEntry;
  /**
   * Called for disabled items too, though `spotsOf` leaves them out, so it has to answer for a key
   * that is no spot.
   */
  readonly spotProps: (key: string) => SpotProps;
  readonly runTrailing: (trailing: TrailingAction) => void;
}

export function MenuEntryView({ entry, spotProps, runTrailing }: MenuEntryViewProps) {
  switch (entry.kind) {
    case "Separator":
      return <hr className={styles.separator} />;
    case "Heading":
      return (
        <div role="presentation" className={styles.heading}>
          {entry.label}
        </div>
      );
    // Tiles and items go through the same lookup, which is why their keys may not clash within a
    // menu. The emoji is hidden from assistive technology, and the label speaks for it.
    case "Tiles":
      return (
        <div role="group" className={styles.tiles}>
          {entry.tiles.map((tile) => (
            <div
              key={tile.key}
              role="menuitem"
              tabIndex={-1}
              aria-label={tile.label}
              className={styles.tile}
              {...spotProps(tile.key)}
            >
              <span aria-hidden="true">{tile.emoji}</span>
            </div>
          ))}
        </div>
      );
    case "Item":
      return <ItemView item={entry} spotProps={spotProps} runTrailing={runTrailing} />;
  }
}

/**
 * The label is set as the element's name, which stands in for its contents, so the note is passed
 * on as the description or it would not be read out. The signs at the end are drawn independently
 * of one another, and an icon and a mark would both appear if both were given.
 */
function ItemView({ item, spotProps, runTrailing }: Omit<MenuEntryViewProps, "entry"> & { readonly item: MenuItem }) {
  const { label, icon, mark, note, danger, disabled, checkBox, radio, trailing, action } = item;
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: each of the roles takes a name.
    <div
      role={roleOf(item)}
      tabIndex={-1}
      aria-label={label}
      aria-description={note}
      aria-disabled={disabled || undefined}
      aria-haspopup={action.kind === "Submenu" ? "menu" : undefined}
      aria-checked={checkedOf(item)}
      className={classNames(styles.item, note && styles.noted, danger && styles.danger, disabled && styles.disabled)}
      {...spotProps(item.key)}
    >
      {icon && (
        <span className={styles.icon}>
          <Glyph name={icon} />
        </span>
      )}
      {mark && <MarkView mark={mark} />}
      <span className={styles.words}>
        <span className={styles.label}>{label}</span>
        {note && <span className={styles.note}>{note}</span>}
      </span>
      {item.checked && <Glyph name="Check" className={styles.tick} />}
      {checkBox && <TickBox kind={checkBox} className={styles.end} />}
      {radio && <RadioRing kind={radio} size="Menu" className={styles.radio} />}
      {action.kind === "Submenu" && <Glyph name="CaretRight" className={styles.arrow} />}
      {trailing && <TrailingButton trailing={trailing} runTrailing={runTrailing} />}
    </div>
  );
}

/**
 * Tests in the same order as `checkedOf`, so that role and state agree. A `checked` of false still
 * makes a checkbox item, though no tick is drawn; only undefined leaves a plain one.
 */
function roleOf({ radio, checkBox, checked }: MenuItem): "menuitem" | "menuitemcheckbox" | "menuitemradio" {
  if (radio) return "menuitemradio";
  return checkBox || checked !== undefined ? "menuitemcheckbox" : "menuitem";
}

function MarkView({ mark }: { readonly mark: MenuMark }) {
  return (
    <span className={classNames(styles.icon, mark.kind === "Picture" && styles.picture)} aria-hidden="true">
      {mark.kind === "Dot" && <StatusDot presence={mark.dot} size="Small" />}
      {mark.kind === "Emoji" && <span className={styles.emoji}>{mark.emoji}</span>}
      {mark.kind === "Picture" && mark.picture}
    </span>
  );
}

interface TrailingButtonProps {
  readonly trailing: TrailingAction;
  readonly runTrailing: (trailing: TrailingAction) => void;
}

function TrailingButton({ trailing, runTrailing }: TrailingButtonProps) {
  return (
    <Tooltip text={trailing.label} placement="Above">
      <IconButton
        label={trailing.label}
        icon={trailing.icon}
        pointerOnly
        className={styles.trailing}
        onClick={(event) => {
          // The button lies inside the item's element, so without this the click would go on to
          // the item's own `onClick` as well.
          event.stopPropagation();
          runTrailing(trailing);
        }}
      />
    </Tooltip>
  );
}
