/*
 * Renders a bar that names the sender of the message being answered, with a button to cancel and a
 * toggle for the mention. It keeps no state: `mention` is given by the parent, and presses go back
 * through the callbacks. The toggle and its divider are left out where `reply.own` is set.
 */
import { FOCUS_AWAY } from "../../common/controls/buttons/focus-away.ts";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../common/controls/class-names.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import type { StartedReply } from "../../common/core/page-stores.ts";
import styles from "./reply-bar.module.css";

interface ReplyBarProps {
  readonly reply: StartedReply;
  readonly mention: boolean;
  /**
   * The parent has to change `mention` in answer, as the bar shows just what it is given.
   */
  readonly onToggleMention: () => void;
  /**
   * Called by the button. The bar listens for no key itself, so the Escape in the tooltip doesn't
   * come through here.
   */
  readonly onCancel: () => void;
}

/** The message that the next one answers, joined to the top of the box. */
export function ReplyBar({ reply, mention, onToggleMention, onCancel }: ReplyBarProps) {
  // The tooltip says what a press will do, while the button shows how things stand: with `mention`
  // true they read "disable" and "@ ON".
  const turning = mention ? "disable" : "enable";
  return (
    <div role="group" aria-label="Reply" className={styles.bar}>
      <span className={styles.words}>
        Replying to <strong>{reply.senderName}</strong>
      </span>
      {!reply.own && (
        <>
          <Tooltip text={`Click to ${turning} pinging the original author.`} placement="Above">
            <button
              type="button"
              // The keyboard reaches it, but a press leaves the caret in the box.
              onMouseDown={FOCUS_AWAY.onMouseDown}
              className={classNames(styles.mention, mention && styles.on, ring.ring)}
              onClick={onToggleMention}
            >
              {mention ? "@ ON" : "@ OFF"}
            </button>
          </Tooltip>
          <span className={styles.divider} />
        </>
      )}
      <Tooltip text="Cancel (Escape)" placement="Above">
        <IconButton label="Cancel Reply" icon="XCircle" className={styles.cancel} onClick={onCancel} />
      </Tooltip>
    </div>
  );
}
