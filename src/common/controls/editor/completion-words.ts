import type { CompletionRow } from "../../../shared/core-port/composing.ts";
import type { CompletionKind } from "./completion-trigger.ts";

const NOTIFY_ROOM = "Notify everyone in this room";

type CommandRow = Extract<CompletionRow, { readonly kind: "Command" }>;
export type CommandSection = CommandRow["section"];

export const SECTION_NAMES: Readonly<Record<CommandSection, string>> = {
  FrequentlyUsed: "Frequently Used",
  BuiltIn: "Built-in",
};
const SECTION_ORDER: readonly CommandSection[] = ["FrequentlyUsed", "BuiltIn"];

/** The words over the rows; the commands have headings of their own. */
export function completionHeading(kind: CompletionKind, query: string): string {
  switch (kind) {
    case "Emoji":
      return `Emoji matching :${query}`;
    case "Members":
      return query ? `Members matching @${query}` : "Members";
    case "Others":
      return "Members";
    case "Banned":
      return "Banned";
    case "Rooms":
      return query ? `Channels matching #${query}` : "Channels";
    case "Commands":
      return "";
  }
}

interface RowWords {
  /** Stands before the label; a person's face stands there instead. */
  readonly glyph?: string;
  readonly label: string;
  readonly detail?: string;
}

export function completionRowWords(row: CompletionRow): RowWords {
  switch (row.kind) {
    case "Member":
      return { label: row.displayName, detail: row.userId };
    case "RoomMention":
      return { glyph: "@", label: "@room", detail: NOTIFY_ROOM };
    case "HereMention":
      return { glyph: "@", label: "@here", detail: NOTIFY_ROOM };
    case "Room":
      return { glyph: "#", label: row.displayName };
    case "Emoji":
      return { glyph: row.emoji, label: `:${row.shortcode}:` };
    case "Command":
      return { glyph: "/", label: `/${row.name}`, detail: row.description };
  }
}

/** Names a row in every answer that holds it. A command can stand in two sections. */
export function completionRowKey(row: CompletionRow): string {
  switch (row.kind) {
    case "Member":
      return `Member ${row.userId}`;
    case "Room":
      return `Room ${row.roomId}`;
    case "Emoji":
      return `Emoji ${row.shortcode}`;
    case "Command":
      return `Command ${row.section} ${row.command}`;
    default:
      return row.kind;
  }
}

interface CommandGroup {
  readonly section: CommandSection;
  /** Each with its index in the whole answer. */
  readonly rows: readonly { readonly row: CommandRow; readonly index: number }[];
}

/** The commands by section; a section without any is left out. */
export function commandGroups(rows: readonly CompletionRow[]): readonly CommandGroup[] {
  return SECTION_ORDER.map((section) => ({
    section,
    rows: rows.flatMap((row, index) => (row.kind === "Command" && row.section === section ? [{ row, index }] : [])),
  })).filter((group) => group.rows.length > 0);
}

/** The selection moved by a step, round the ends. */
export const movedSelection = (selected: number, count: number, step: number): number =>
  count === 0 ? 0 : (((selected + step) % count) + count) % count;
