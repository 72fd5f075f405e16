import {
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { noteWriting } from "../../core/reader-input.ts";
import { clamp } from "../cards/placing.ts";
import { classNames } from "../class-names.ts";
import { textNodes } from "../text-nodes.ts";
import styles from "./editor-text.module.css";
import { type Caret, caretIn, placeCaret } from "./field-caret.ts";
import { FieldRoom } from "./field-room.tsx";
import { isBlankMarkdown, isPlainMarkdown, plainFieldMarkdown, plainFieldText } from "./field-text.ts";
import type { RichTextEditorHandle, RichTextEditorProps } from "./rich-text-editor.tsx";

/** What a plain field hands to the editor that takes its place. */
export interface HandedText {
  readonly markdown: string;
  /** None where the field doesn't have the focus. */
  readonly caret: Caret | undefined;
  /** What only an editor can do. */
  readonly asked: readonly ((editor: RichTextEditorHandle) => void)[];
}

interface PlainFieldProps extends Omit<RichTextEditorProps, "complete" | "onChange" | "onSubmit"> {
  readonly onChange?: RichTextEditorProps["onChange"];
  /** Without it Enter begins a line. */
  readonly onSubmit?: RichTextEditorProps["onSubmit"];
  /** Takes what the field holds when it goes. */
  readonly onGone?: (text: HandedText) => void;
}

const markdownIn = (text: HTMLElement, given: string): string => plainFieldMarkdown(plainFieldText(text), given);

/** The field in which messages are written before the editor's script has come. It looks the same and knows no format. */
export function PlainField(props: PlainFieldProps) {
  const { label, description, placeholder, disabled = false, form, className, ref } = props;
  const { onChange, onSubmit, onBlankChange, onGone } = props;
  const text = useRef<HTMLDivElement>(null);
  const scroller = useRef<HTMLDivElement>(null);
  /** What its owner put into it. */
  const given = useRef("");
  const [asked] = useState<((editor: RichTextEditorHandle) => void)[]>([]);
  const [markdown, setMarkdown] = useState("");
  /** Whether it was given a text whose formats only the editor draws. */
  const [isRaw, setIsRaw] = useState(false);
  const blank = isBlankMarkdown(markdown);
  useEffect(() => onBlankChange?.(blank), [blank, onBlankChange]);
  useLayoutEffect(() => {
    const element = text.current;
    return () => {
      if (element) onGone?.({ markdown: markdownIn(element, given.current), caret: caretIn(element), asked });
    };
  }, [onGone, asked]);

  /** Whoever comes to the text by no press in it writes on behind it. */
  const toEnd = (): void => {
    if (text.current) document.getSelection()?.setPosition(text.current, text.current.childNodes.length);
  };
  const focus = (): void => {
    text.current?.focus({ preventScroll: true });
    toEnd();
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  };
  const takePress = (event: MouseEvent): void => {
    const field = text.current;
    if (event.button !== 0 || disabled || !field) return;
    event.preventDefault();
    const { left, right, top, bottom } = field.getBoundingClientRect();
    const place = document.caretPositionFromPoint(
      clamp(event.clientX, left + 1, right - 1),
      clamp(event.clientY, top + 1, bottom - 1),
    );
    field.focus({ preventScroll: true });
    if (place && field.contains(place.offsetNode)) document.getSelection()?.setPosition(place.offsetNode, place.offset);
  };
  const submit = (): void => onSubmit?.(text.current ? markdownIn(text.current, given.current) : "");
  useImperativeHandle(ref, () => ({
    putMarkdown: (put) => {
      if (!text.current) return;
      given.current = put;
      text.current.replaceChildren(...textNodes(put));
      setMarkdown(put);
      setIsRaw(!isPlainMarkdown(put));
      if (document.activeElement === text.current) focus();
    },
    focus,
    focusInPlace: focus,
    placeCaret,
    insertText: (letters) => {
      text.current?.focus();
      for (const [index, line] of letters.split("\n").entries()) {
        // Of a line break among letters the engine makes an element, which isn't part of the text.
        if (index > 0) document.execCommand("insertLineBreak");
        if (line !== "") document.execCommand("insertText", false, line);
      }
    },
    appendPill: (pill) => asked.push((editor) => editor.appendPill(pill)),
    submit,
    takePress,
  }));

  const pressed = (press: KeyboardEvent): void => {
    if (!onSubmit || press.key !== "Enter" || press.shiftKey || press.nativeEvent.isComposing) return;
    press.preventDefault();
    if (!press.repeat) submit();
  };
  const written = (): void => {
    if (!text.current) return;
    const next = markdownIn(text.current, given.current);
    noteWriting(text.current);
    setMarkdown(next);
    onChange?.(next);
  };
  return (
    <FieldRoom
      scroller={scroller}
      placeholder={markdown === "" ? placeholder : undefined}
      onPress={takePress}
      className={className}
    >
      <div
        ref={text}
        role="textbox"
        tabIndex={0}
        contentEditable={disabled ? false : "plaintext-only"}
        suppressContentEditableWarning
        aria-label={label}
        aria-description={description}
        aria-multiline="true"
        aria-disabled={disabled}
        spellCheck={form.spellcheck}
        className={classNames(styles.text, isRaw && styles.raw)}
        onFocus={toEnd}
        onKeyDown={pressed}
        onInput={written}
      />
    </FieldRoom>
  );
}
