/*
 * Translates between the message document and the JSON tree of the rich-text editor, in both
 * directions. `documentJson` goes down from blocks to lines to inline nodes and writes only what
 * the model holds. `documentOfJson` takes the same path back but trusts nothing about the tree: it
 * checks attributes, drops unknown marks and puts each line of text into its normal form.
 */
import {
  type Block,
  type EditorDocument,
  EMPTY_DOCUMENT,
  type InlineNode,
  joinedLine,
  type Line,
  marksOf,
  orderedMarks,
  PILL_KINDS,
  type Pill,
  pillNode,
} from "./document.ts";

/** A node of the document tree that the rich-text editor gives and takes. */
export interface EditorNode {
  readonly type?: string;
  readonly content?: readonly EditorNode[];
  /**
   * Values are unknown until checked, so each reader tests their type before use.
   */
  readonly attrs?: Readonly<Record<string, unknown>>;
  readonly text?: string;
  readonly marks?: readonly { readonly type: string }[];
}

/** The document as the editor takes it. */
export function documentJson(document: EditorDocument): EditorNode {
  return { type: "doc", content: document.map(blockJson) };
}

function blockJson(block: Block): EditorNode {
  switch (block.type) {
    case "paragraph":
      return paragraphJson(block.line);
    case "blockquote":
      return { type: "blockquote", content: block.lines.map(paragraphJson) };
    case "codeBlock": {
      // A missing language is written as null, which `blockOfJson` reads back as no language.
      const node = { type: "codeBlock", attrs: { language: block.language ?? null } };
      // Empty text gets no text node; `textOfJson` turns the missing content back into the empty
      // text.
      return block.text === "" ? node : { ...node, content: [{ type: "text", text: block.text }] };
    }
  }
}

function paragraphJson(line: Line): EditorNode {
  return line.length === 0 ? { type: "paragraph" } : { type: "paragraph", content: line.map(inlineJson) };
}

export function inlineJson(node: InlineNode): EditorNode {
  if (node.type === "pill") {
    const { pill } = node;
    const named = pill.kind === "Member" || pill.kind === "Room";
    // Room-wide mentions carry null for both, so every pill node has the same three attributes.
    const attrs = { kind: pill.kind, label: named ? pill.label : null, href: named ? pill.href : null };
    return { type: "pill", attrs, ...marksJson(node) };
  }
  return { type: "text", text: node.text, ...marksJson(node) };
}

function marksJson(node: InlineNode): Pick<EditorNode, "marks"> {
  // A hidden pill gives the spoiler mark here, from which `pillNode` sets `isHidden` again on the
  // way back.
  const marks = marksOf(node);
  return marks.length === 0 ? {} : { marks: marks.map((type) => ({ type })) };
}

/** The document that an editor's tree holds; what the model doesn't know falls away, its text stays where it can. */
export function documentOfJson(tree: EditorNode): EditorDocument {
  const blocks = (tree.content ?? []).map(blockOfJson);
  // The result has at least one block, even for a tree without content.
  return blocks.length === 0 ? EMPTY_DOCUMENT : blocks;
}

function blockOfJson(node: EditorNode): Block {
  const content = node.content ?? [];
  if (node.type === "blockquote") {
    // Each child counts as one line, whatever its type. Only the child's own texts and pills are
    // kept, not what is nested deeper.
    const lines = content.map((child) => lineOfJson(child.content ?? []));
    // A quote without children still gets one empty line.
    return { type: "blockquote", lines: lines.length === 0 ? [[]] : lines };
  }
  if (node.type === "codeBlock") {
    const language = node.attrs?.language;
    const text = textOfJson(content);
    return typeof language === "string" && language !== ""
      ? { type: "codeBlock", language, text }
      : { type: "codeBlock", text };
  }
  // Every other type is read as a paragraph, so an unknown block keeps the text that stands
  // directly in it.
  return { type: "paragraph", line: lineOfJson(content) };
}

function lineOfJson(children: readonly EditorNode[]): Line {
  const nodes: InlineNode[] = [];
  for (const child of children) {
    const marks = (child.marks ?? []).map((mark) => mark.type);
    if (child.type === "pill") {
      const pill = pillOfAttributes(child.attrs ?? {});
      // A pill whose attributes don't tell a whole pill falls away, label included.
      if (pill) nodes.push(pillNode(pill, marks));
    } else if (typeof child.text === "string") {
      nodes.push({ type: "text", text: child.text, marks: orderedMarks(marks) });
    }
  }
  // Neighbours with equal marks are merged: a bold `a` and a bold `b` come back as one bold `ab`.
  return joinedLine(nodes);
}

function textOfJson(nodes: readonly EditorNode[]): string {
  return nodes.map((node) => node.text ?? "").join("");
}

/** The pill that a node's attributes tell, if they tell one. */
export function pillOfAttributes(attributes: Readonly<Record<string, unknown>>): Pill | undefined {
  // Returning the entry from the list, not the attribute, gives the unknown value its narrow type.
  const kind = PILL_KINDS.find((known) => known === attributes.kind);
  if (kind === undefined) return undefined;
  // Mentions return before the check below, which their null label and address would fail.
  if (kind === "RoomMention" || kind === "HereMention") return { kind };
  const { label, href } = attributes;
  return typeof label === "string" && typeof href === "string" ? { kind, label, href } : undefined;
}
