import { useEffect, useState } from "react";
import type { Core } from "../../common/core/core.ts";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import { Logger } from "../../shared/log.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";

const logger = new Logger("features/threads/use-thread-title");

const UNTITLED_THREAD = "Thread";

/** A thread is named by the text of the message that it hangs on. */
export const threadTitle = ({ preview }: Pick<MessageLine, "preview">): string => preview || UNTITLED_THREAD;

interface ReadRoot extends Required<TimelineKey> {
  readonly line: MessageLine;
}

/** The title of an open thread. Its first message is read where whoever opened the thread did not bring it along. */
export function useThreadTitle(
  core: Pick<Core, "threadRoot">,
  { roomId, threadRootId }: Required<TimelineKey>,
  root: MessageLine | undefined,
): string {
  const [read, setRead] = useState<ReadRoot>();
  const isGiven = root !== undefined;

  useEffect(() => {
    if (isGiven) return;
    let isCurrent = true;
    core.threadRoot(roomId, threadRootId).then(
      (line) => {
        if (isCurrent) setRead({ roomId, threadRootId, line });
      },
      (error: unknown) => logger.warn("the root of a thread could not be read", { roomId, threadRootId, error }),
    );
    return () => {
      isCurrent = false;
    };
  }, [core, roomId, threadRootId, isGiven]);

  if (root) return threadTitle(root);
  return read?.roomId === roomId && read.threadRootId === threadRootId ? threadTitle(read.line) : UNTITLED_THREAD;
}
