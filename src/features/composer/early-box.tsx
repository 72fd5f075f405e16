import { type ReactNode, type RefObject, useLayoutEffect, useRef } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import { PlainField } from "../../common/controls/editor/plain-field.tsx";
import type { RichTextEditorHandle } from "../../common/controls/editor/rich-text-editor.tsx";
import { useFieldForm } from "../../common/controls/editor/use-field-form.ts";
import type { Core } from "../../common/core/core.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { ValueStore } from "../../common/core/value-store.ts";
import composer from "./composer.module.css";
import line from "./composer-line.module.css";
import { composerPlaceholder, placeholderFor } from "./composer-placeholder.ts";
import styles from "./early-box.module.css";

interface EarlyBoxProps {
  readonly core: Core;
  /** What the box that takes its place will name as whom or what it writes to. */
  readonly address?: string | undefined;
  /** What is written there, until a message box takes it. */
  readonly words: ValueStore<string>;
  readonly description?: string;
  /** What stands over the box. Without it nobody sees the box who doesn't write. */
  readonly children?: ReactNode;
  readonly ref: RefObject<RichTextEditorHandle | null>;
}

/** Takes what is typed before there is a message box for it, and sends none of it. */
export function EarlyBox({ core, address, words, description, children, ref }: EarlyBoxProps) {
  const form = useFieldForm(core);
  const placeholder = address === undefined ? composerPlaceholder(undefined) : placeholderFor(address);
  const text = useStore(words);
  const held = useRef("");
  useLayoutEffect(() => {
    // It was written before.
    if (text !== held.current) ref.current?.putMarkdown(text);
    held.current = text;
  }, [text, ref]);
  const written = (markdown: string): void => {
    held.current = markdown;
    words.set(markdown);
  };
  return (
    <div data-passing className={classNames(composer.composer, !children && styles.box)}>
      {children}
      <div className={composer.box}>
        <div className={line.line}>
          <PlainField
            ref={ref}
            label={placeholder}
            description={description}
            placeholder={placeholder}
            form={form}
            className={classNames(line.field, styles.field)}
            onChange={written}
          />
        </div>
      </div>
    </div>
  );
}
