/*
 * Offers a toggle whose card lists the room's threads. The card's code comes through a dynamic
 * import, and the card reports a pick by its root event alone; the callback here adds the room to
 * make the full key that openThread takes.
 */
import { CardToggle } from "../../common/controls/cards/card-toggle.tsx";
import { lateView } from "../../common/controls/late-view.tsx";
import type { Core } from "../../common/core/core.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";
import { THREADS } from "./threads-words.ts";

/**
 * A static import of the card in this module would defeat the late loading.
 */
const ThreadListCard = lateView(async () => (await import("./thread-list-card.tsx")).ThreadListCard);

interface ThreadsButtonProps {
  readonly core: Core;
  readonly roomId: RoomId;
  readonly openThread: (key: Required<TimelineKey>, root?: MessageLine) => void;
}

/** Opens the list of the room's threads, from which each can be opened beside the room. */
export function ThreadsButton({ core, roomId, openThread }: ThreadsButtonProps) {
  return (
    <CardToggle
      glyph="Spool"
      words={THREADS}
      popup="dialog"
      card={(opening) => (
        <ThreadListCard
          {...{ core, roomId, opening }}
          openThread={(threadRootId, root) => openThread({ roomId, threadRootId }, root)}
        />
      )}
    />
  );
}
