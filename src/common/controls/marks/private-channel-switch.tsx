/*
 * Puts a lock, a title and an explanation beside a switch, and ties the two texts to it by ids
 * made here. It holds no state: the switch shows a change once the owner passes a new `checked`.
 */
import { useId } from "react";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./private-channel-switch.module.css";
import { Switch } from "./switch.tsx";

interface PrivateChannelSwitchProps {
  readonly checked: boolean;
  readonly disabled?: boolean | undefined;
  /** What being private means for this channel. */
  readonly description: string;
  readonly onToggle: (next: boolean) => void;
  readonly className?: string | undefined;
}

/**
 * What is left in `state` (`checked`, `disabled` and `onToggle`) goes to the switch untouched.
 */
export function PrivateChannelSwitch({ description, className, ...state }: PrivateChannelSwitchProps) {
  const id = useId();
  const descriptionId = `${id}description`;
  return (
    <div className={classNames(styles.row, className)}>
      <div className={styles.words}>
        <div className={styles.title}>
          <Glyph name="Lock" className={styles.lock} />
          <span id={id}>Private Channel</span>
        </div>
        <p id={descriptionId} className={styles.description}>
          {description}
        </p>
      </div>
      <Switch {...state} labelledBy={id} describedBy={descriptionId} />
    </div>
  );
}
