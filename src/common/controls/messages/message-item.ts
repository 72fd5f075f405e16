import type { MessageItem, RichBlock, TextRun } from "../../../shared/core-port/messages.ts";
import { headerTime } from "../time-texts.ts";

export const DELETED_TEXT = "Message deleted.";
export const NOT_SENT_TEXT = "Not sent.";
export const NOT_YET_SENT_TEXT = "Not sent yet.";

/** What stands for a covered spoiler wherever its words must not. */
export const SPOILER_WORD = "Spoiler";

/** What a row of the timeline shows as its text. */
type MessageTextKind = "Formatted" | "Deleted" | "OtherEvent" | "None";

export function messageTextOf(item: Pick<MessageItem, "kind" | "media">): MessageTextKind {
  switch (item.kind) {
    case "Message":
      return item.media?.kind === "Sticker" ? "None" : "Formatted";
    case "Redacted":
      return "Deleted";
    case "Other":
      return "OtherEvent";
    default:
      return "None";
  }
}

/** Whether the row is drawn faded, since the server does not have the message yet. */
export function isFaded(item: Pick<MessageItem, "sendState">): boolean {
  return item.sendState !== "Sent";
}

/** How much of a message's file has gone up, from 0 to 100, while it does. */
export function uploadShare(item: Pick<MessageItem, "sendState" | "uploadPercent">): number | undefined {
  if (item.sendState !== "Sending" || item.uploadPercent === undefined) return undefined;
  return Math.min(100, Math.max(0, item.uploadPercent));
}

/** The message in one line of plain text. */
export function oneLineText(item: Pick<MessageItem, "kind" | "media" | "body" | "rich">): string {
  switch (messageTextOf(item)) {
    case "Deleted":
      return DELETED_TEXT;
    case "None":
      return item.media?.kind === "Sticker" ? item.body : "";
    default:
      return firstLineOf(item) || (item.media?.filename ?? "");
  }
}

/** How assistive technology names a message's row: who, what and when. */
export function rowLabel(
  item: Pick<MessageItem, "kind" | "media" | "body" | "rich" | "senderName" | "timestampMs">,
  now: number,
): string {
  const time = item.timestampMs === undefined ? "" : headerTime(item.timestampMs, now);
  return [item.senderName, oneLineText(item), time].filter(Boolean).join(", ");
}

const firstLineOf = (item: Pick<MessageItem, "body" | "rich">): string => uncoveredText(item).split("\n", 1)[0] ?? "";

/** What follows the one line of a text that has several. */
export function laterText(item: Pick<MessageItem, "kind" | "media" | "body" | "rich">): string {
  return messageTextOf(item) === "Formatted" ? uncoveredText(item).slice(firstLineOf(item).length).trim() : "";
}

/** The text without the words of its spoilers: those stand in the plain text uncovered. */
function uncoveredText({ body, rich }: Pick<MessageItem, "body" | "rich">): string {
  if (!rich.some(({ runs }) => runs.some(({ spoiler }) => spoiler))) return body;
  const blocks = rich.filter(({ runs }) => runs.some(({ text }) => text));
  return blocks.map(({ runs }) => coveredText(runs)).join("\n");
}

function coveredText(runs: readonly TextRun[]): string {
  return runs
    .map((run, index) => {
      if (!run.spoiler) return run.text;
      return runs[index - 1]?.spoiler ? "" : SPOILER_WORD;
    })
    .join("");
}

/** A run without any style or meaning, to be given a text. */
export const PLAIN_RUN: TextRun = {
  text: "",
  bold: false,
  italic: false,
  underline: false,
  strike: false,
  code: false,
  spoiler: false,
  roomMention: false,
  command: false,
};

/** The blocks of a message's text; a message without any has its plain text as one paragraph. */
export function blocksOf({ body, rich }: Pick<MessageItem, "body" | "rich">): readonly RichBlock[] {
  if (rich.length > 0 || !body) return rich;
  return [{ kind: "Paragraph", depth: 0, quoteDepth: 0, runs: [{ ...PLAIN_RUN, text: body }] }];
}

/** Whether the message has no text to draw, as a sticker or a file without a caption. */
export function isWordless(item: Pick<MessageItem, "kind" | "media" | "body" | "rich">): boolean {
  const kind = messageTextOf(item);
  return kind === "None" || (kind === "Formatted" && blocksOf(item).length === 0);
}
