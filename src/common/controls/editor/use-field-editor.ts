import { Editor } from "@tiptap/core";
import { type EditorState, TextSelection } from "@tiptap/pm/state";
import type { EditorProps } from "@tiptap/pm/view";
import { type RefObject, useLayoutEffect, useState } from "react";
import { noteWriting } from "../../core/reader-input.ts";
import type { Completion } from "./completion.ts";
import { caretTrigger } from "./completion-trigger.ts";
import { EDITOR_EXTENSIONS } from "./editor-extensions.ts";
import { keyHandler, passesKey } from "./editor-keys.ts";
import { editorMarkdown, pasteMarkdown, sliceMarkdown } from "./editor-markdown.ts";
import { setPreview } from "./editor-preview.ts";
import styles from "./editor-text.module.css";
import { isBlankMarkdown } from "./field-text.ts";
import { type SelectionPlace, selectionPlace } from "./formatting-bar-place.ts";

/** How a field treats its text: the reader's settings for it. */
export interface FieldForm {
  /** Emoji and mentions look as in the sent message. */
  readonly preview: boolean;
  readonly spellcheck: boolean;
}

/** What the field tells its owner. */
export interface FieldEvents {
  readonly onChange: (markdown: string) => void;
  readonly onSubmit: (markdown: string) => void;
}

interface FieldEditorInputs {
  readonly label: string;
  readonly description: string | undefined;
  readonly disabled: boolean;
  readonly form: FieldForm;
  readonly completion: Completion;
  readonly events: RefObject<FieldEvents>;
  /** The field, whose nearest positioned container is its host. */
  readonly root: RefObject<HTMLElement | null>;
  /** The element that the text is drawn in. */
  readonly text: RefObject<HTMLElement | null>;
}

/** What the field draws beside the text. */
interface FieldState {
  /** Holds neither text nor pill. */
  readonly empty: boolean;
  /** Holds nothing worth sending. */
  readonly blank: boolean;
  /** The selected text, and how wide the host is that the formatting bar stands in. */
  readonly bar?: { readonly selection: SelectionPlace; readonly hostWidth: number };
}

/** The editor of a message field, made once, and what the field draws round it. */
export function useFieldEditor({
  label,
  description,
  disabled,
  form,
  completion,
  events,
  root,
  text,
}: FieldEditorInputs) {
  const [state, setState] = useState<FieldState>({ empty: true, blank: true });
  const [{ editor, props }] = useState(() => makeEditor(completion, events));

  useLayoutEffect(() => {
    const element = text.current;
    if (!element) return;
    const read = (): void => {
      const isFocused = editor.isFocused;
      completion.follow(isFocused ? caretTrigger(editor) : undefined);
      const host = isFocused ? root.current?.offsetParent : null;
      const selection = host ? selectionPlace(editor, host) : undefined;
      const next: FieldState = {
        empty: editor.isEmpty,
        blank: isBlankMarkdown(editorMarkdown(editor)),
        ...(host && selection && { bar: { selection, hostWidth: host.clientWidth } }),
      };
      setState((shown) => (isSameState(shown, next) ? shown : next));
    };
    editor.mount(element);
    editor.on("transaction", read);
    return () => {
      editor.off("transaction", read);
      completion.follow(undefined);
      editor.unmount();
    };
  }, [editor, completion, root, text]);

  useLayoutEffect(() => {
    const attributes = {
      class: styles.text ?? "",
      "aria-multiline": "true",
      "aria-label": label,
      ...(description !== undefined && { "aria-description": description }),
      "aria-disabled": String(disabled),
      spellcheck: String(form.spellcheck),
    };
    editor.setOptions({ editable: !disabled, editorProps: { ...props, attributes } });
  }, [editor, props, label, description, disabled, form.spellcheck]);
  useLayoutEffect(() => setPreview(editor, form.preview), [editor, form.preview]);

  return { editor, ...state };
}

function isSameState(one: FieldState, other: FieldState): boolean {
  return one.empty === other.empty && one.blank === other.blank && !one.bar && !other.bar;
}

function makeEditor(completion: Completion, events: RefObject<FieldEvents>) {
  const editor = new Editor({
    element: null,
    extensions: EDITOR_EXTENSIONS,
    injectCSS: false,
    enablePasteRules: false,
    enableCoreExtensions: { drop: false, paste: false, delete: false },
    onUpdate: () => {
      noteWriting(editor.view.dom);
      events.current.onChange(editorMarkdown(editor));
    },
  });
  return { editor, props: fieldProps(editor, completion, () => events.current.onSubmit(editorMarkdown(editor))) };
}

/** Whether an underscore has just made a format. It was none where a name goes on behind it: "_first_name", "__init__(". */
const hasUnderscoreFormatted = (state: EditorState): boolean =>
  state.plugins.some((plugin) => plugin.spec.isInputRules && plugin.getState(state)?.text === "_");

/** How the field takes keys, the clipboard and drops, ahead of the framework. */
function fieldProps(editor: Editor, completion: Completion, submit: () => void): EditorProps {
  const passes = passesKey(completion);
  const handleKey = keyHandler(editor, completion, submit);
  return {
    handleDOMEvents: {
      keydown: (_, press) => {
        // The page's shortcuts must not see an input method's keys, nor an Escape still held from closing the card.
        if (press.isComposing || (press.key === "Escape" && press.repeat)) press.stopPropagation();
        return passes(press);
      },
    },
    handleKeyDown: (_, press) => handleKey(press),
    handleTextInput: (view, _from, _to, text) => {
      if (!/^[\p{L}\p{N}_(]/u.test(text) || !hasUnderscoreFormatted(view.state)) return false;
      editor.commands.undoInputRule();
      view.dispatch(view.state.tr.insertText(text).scrollIntoView());
      return true;
    },
    clipboardTextSerializer: sliceMarkdown,
    handlePaste: (view, { clipboardData }) => {
      const text = clipboardData?.getData("text/plain");
      if (text) pasteMarkdown(view, text);
      return Boolean(text);
    },
    handleDrop: (view, event) => {
      // What is dragged within the field is moved as it is.
      if (view.dragging) return false;
      const text = event.dataTransfer?.getData("text/plain");
      const place = view.posAtCoords({ left: event.clientX, top: event.clientY });
      if (text && place) {
        view.dispatch(view.state.tr.setSelection(TextSelection.near(view.state.doc.resolve(place.pos))));
        pasteMarkdown(view, text);
        view.focus();
      }
      // A file that nobody takes must not open in place of the page.
      return Boolean(text) || event.dataTransfer?.types.includes("Files") === true;
    },
  };
}
