import type { KeyboardEvent } from "react";
import { isInEditorField } from "../../common/controls/editor/field-text.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";
import type { Replying } from "./use-reply.ts";

/** A key that the box acts on by itself. */
type ComposerKey = "ToMessages" | "LeaveReply" | "EditLast" | "OlderPage" | "NewerPage";

interface ComposerKeyPress {
  readonly key: string;
  readonly shiftKey: boolean;
  /** Ctrl, Alt or the command key is held. */
  readonly otherModifier: boolean;
  /** Somebody has acted on it already, or it belongs to an input method. */
  readonly taken: boolean;
}

interface BoxState {
  readonly replying: boolean;
  readonly empty: boolean;
}

function composerKeyKind(press: ComposerKeyPress, box: BoxState): ComposerKey | undefined {
  if (press.taken || press.otherModifier) return undefined;
  if (press.shiftKey) return press.key === "Tab" ? "ToMessages" : undefined;
  switch (press.key) {
    case "Escape":
      return box.replying ? "LeaveReply" : undefined;
    case "ArrowUp":
      return box.empty ? "EditLast" : undefined;
    case "PageUp":
      return "OlderPage";
    case "PageDown":
      return "NewerPage";
    default:
      return undefined;
  }
}

interface BoxActions {
  readonly timelineKey: TimelineKey;
  readonly replying: Replying;
  readonly isEmpty: () => boolean;
  readonly startLast: (key: TimelineKey) => void;
  readonly toMessages: () => void;
  readonly turnPage: (by: -1 | 1) => void;
}

/** Answers the keys that the text field left to the box. */
export function boxKeys({ timelineKey, replying, isEmpty, startLast, toMessages, turnPage }: BoxActions) {
  return (event: KeyboardEvent): void => {
    if (!isInEditorField(event.target)) return;
    const { key, shiftKey, ctrlKey, altKey, metaKey, defaultPrevented, nativeEvent } = event;
    const kind = composerKeyKind(
      {
        key,
        shiftKey,
        otherModifier: ctrlKey || altKey || metaKey,
        taken: defaultPrevented || nativeEvent.isComposing,
      },
      { replying: replying.reply !== undefined, empty: isEmpty() },
    );
    switch (kind) {
      case "LeaveReply":
        // The window's own Escape would mark the room as read.
        event.stopPropagation();
        replying.leave();
        break;
      case "EditLast":
        event.preventDefault();
        startLast(timelineKey);
        break;
      case "ToMessages":
        toMessages();
        // Where there is no message yet, the key goes on to what stands before the box.
        if (!isInEditorField(document.activeElement)) event.preventDefault();
        break;
      case "OlderPage":
      case "NewerPage":
        event.preventDefault();
        turnPage(kind === "OlderPage" ? -1 : 1);
        break;
      case undefined:
        break;
    }
  };
}
