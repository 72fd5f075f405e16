import { useCallback, useEffect, useImperativeHandle, useLayoutEffect, useRef, useState } from "react";
import { composing } from "../../core/composing.ts";
import { lateModule } from "../../core/late-module.ts";
import { useStore, useStorePart } from "../../core/use-store.ts";
import { type HandedText, PlainField } from "./plain-field.tsx";
import type { RichTextEditorHandle, RichTextEditorProps } from "./rich-text-editor.tsx";

const richTextEditor = lateModule(async () => (await import("./rich-text-editor.tsx")).RichTextEditor);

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
    if (text.caret) {
      editor.focusInPlace();
      editor.placeCaret(text.caret);
    }
    for (const act of text.asked) act(editor);
  }, [isPlain]);

  if (isPlain || !Editor) return <PlainField {...props} ref={field} onGone={take} />;
  return <Editor {...props} ref={field} />;
}
