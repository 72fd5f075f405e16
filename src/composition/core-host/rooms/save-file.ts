import type { FileSource } from "../../../shared/bridge/payloads.ts";
import { refusal } from "../rejection.ts";
import type { TimelineHolder } from "../timeline/timeline-holder.ts";
import type { ListingHolder } from "./listing-holder.ts";

/** Writes a file of the open timeline or file listing to the path that the reader chose. */
export async function saveFileFrom(
  { timelines, listings }: { readonly timelines: TimelineHolder; readonly listings: ListingHolder },
  source: FileSource,
  path: string,
): Promise<void> {
  if (source.kind === "TimelineRow") {
    const timeline = await timelines.timelineIfOpen(source.key);
    if (timeline === undefined) throw refusal("the timeline of the file is not open", "NotFound");
    await timeline.saveFile(source.itemId, path);
  } else {
    const files = listings.filesIfOpen(source.roomId);
    if (files === undefined) throw refusal("the file listing of the file is not open", "NotFound");
    await files.save(source.eventId, path);
  }
}
