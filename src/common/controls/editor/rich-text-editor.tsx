import { Selection, TextSelection } from "@tiptap/pm/state";
import {
  type MouseEvent,
  type Ref,
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { Pill } from "../../../shared/markup/document.ts";
import { useStore } from "../../core/use-store.ts";
import { clamp } from "../cards/placing.ts";
import { useLatest } from "../use-latest.ts";
import { applyFormat } from "./apply-format.ts";
import { Completion } from "./completion.ts";
import { CompletionCard, completionRowId } from "./completion-card.tsx";
import { appendPill } from "./completion-insert.ts";
import type { CompletionSource } from "./completion-source.ts";
import { pickRow } from "./editor-keys.ts";
import { editorMarkdown, putMarkdown } from "./editor-markdown.ts";
import { type Caret, placeCaret } from "./field-caret.ts";
import { FieldRoom } from "./field-room.tsx";
import { FormattingBar } from "./formatting-bar.tsx";
import { type FieldEvents, type FieldForm, useFieldEditor } from "./use-field-editor.ts";

/** What a field's owner does with it. */
export interface RichTextEditorHandle {
  /** Replaces everything in the field. The field reports no change, and the reader can't undo it. */
  readonly putMarkdown: (markdown: string) => void;
  /** Puts the caret at the text's end and scrolls the field into view. */
  readonly focus: () => void;
  /** Puts the caret at the text's end without scrolling anything but the field's own text. */
  readonly focusInPlace: () => void;
  /** Puts the caret, which stands at the text's end, where it stood in another field that held the text. */
  readonly placeCaret: (caret: Caret) => void;
  /** Types a text at the caret. */
  readonly insertText: (text: string) => void;
  readonly appendPill: (pill: Pill) => void;
  /** Does what Enter does. */
  readonly submit: () => void;
  /** Takes a press that just misses the text: the caret goes into the nearest line. */
  readonly takePress: (event: MouseEvent) => void;
}

export interface RichTextEditorProps extends FieldEvents {
  readonly label: string;
  /** What a screen reader says behind the label. */
  readonly description?: string | undefined;
  readonly placeholder: string;
  readonly disabled?: boolean | undefined;
  readonly form: FieldForm;
  readonly complete: CompletionSource;
  /** The room round the text. */
  readonly className?: string | undefined;
  /** Told at first, and whenever the field turns blank or no longer is. */
  readonly onBlankChange?: ((blank: boolean) => void) | undefined;
  readonly ref?: Ref<RichTextEditorHandle> | undefined;
}

/**
 * The field in which messages are written. Its text goes in and out as markdown. The completion card and the
 * formatting bar stand over its host, the nearest positioned element round it.
 */
export function RichTextEditor({
  label,
  description,
  placeholder,
  disabled = false,
  form,
  complete,
  onChange,
  onSubmit,
  onBlankChange,
  className,
  ref,
}: RichTextEditorProps) {
  const cardId = useId();
  const root = useRef<HTMLDivElement>(null);
  const text = useRef<HTMLDivElement>(null);
  const scroller = useRef<HTMLDivElement>(null);
  const events = useRef<FieldEvents>({ onChange, onSubmit });
  const [completion] = useState(() => new Completion(complete));
  const card = useStore(completion);
  const { editor, empty, blank, bar } = useFieldEditor({
    label,
    description,
    disabled,
    form,
    completion,
    events,
    root,
    text,
  });

  useLayoutEffect(() => {
    events.current = { onChange, onSubmit };
  });
  useLayoutEffect(() => completion.readFrom(complete), [completion, complete]);
  useEffect(() => onBlankChange?.(blank), [blank, onBlankChange]);

  const lit = card && completionRowId(cardId, card.selected);
  useLayoutEffect(() => {
    const field = editor.view.dom;
    if (!lit) return;
    field.setAttribute("aria-controls", cardId);
    field.setAttribute("aria-activedescendant", lit);
    return () => {
      field.removeAttribute("aria-controls");
      field.removeAttribute("aria-activedescendant");
    };
  }, [editor, cardId, lit]);

  const takePress = useLatest((event: MouseEvent): void => {
    if (event.button !== 0 || disabled) return;
    event.preventDefault();
    const { view, state } = editor;
    const text = view.dom.getBoundingClientRect();
    const place = view.posAtCoords({
      left: clamp(event.clientX, text.left + 1, text.right - 1),
      top: clamp(event.clientY, text.top + 1, text.bottom - 1),
    });
    if (place) view.dispatch(state.tr.setSelection(Selection.near(state.doc.resolve(place.pos))));
    view.focus();
  });

  useImperativeHandle(ref, (): RichTextEditorHandle => {
    const focusAtEnd = (): void => {
      const { view, state } = editor;
      view.dispatch(state.tr.setSelection(Selection.atEnd(state.doc)));
      view.focus();
    };
    return {
      putMarkdown: (markdown) => {
        completion.startAfresh();
        putMarkdown(editor, markdown);
      },
      focus: () => {
        focusAtEnd();
        editor.commands.scrollIntoView();
      },
      focusInPlace: () => {
        focusAtEnd();
        scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
      },
      placeCaret: (caret) => {
        const { view, state } = editor;
        // A field that takes nothing has no caret.
        if (!view.dom.contains(document.getSelection()?.focusNode ?? null)) return;
        placeCaret(caret);
        const { anchorNode, anchorOffset, focusNode, focusOffset } = document.getSelection() ?? {};
        if (!anchorNode || !focusNode || anchorOffset === undefined || focusOffset === undefined) return;
        // Right after it got the focus the editor takes a caret at the text's start for the engine's, and puts it back.
        const at = (node: Node, offset: number) => state.doc.resolve(view.posAtDOM(node, offset));
        const selection = TextSelection.between(at(anchorNode, anchorOffset), at(focusNode, focusOffset));
        view.dispatch(state.tr.setSelection(selection));
      },
      insertText: (text) => {
        editor.view.dispatch(editor.state.tr.insertText(text).scrollIntoView());
        editor.view.focus();
      },
      appendPill: (pill) => appendPill(editor, pill),
      submit: () => events.current.onSubmit(editorMarkdown(editor)),
      takePress,
    };
  }, [editor, completion, takePress]);

  const over = (
    <>
      {card && (
        <CompletionCard
          id={cardId}
          kind={card.trigger.kind}
          query={card.trigger.query}
          rows={card.rows}
          selected={card.selected}
          standing={() => ({
            host: (root.current?.offsetParent ?? editor.view.dom).getBoundingClientRect(),
            caret: editor.view.coordsAtPos(editor.state.selection.head),
          })}
          onLight={(index) => completion.light(index)}
          onPick={(index) => pickRow(editor, completion, index)}
        />
      )}
      {bar && (
        <FormattingBar
          selection={bar.selection}
          hostWidth={bar.hostWidth}
          onFormat={(format) => applyFormat(editor, format)}
        />
      )}
    </>
  );
  return (
    <FieldRoom
      {...{ root, scroller, className, over }}
      placeholder={empty ? placeholder : undefined}
      onPress={takePress}
    >
      <div ref={text} />
    </FieldRoom>
  );
}
