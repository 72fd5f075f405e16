import { PLAIN_RUN } from "../common/controls/messages/message-item.ts";
import type { MessageItem, PollAnswer, PollCardInfo, RichBlock, TextRun } from "../shared/core-port/messages.ts";

/** A run of text, plain but for the given styles. */
export function textRun(text: string, styles: Partial<TextRun> = {}): TextRun {
  return { ...PLAIN_RUN, ...styles, text };
}

/** A paragraph of runs or plain texts, or another block with the given fields. */
export function textBlock(runs: readonly (TextRun | string)[], fields: Partial<RichBlock> = {}): RichBlock {
  return {
    kind: "Paragraph",
    depth: 0,
    quoteDepth: 0,
    runs: runs.map((run) => (typeof run === "string" ? textRun(run) : run)),
    ...fields,
  };
}

/** A sent text message of another person, with the given fields in place of its own. */
export function messageItem(fields: Partial<MessageItem> = {}): MessageItem {
  return {
    itemId: "item",
    kind: "Message",
    senderId: "@ada:example.org",
    senderName: "Ada",
    senderAvatarIndex: 1,
    senderInitials: "A",
    isOwn: false,
    isLocalEcho: false,
    continuesGroup: false,
    isHighlighted: false,
    isEdited: false,
    isEmote: false,
    body: "",
    rich: [],
    joinsMosaic: false,
    contentRevision: 0,
    pollEndLines: [],
    sendState: "Sent",
    reactions: [],
    readBy: [],
    canReply: true,
    canEdit: false,
    canDelete: false,
    ...fields,
  };
}

export function pollAnswer(id: string, fields: Partial<PollAnswer> = {}): PollAnswer {
  return { id, text: id, votes: 0, percent: 0, isChosen: false, isWinner: false, ...fields };
}

/** An open poll between "a" and "b", whose results anybody may see. */
export function poll(fields: Partial<PollCardInfo> = {}): PollCardInfo {
  return {
    question: "Which?",
    answers: [pollAnswer("a"), pollAnswer("b")],
    maxSelections: 1,
    totalVotes: 0,
    hasEnded: false,
    hasVoted: false,
    isDisclosed: true,
    showsResults: true,
    canEnd: false,
    ...fields,
  };
}
