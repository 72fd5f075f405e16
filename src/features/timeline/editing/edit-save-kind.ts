import type { MessageItem } from "../../../shared/core-port/messages.ts";

/** What saving an edit comes to. */
type EditSaveKind = "Close" | "AskDelete" | "Save";

/** White space at the ends makes no other text, but what is saved keeps it. */
export function editSaveKind(item: Pick<MessageItem, "media">, original: string, typed: string): EditSaveKind {
  const text = typed.trim();
  if (text === original.trim()) return "Close";
  return text === "" && !item.media ? "AskDelete" : "Save";
}
