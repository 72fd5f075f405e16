import type { Core } from "../../common/core/core.ts";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";

/** Stands in for a thread's title: that of its first message. */
export function useThreadTitle(_core: Core, _key: Required<TimelineKey>, root: MessageLine | undefined): string {
  return root?.preview || "Thread";
}
