/** The marks that a text can carry, in the order in which every mark list stands. */
export const MARK_ORDER = ["bold", "italic", "underline", "strike", "spoiler", "code"] as const;

export type Mark = (typeof MARK_ORDER)[number];

/** The kinds of atoms that a line can hold beside its text. */
export const PILL_KINDS = ["Member", "Room", "RoomMention", "HereMention"] as const;

/** The host of the service whose addresses name people, rooms and messages to every Matrix client. */
export const PERMALINK_HOST = "matrix.to";

/** What stands before the id in the address of a person or a room. */
export const PERMALINK_PREFIX = `https://${PERMALINK_HOST}/#/`;

/** What a pill counts as wherever the text of a block is looked at as plain text. */
export const PILL_CHARACTER = "\uFFFC";

/** A person, a room or a room-wide mention: one unit in a line, without marks. */
export type Pill =
  | { readonly kind: "Member" | "Room"; readonly label: string; readonly href: string }
  | { readonly kind: "RoomMention" | "HereMention" };

interface TextNode {
  readonly type: "text";
  readonly text: string;
  readonly marks: readonly Mark[];
}

interface PillNode {
  readonly type: "pill";
  readonly pill: Pill;
  /** A spoiler round it hides it too. It carries no other mark. */
  readonly isHidden?: true;
}

export type InlineNode = TextNode | PillNode;

/** The content of one line of text; it holds no line breaks. */
export type Line = readonly InlineNode[];

interface Paragraph {
  readonly type: "paragraph";
  readonly line: Line;
}

interface Blockquote {
  readonly type: "blockquote";
  readonly lines: readonly Line[];
}

export interface CodeBlock {
  readonly type: "codeBlock";
  /** Never the empty text. */
  readonly language?: string;
  readonly text: string;
}

export type Block = Paragraph | Blockquote | CodeBlock;

/** A message as its writer edits it: what the editor shows and what the message dialect writes down. */
export type EditorDocument = readonly Block[];

export const EMPTY_DOCUMENT: EditorDocument = [{ type: "paragraph", line: [] }];

/** The list of each set of marks, made once: a long line has thousands of texts and few sets. */
const markLists = new Map<number, readonly Mark[]>();

const SPOILER = 1 << MARK_ORDER.indexOf("spoiler");
const CODE = 1 << MARK_ORDER.indexOf("code");

/**
 * The marks in their fixed order, each once; whatever is no mark falls away. Equal sets give the very same list. Code is
 * written without other marks, so what is hidden is no code: it would lie open.
 */
export function orderedMarks(marks: readonly string[]): readonly Mark[] {
  let set = 0;
  for (const mark of marks) set |= 1 << (MARK_ORDER.indexOf(mark as Mark) + 1);
  set >>= 1;
  if (set & SPOILER) set &= ~CODE;
  let list = markLists.get(set);
  if (!list) {
    list = MARK_ORDER.filter((_, place) => (set & (1 << place)) !== 0);
    markLists.set(set, list);
  }
  return list;
}

/**
 * The line in its normal form: no empty texts, no two neighbouring texts with the same marks, every mark list in
 * order. Whatever makes a line puts it through here, so that equal lines are equal records.
 */
export function joinedLine(nodes: readonly InlineNode[]): Line {
  const line: InlineNode[] = [];
  let text = "";
  let marks: readonly Mark[] = [];
  const endText = (): void => {
    if (text !== "") line.push({ type: "text", text, marks });
    text = "";
  };
  for (const node of nodes) {
    if (node.type === "pill") {
      endText();
      line.push(node);
    } else if (node.text !== "") {
      const next = orderedMarks(node.marks);
      if (next !== marks) endText();
      marks = next;
      text += node.text;
    }
  }
  endText();
  return line;
}

/** The document with others in place of its texts and pills; code blocks stay as they are. */
export function withNodes(document: EditorDocument, nodeOf: (node: InlineNode) => InlineNode): EditorDocument {
  return document.map((block) => {
    if (block.type === "paragraph") return { ...block, line: block.line.map(nodeOf) };
    return block.type === "blockquote" ? { ...block, lines: block.lines.map((line) => line.map(nodeOf)) } : block;
  });
}

const HIDDEN = orderedMarks(["spoiler"]);

/** The marks of a node; none where there is none. */
export function marksOf(node: InlineNode | undefined): readonly Mark[] {
  if (node?.type === "pill") return node.isHidden ? HIDDEN : [];
  return node?.marks ?? [];
}

export const pillNode = (pill: Pill, marks: readonly string[]): PillNode =>
  marks.includes("spoiler") ? { type: "pill", pill, isHidden: true } : { type: "pill", pill };

/** The text by which a reader sees a pill. */
export function pillText(pill: Pill): string {
  switch (pill.kind) {
    case "Member":
      return `@${pill.label}`;
    case "Room":
      return `#${pill.label}`;
    case "RoomMention":
      return "@room";
    case "HereMention":
      return "@here";
  }
}

/** A name on one line: the text that a pill is written in knows no other white space. */
const labelOf = (displayName: string): string => displayName.replace(/\s+/gu, " ");

export function personPill(userId: string, displayName: string): Pill {
  return { kind: "Member", label: labelOf(displayName), href: PERMALINK_PREFIX + userId };
}

export function roomPill(roomId: string, displayName: string): Pill {
  return { kind: "Room", label: labelOf(displayName), href: PERMALINK_PREFIX + roomId };
}
