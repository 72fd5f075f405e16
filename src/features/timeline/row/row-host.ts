import type { CompletionSource } from "../../../common/controls/editor/completion-source.ts";
import type { FieldForm } from "../../../common/controls/editor/use-field-editor.ts";
import type { EmojiRequests } from "../../../common/controls/emoji/use-emoji-picker.ts";
import type { MessageParts } from "../../../common/controls/messages/message-parts.ts";
import type { AvatarPictures } from "../../../common/controls/people/avatar-content.ts";
import type { SenderActions } from "../../../common/controls/people/profile-host.ts";
import type { NameColouring } from "../../../common/controls/room-drawing.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import type { EditingState } from "../../../common/core/timeline/edit-store.ts";
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { MessageDisplay } from "../../../shared/core-port/settings.ts";
import type { TimelineKind } from "../../../shared/timeline-key.ts";
import type { MessageActing } from "../acting/use-message-acting.ts";
import type { RowActions } from "./use-row-actions.ts";

/** What the box needs in which a message is edited. */
export interface EditHost {
  /** The edit that is open in this timeline. */
  readonly open: ReadableStore<EditingState | undefined>;
  readonly save: (item: MessageItem, markdown: string) => void;
  readonly cancel: () => void;
  readonly emoji: EmojiRequests;
  readonly form: FieldForm;
  readonly complete: CompletionSource;
}

/**
 * What all rows of a list share. Another record draws every row anew: what concerns only a few rows, such as the
 * keyboard's focus, is in the record's stores, of which each row reads its own part.
 */
export interface RowHost {
  readonly timeline: TimelineKind;
  readonly display: MessageDisplay;
  readonly parts: MessageParts;
  readonly colouring: NameColouring;
  readonly avatars: AvatarPictures;
  readonly senders: SenderActions;
  readonly actions: RowActions;
  readonly acting: MessageActing;
  readonly editing: EditHost;
  /** The message that the keyboard holds. */
  readonly focused: ReadableStore<EventId | undefined>;
  readonly jump: (eventId: EventId) => void;
  readonly openThread: (rootEventId: EventId) => void;
  readonly verifyDevice: () => void;
}
