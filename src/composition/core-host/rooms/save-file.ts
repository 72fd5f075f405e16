import type { CoreSession } from "../../../matrix-core/interface.ts";
import type { FileSource } from "../../../shared/bridge/payloads.ts";
import type { TimelineHolder } from "../timeline/timeline-holder.ts";

/**
 * Writes a message's file to the path that the reader chose. They may have gone elsewhere while they chose it, so that its
 * timeline or file listing is not open any more.
 */
export async function saveFileFrom(
  session: CoreSession,
  timelines: TimelineHolder,
  source: FileSource,
  path: string,
): Promise<void> {
  if (source.kind === "TimelineRow") {
    return timelines.inTimeline(session, source.key, (timeline) => timeline.saveFile(source.itemId, path));
  }
  const files = session.openRoomFiles(source.roomId);
  try {
    await files.save(source.eventId, path);
  } finally {
    files.close();
  }
}
