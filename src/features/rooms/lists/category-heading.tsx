/*
 * Draws the heading of a category in a space's list: a button that folds the channels away, and
 * next to it a plus where the reader may add one. It keeps no state. Clicks, the context menu and
 * focus are passed up, and `open` and `tabStop` come back down as props.
 */
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { rovingItemProps } from "../../../common/controls/focus/roving-focus.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { contextMenuOf } from "../../../common/controls/menus/context-menu.ts";
import type { WindowPoint } from "../../../common/controls/people/profile-host.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import styles from "./category-heading.module.css";
import { HeadingPlus } from "./heading-plus.tsx";
import { headingKey } from "./space-items.ts";

interface CategoryHeadingProps {
  readonly categoryId: SpaceId;
  readonly name: string;
  /**
   * The parent owns this. `onToggle` only asks for a change, and the caret and `aria-expanded`
   * follow once the new value arrives.
   */
  readonly open: boolean;
  readonly onToggle: () => void;
  readonly onMenu: (point: WindowPoint) => void;
  /** Absent while the reader may not add channels. */
  readonly onAdd?: ((categoryId: SpaceId) => void) | undefined;
  /**
   * With roving focus a single item of a list is meant to take the Tab key, so the parent has to
   * choose which one.
   */
  readonly tabStop: boolean;
  readonly onFocused: (key: string) => void;
}

/** A category's name, which folds its channels away. */
export function CategoryHeading(props: CategoryHeadingProps) {
  const { categoryId, name, open, onToggle, onMenu, onAdd, tabStop, onFocused } = props;
  // The plus stands beside the `h3` and not in the toggle, as HTML allows no button within a
  // button.
  return (
    <div className={styles.heading}>
      <h3 className={styles.title}>
        <button
          {...rovingItemProps(headingKey(categoryId), tabStop, onFocused)}
          type="button"
          // Its capitals are a matter of looks, and would be spelt out.
          aria-label={name}
          aria-expanded={open}
          onClick={onToggle}
          onContextMenu={contextMenuOf(onMenu)}
          className={classNames(styles.toggle, ring.ring)}
        >
          <Glyph name={open ? "CaretDown" : "CaretRight"} className={styles.caret} />
          <span className={styles.name}>{name}</span>
        </button>
      </h3>
      {onAdd && <HeadingPlus label="Create Channel" pointerOnly onClick={() => onAdd(categoryId)} />}
    </div>
  );
}
