import type { Editor } from "@tiptap/core";
import { PILL_CHARACTER } from "../../../shared/markup/document.ts";
import { commandNamed, peopleOffered } from "../../../shared/slash-commands.ts";
import { isCode } from "./text-marks.ts";

/** The lists that complete what is typed. */
export type CompletionKind = "Commands" | "Others" | "Banned" | "Emoji" | "Members" | "Rooms";

/** What the reader is typing that can be completed. The stretch to replace ends at the caret. */
export interface CompletionTrigger {
  readonly kind: CompletionKind;
  readonly query: string;
  /** Where the stretch begins in the caret's block, a pill counting as one character. */
  readonly start: number;
  /** Where the caret's block begins in the text. */
  readonly block?: number;
}

const COMMAND = /^\/(\S*)$/;
const AFTER_COMMAND = /^\/([a-z]+)\s+((?!@)\S*)$/;

/** Each mark stands at the block's start or after a blank. What has a nose, as ":-D", is typed to its end. */
const MARKS = [
  ["Emoji", /(?:^|\s):((?!-[^1])[\p{L}\p{N}_+-]{2,})$/u],
  ["Members", /(?:^|\s)@(\S*)$/],
  ["Rooms", /(?:^|\s)#(\S*)$/],
] as const;

/** Finds what can be completed in the text before the caret. Commands stand in a message's first line only. */
export function completionTrigger(before: string, line: "FirstLine" | "LaterLine"): CompletionTrigger | undefined {
  if (line === "FirstLine") {
    const command = COMMAND.exec(before);
    if (command) return { kind: "Commands", query: command[1] ?? "", start: 0 };
    const [, name = "", query = ""] = AFTER_COMMAND.exec(before) ?? [];
    const named = commandNamed(name);
    const people = named && peopleOffered(named);
    if (people) return { kind: people, query, start: before.length - query.length };
  }
  for (const [kind, pattern] of MARKS) {
    const query = pattern.exec(before)?.[1];
    if (query !== undefined) return { kind, query, start: before.length - query.length - 1 };
  }
  return undefined;
}

/** What can be completed at the field's caret; nothing in code, and nothing while text is selected. */
export function caretTrigger({ state }: Editor): CompletionTrigger | undefined {
  const { empty, $from } = state.selection;
  const { parent, parentOffset, depth } = $from;
  if (!empty || !parent.isTextblock || parent.type.spec.code) return undefined;
  if (isCode(state.storedMarks ?? $from.marks())) return undefined;
  const before = parent.textBetween(0, parentOffset, undefined, PILL_CHARACTER);
  const trigger = completionTrigger(before, depth === 1 && $from.index(0) === 0 ? "FirstLine" : "LaterLine");
  return trigger && { ...trigger, block: $from.start() };
}

/** The stretch of text that a trigger is about: it stays the same while the reader types on. */
export const stretchOf = ({ kind, start, block = 0 }: CompletionTrigger): string => `${kind} ${block} ${start}`;

export function sameTrigger(one: CompletionTrigger | undefined, other: CompletionTrigger | undefined): boolean {
  if (!one || !other) return one === other;
  return one.query === other.query && stretchOf(one) === stretchOf(other);
}
