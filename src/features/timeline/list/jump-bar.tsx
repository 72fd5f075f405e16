import { Button } from "../../../common/controls/buttons/button.tsx";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { useStore } from "../../../common/core/use-store.ts";
import styles from "./jump-bar.module.css";

interface JumpBarProps {
  /** The list shows the rows round an event, not the live ones. */
  readonly aroundEvent: boolean;
  readonly farFromPresent: ReadableStore<boolean>;
  readonly onJump: () => void;
}

/** Leads back to the newest messages from far above them. */
export function JumpBar({ aroundEvent, farFromPresent, onJump }: JumpBarProps) {
  const isFar = useStore(farFromPresent);
  if (!aroundEvent && !isFar) return null;
  return (
    <div data-over-list="Foot" className={styles.place}>
      <section aria-label="Older messages" className={styles.bar}>
        <span>You're Viewing Older Messages</span>
        <Button kind="Primary" type="button" onClick={() => onJump()}>
          Jump to Present
        </Button>
      </section>
    </div>
  );
}
