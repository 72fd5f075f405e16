/*
 * Lays out the message field with the plus menu before it and the emoji and send buttons behind
 * it. The buttons hold no text themselves: they reach the field through the shared `editor` ref,
 * while the field reports changes and submits straight to `text`. Whether the field is blank is
 * the one state kept here, and it decides with the waiting files whether the send button can be
 * pressed. Until the draft is in, the field is told to wait.
 */
import { type MouseEvent, type RefObject, useState } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { MessageField } from "../../common/controls/editor/message-field.tsx";
import type { RichTextEditorHandle } from "../../common/controls/editor/rich-text-editor.tsx";
import { useFieldForm } from "../../common/controls/editor/use-field-form.ts";
import { EmojiButton } from "../../common/controls/emoji/emoji-button.tsx";
import type { Core } from "../../common/core/core.ts";
import { useSettingFlag } from "../../common/core/settings/use-setting.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";
import styles from "./composer-line.module.css";
import { PlusMenu } from "./plus-menu.tsx";
import type { ComposerText } from "./use-composer-text.ts";

interface ComposerLineProps {
  readonly core: Core;
  readonly timelineKey: TimelineKey;
  readonly editor: RefObject<RichTextEditorHandle | null>;
  readonly placeholder: string;
  /** What goes along with the text. */
  readonly description: string | undefined;
  readonly disabled: boolean;
  readonly text: ComposerText;
  /** Whether files wait in the box: they can be sent without a word. */
  readonly filesWait: boolean;
  readonly onPickFiles: (files: readonly File[]) => void;
}

/** The box's line: the text field between its buttons. */
export function ComposerLine(props: ComposerLineProps) {
  const { core, timelineKey, editor, placeholder, description, disabled, text, filesWait, onPickFiles } = props;
  const hasSendButton = useSettingFlag(core, "SendButton");
  const form = useFieldForm(core);
  // Starts as blank, so the send button is disabled until the field reports something else or
  // files wait.
  const [isBlank, setIsBlank] = useState(true);
  const pressed = (event: MouseEvent): void => {
    // Presses on a child bubble up with another target and are left alone. It also keeps a press
    // from being taken twice: one on the end part reaches the outer line as well, but there the
    // target is no longer the element that listens.
    if (event.target === event.currentTarget) editor.current?.takePress(event);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it takes the presses that miss the text and the buttons.
    <div className={styles.line} onMouseDown={pressed}>
      <PlusMenu core={core} timelineKey={timelineKey} onPick={onPickFiles} />
      <MessageField
        waits={!text.draftIn}
        ref={editor}
        label={placeholder}
        description={description}
        placeholder={placeholder}
        disabled={disabled}
        form={form}
        complete={text.complete}
        onChange={text.changed}
        onSubmit={text.submit}
        onBlankChange={setIsBlank}
        className={styles.field}
      />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the same. */}
      <div className={styles.end} onMouseDown={pressed}>
        <EmojiButton core={core} onPick={(emoji) => editor.current?.insertText(emoji)} />
        {hasSendButton && <SendButton nothingToSend={isBlank && !filesWait} onSend={() => editor.current?.submit()} />}
      </div>
    </div>
  );
}

interface SendButtonProps {
  /**
   * Blank text is not enough for this: with one file waiting and no word written it is false, and
   * the button sends.
   */
  readonly nothingToSend: boolean;
  readonly onSend: () => void;
}

function SendButton({ nothingToSend, onSend }: SendButtonProps) {
  return (
    <Tooltip text="Send Message" placement="Above">
      <IconButton
        label="Send Message"
        icon="PaperPlaneRight"
        keepsFocusAway
        disabled={nothingToSend}
        className={styles.control}
        onClick={onSend}
      />
    </Tooltip>
  );
}
