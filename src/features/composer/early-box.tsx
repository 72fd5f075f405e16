import { type Ref, useCallback } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import { type HandedText, PlainField } from "../../common/controls/editor/plain-field.tsx";
import type { RichTextEditorHandle } from "../../common/controls/editor/rich-text-editor.tsx";
import { useFieldForm } from "../../common/controls/editor/use-field-form.ts";
import type { Core } from "../../common/core/core.ts";
import type { LeftTexts } from "../../common/core/timeline/left-texts.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { timelineKeyOf } from "../../shared/timeline-key.ts";
import composer from "./composer.module.css";
import line from "./composer-line.module.css";
import { composerPlaceholder } from "./composer-placeholder.ts";
import styles from "./early-box.module.css";

interface EarlyBoxProps {
  readonly core: Core;
  readonly leftTexts: LeftTexts;
  /** The room that has opened where the reader wrote; none when they went elsewhere. Stays the same function. */
  readonly opened: () => RoomId | undefined;
  readonly ref: Ref<RichTextEditorHandle>;
}

/**
 * Takes what is typed before it is known which room opens, and sends none of it: it stands in that room's message box
 * then.
 */
export function EarlyBox({ core, leftTexts, opened, ref }: EarlyBoxProps) {
  const form = useFieldForm(core);
  const placeholder = composerPlaceholder(undefined);
  const handOver = useCallback(
    ({ markdown }: HandedText) => {
      const roomId = opened();
      if (markdown && roomId !== undefined) leftTexts.add(timelineKeyOf(roomId), markdown);
    },
    [leftTexts, opened],
  );
  return (
    <div data-passing className={classNames(composer.composer, styles.box)}>
      <div className={composer.box}>
        <div className={line.line}>
          <PlainField
            ref={ref}
            label={placeholder}
            placeholder={placeholder}
            form={form}
            className={classNames(line.field, styles.field)}
            onGone={handOver}
          />
        </div>
      </div>
    </div>
  );
}
