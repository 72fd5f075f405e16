import { type FocusEvent, type ReactNode, useId, useState } from "react";
import { Button } from "../buttons/button.tsx";
import { usePointed } from "../cards/use-pointed.ts";
import { classNames } from "../class-names.ts";
import styles from "./message-tile.module.css";

/** A pinned message lies flat on its card and always leads to its place; a search result is raised, and leads there once it is pointed at. */
type MessageTileKind = "Pinned" | "Result";

interface MessageTileProps {
  readonly kind: MessageTileKind;
  /** Draws the sender's avatar, given its place in the tile. */
  readonly avatar: (className: string | undefined) => ReactNode;
  readonly name: string;
  readonly time?: string | undefined;
  /** The message's words. */
  readonly children?: ReactNode;
  readonly onJump: () => void;
  /** Stands after the jump. */
  readonly end?: ReactNode;
}

/** A message away from its timeline, with the way to it. */
export function MessageTile({ kind, avatar, name, time, children, onJump, end }: MessageTileProps) {
  const id = useId();
  const { pointed, ...pointing } = usePointed();
  const [focused, setFocused] = useState(false);
  const blurred = ({ currentTarget, relatedTarget }: FocusEvent): void => {
    if (!currentTarget.contains(relatedTarget)) setFocused(false);
  };
  const showsJump = kind === "Pinned" || pointed || focused;
  return (
    <li
      data-jump={showsJump ? "Shown" : "Hidden"}
      className={classNames(styles.tile, kind === "Pinned" ? styles.pinned : styles.result)}
      onFocus={() => setFocused(true)}
      onBlur={blurred}
      {...pointing}
    >
      {avatar(styles.avatar)}
      <div className={styles.header}>
        <span id={`${id}name`} className={styles.name}>
          {name}
        </span>
        {time !== undefined && <time className={styles.time}>{time}</time>}
      </div>
      <div className={styles.actions}>
        <Button
          kind="Secondary"
          type="button"
          aria-describedby={`${id}name ${id}words`}
          className={styles.jump}
          onClick={() => onJump()}
        >
          Jump
        </Button>
        {end}
      </div>
      <div id={`${id}words`} className={styles.body}>
        {children}
      </div>
    </li>
  );
}
