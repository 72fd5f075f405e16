/*
 * Draws a message's reactions as a list of toggle buttons, with an optional last button for adding
 * another. The chips keep no state: a press only reports the reaction's key, and count and pressed
 * look change when new reactions are passed in. The same wording of who reacted serves the tooltip
 * and the label.
 */
import type { MouseEvent } from "react";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { useAvatars } from "../../../common/controls/people/avatar-content.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { Reaction } from "../../../shared/core-port/messages.ts";
import { reactedByText } from "./reacted-by.ts";
import styles from "./reaction-chips.module.css";

/** Drawn as high as an emoji. */
const PICTURE_SIZE = 20;

interface ReactionChipsProps {
  /**
   * The keys have to be unique within a message, as they also identify the list items.
   */
  readonly reactions: readonly Reaction[];
  /**
   * Gets the reaction's key, the same for adding and taking away; the receiver has to tell which
   * of the two is meant.
   */
  readonly onToggle: (reaction: string) => void;
  /** Closes the chips with one that adds a reaction. */
  readonly add?: { readonly className?: string | undefined; readonly onAdd: (event: MouseEvent) => void } | undefined;
}

/** A message's reactions. A press adds the reader's own, or takes it away. */
export function ReactionChips({ reactions, onToggle, add }: ReactionChipsProps) {
  return (
    <ul aria-label="Reactions" className={classNames(styles.chips, add && styles.withAdd)}>
      {reactions.map((reaction) => (
        <li key={reaction.key}>
          <Chip reaction={reaction} onToggle={onToggle} />
        </li>
      ))}
      {add && (
        <li className={classNames(styles.last, add.className)}>
          <Tooltip text="Add Reaction" placement="Above">
            <button
              type="button"
              aria-label="Add Reaction"
              className={classNames(styles.chip, styles.add, ring.ring)}
              onClick={add.onAdd}
            >
              <Glyph name="Smiley" />
            </button>
          </Tooltip>
        </li>
      )}
    </ul>
  );
}

interface ChipProps {
  readonly reaction: Reaction;
  readonly onToggle: (reaction: string) => void;
}

function Chip({ reaction: { key, name, count, reactedByMe, senders }, onToggle }: ChipProps) {
  // A reaction with a name is a picture and its key is the picture's address, so the name is what
  // can be read out. Without a name the key is shown and read as it is.
  const words = name ?? key;
  // The count goes along because it may exceed the senders listed: no senders and a count of 1
  // give "reacted by 1 person".
  const who = reactedByText(
    senders.map(({ name }) => name),
    count,
  );
  // The label says everything at once, for example "👍 1, reacted by 1 person", so the key and the
  // count inside are hidden from screen readers to keep them from being read twice.
  return (
    <Tooltip text={who} lead={words} placement="Above">
      <button
        type="button"
        aria-label={`${words} ${count}, ${who}`}
        aria-pressed={reactedByMe}
        data-own={reactedByMe}
        className={classNames(styles.chip, ring.ring)}
        onClick={() => onToggle(key)}
      >
        <span aria-hidden="true" className={styles.key}>
          {name === undefined ? key : <ReactionPicture url={key} name={name} />}
        </span>
        <span aria-hidden="true" className={styles.count}>
          {count}
        </span>
      </button>
    </Tooltip>
  );
}

function ReactionPicture({ url, name }: { readonly url: string; readonly name: string }) {
  const picture = useStore(useAvatars().picture(url, PICTURE_SIZE));
  // The name stands in for as long as there is no picture. The `alt` is empty because the button's
  // label already has the name.
  return picture === undefined ? name : <img src={picture} alt="" className={styles.picture} />;
}
