import { useRead } from "../../common/controls/use-read.ts";
import type { Core } from "../../common/core/core.ts";
import type { EventId, RoomId } from "../../shared/core-port/identifiers.ts";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import { Logger } from "../../shared/log.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";

const logger = new Logger("features/threads/use-thread-title");

const UNTITLED_THREAD = "Thread";

/** A thread is named by the text of the message that it hangs on, or by its file. */
export const threadTitle = ({ preview, media }: Pick<MessageLine, "preview" | "media">): string =>
  preview || media?.filename || UNTITLED_THREAD;

async function readRoot(
  core: Pick<Core, "threadRoot">,
  roomId: RoomId,
  threadRootId: EventId | undefined,
): Promise<MessageLine | undefined> {
  if (threadRootId === undefined) return undefined;
  try {
    return await core.threadRoot(roomId, threadRootId);
  } catch (error) {
    logger.warn("the root of a thread could not be read", { roomId, threadRootId, error });
    return undefined;
  }
}

/** The title of an open thread. Its first message is read where whoever opened the thread did not bring it along. */
export function useThreadTitle(
  core: Pick<Core, "threadRoot">,
  { roomId, threadRootId }: Required<TimelineKey>,
  root: MessageLine | undefined,
): string {
  const read = useRead(core, [roomId, root ? undefined : threadRootId], readRoot);
  const line = root ?? (read === "Reading" ? undefined : read);
  return line ? threadTitle(line) : UNTITLED_THREAD;
}
