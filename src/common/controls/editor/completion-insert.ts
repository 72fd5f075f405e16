/*
 * Puts completions and pills into the editor's text. A picked row first becomes a plain
 * description of what to insert, which is then made into nodes and takes the place of the typed
 * stretch; a pill can also be added at the end without any typing. Either way one transaction
 * changes the text and sets the caret, and the editor gets the focus.
 */
import type { Editor } from "@tiptap/core";
import { closeHistory } from "@tiptap/pm/history";
import { Node } from "@tiptap/pm/model";
import { Selection } from "@tiptap/pm/state";
import type { CompletionRow } from "../../../shared/core-port/composing.ts";
import { PILL_CHARACTER, type Pill, personPill, roomPill } from "../../../shared/markup/document.ts";
import { inlineJson } from "../../../shared/markup/editor-tree.ts";
import type { CompletionTrigger } from "./completion-trigger.ts";

/** What a picked row puts into the text. */
type CompletionInsert =
  { readonly kind: "Pill"; readonly pill: Pill } | { readonly kind: "Text"; readonly text: string };

/**
 * A command only becomes its text here, "/me" for one named "me"; nothing is run.
 */
export function completionInsert(row: CompletionRow): CompletionInsert {
  switch (row.kind) {
    case "Member":
      return { kind: "Pill", pill: personPill(row.userId, row.displayName) };
    case "Room":
      return { kind: "Pill", pill: roomPill(row.roomId, row.displayName) };
    case "RoomMention":
    case "HereMention":
      return { kind: "Pill", pill: { kind: row.kind } };
    case "Emoji":
      return { kind: "Text", text: row.emoji };
    case "Command":
      return { kind: "Text", text: `/${row.name}` };
  }
}

const pillNode = ({ schema }: Editor, pill: Pill): Node => Node.fromJSON(schema, inlineJson({ type: "pill", pill }));

/** Puts what was picked, and a blank, in place of the typed stretch, which undoing brings back. */
export function insertCompletion(editor: Editor, trigger: CompletionTrigger, insert: CompletionInsert): void {
  const { state, view, schema } = editor;
  const { $from } = state.selection;
  const start = $from.start() + trigger.start;
  // Stored marks come first: they are formats switched on at the caret without a letter typed yet.
  // The blank carries them on to what is typed next.
  const marks = state.storedMarks ?? $from.marks();
  const nodes =
    insert.kind === "Pill"
      ? [pillNode(editor, insert.pill), schema.text(" ", marks)]
      : [schema.text(`${insert.text} `, marks)];
  const step = closeHistory(state.tr).replaceWith(start, $from.pos, nodes);
  const end = start + nodes.reduce((size, node) => size + node.nodeSize, 0);
  view.dispatch(step.setSelection(Selection.near(step.doc.resolve(end), -1)).scrollIntoView());
  view.focus();
}

/** Adds a pill behind the field's text, set off by blanks, and goes on there. */
export function appendPill(editor: Editor, pill: Pill): void {
  const { state, view, schema } = editor;
  // The end of the whole text counts, wherever the caret was.
  const { $from } = Selection.atEnd(state.doc);
  const nodes = [pillNode(editor, pill), schema.text(" ")];
  const step = state.tr;
  // Code holds only text, so the pill gets a paragraph of its own after the last block.
  if ($from.parent.type.spec.code) {
    step.insert(state.doc.content.size, schema.node("paragraph", null, nodes));
  } else {
    const before = $from.parent.textBetween(0, $from.parentOffset, undefined, PILL_CHARACTER);
    // "see" gets a blank before the pill; "see " and an empty line don't.
    step.insert($from.pos, /\S$/.test(before) ? [schema.text(" "), ...nodes] : nodes);
  }
  view.dispatch(step.setSelection(Selection.atEnd(step.doc)).scrollIntoView());
  view.focus();
}
