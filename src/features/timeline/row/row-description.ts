import { laterText } from "../../../common/controls/messages/message-item.ts";
import { repliesText } from "../../../common/controls/messages/thread-preview.tsx";
import { nameInSentence } from "../../../common/controls/name-in-sentence.ts";
import { IN_THE_CLEAR } from "../../../common/controls/people/verification-marks.tsx";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { EMPTY_BALLOT } from "../polls/ballots.ts";
import { pollCardLook, spokenResults } from "../polls/poll-card-look.ts";
import type { RowHost } from "./row-host.ts";
import { rowState } from "./row-lines.tsx";

interface DescribedRow {
  readonly item: MessageItem;
  readonly host: Pick<RowHost, "parts" | "timeline">;
  readonly mosaic: readonly MessageItem[] | undefined;
  readonly isFirstNew: boolean;
}

/**
 * What the row of a message shows beside its name: a screen reader says nothing but these two when the keyboard comes
 * there. It stands there before: what changes with the focus is said once more.
 */
export function rowDescription({ item, host, mosaic, isFirstNew }: DescribedRow): string {
  const { reply, media, poll, thread, reactions, isEdited, isInTheClear, body } = item;
  const shown = [
    isFirstNew && "New",
    isInTheClear && IN_THE_CLEAR,
    reply && (reply.senderName ? `Reply to ${nameInSentence(reply.senderName)}` : "Reply"),
    laterText(item),
    isEdited && "edited",
    mosaic ? `${mosaic.length} pictures` : body && media?.kind !== "Sticker" && media?.filename,
    poll && "Poll",
    poll && spokenResults(pollCardLook(poll, true, EMPTY_BALLOT, 0)),
    rowState(item),
    ...(host.parts.reactionChips && !mosaic ? reactions.map(({ key, count }) => `${key} ${count}`) : []),
    host.timeline === "Room" && thread && thread.replyCount > 0 && repliesText(thread.replyCount),
  ];
  return shown.filter(Boolean).join(", ");
}
