import { useCallback, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from "react";
import { composing } from "../../core/composing.ts";
import { lateModule } from "../../core/late-module.ts";
import { useStore, useStorePart } from "../../core/use-store.ts";
import { type HandedText, PlainField } from "./plain-field.tsx";
import type { RichTextEditorHandle, RichTextEditorProps } from "./rich-text-editor.tsx";

const richTextEditor = lateModule(async () => (await import("./rich-text-editor.tsx")).RichTextEditor);

/** A caret that stands further from the text's end goes there, and a selection that begins further from it is dropped. */
const MOST_STEPS = 1000;

/** Puts the caret, which stands at the text's end, where it stood in the field before. */
function placeCaret({ markdown, caret }: HandedText): void {
  const selection = document.getSelection();
  if (!selection || !caret) return;
  const { selected, behind } = caret;
  if (selected > 0 && selected >= markdown.length) {
    // What is typed next takes the place of all of it.
    selection.modify("extend", "backward", "documentboundary");
  } else if (behind + selected <= MOST_STEPS) {
    for (let step = 0; step < behind; step += 1) selection.modify("move", "backward", "character");
    for (let step = 0; step < selected; step += 1) selection.modify("extend", "backward", "character");
  }
}

interface MessageFieldProps extends RichTextEditorProps {
  /** Whether the page still has to draw what is more urgent than the editor, the first messages for instance. */
  readonly waits?: boolean;
}

/**
 * The field in which messages are written. At the start of the app it is a plain one, so that nobody waits for the
 * editor; the editor takes its place with all that it holds, between two letters.
 */
export function MessageField({ waits = false, ref, ...props }: MessageFieldProps) {
  const Editor = useStore(richTextEditor);
  const [isPlain, setIsPlain] = useState(Editor === undefined);
  const isHeld = useStorePart(composing, (isComposing) => isPlain && isComposing);
  if (isPlain && Editor && !isHeld) setIsPlain(false);
  const field = useRef<RichTextEditorHandle>(null);
  const handed = useRef<HandedText>(undefined);
  const take = useCallback((text: HandedText) => {
    handed.current = text;
  }, []);

  useEffect(() => {
    if (waits) return;
    const frame = requestAnimationFrame(() => setTimeout(richTextEditor.load));
    return () => cancelAnimationFrame(frame);
  }, [waits]);
  useImperativeHandle(ref, () => field.current as RichTextEditorHandle);
  useLayoutEffect(() => {
    const editor = field.current;
    const text = handed.current;
    handed.current = undefined;
    if (isPlain || !editor || !text) return;
    editor.putMarkdown(text.markdown);
    if (text.caret) editor.focusInPlace();
    placeCaret(text);
    for (const act of text.asked) act(editor);
  }, [isPlain]);

  if (isPlain || !Editor) return <PlainField {...props} ref={field} onGone={take} />;
  return <Editor {...props} ref={field} />;
}
