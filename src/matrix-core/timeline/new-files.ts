import type { FileNews, RoomFile, RoomFilePage } from "../../shared/core-port/reading.ts";
import { backgroundWork } from "../background-work.ts";
import { isMessage, isRedacted } from "../events/event-kinds.ts";
import type { RoomView } from "../events/room-view.ts";
import type { Follower } from "../interface.ts";
import type { SessionContext } from "../session/session-context.ts";
import { fileIn } from "./room-file.ts";

/**
 * Tells which files have come into the room since, and what was deleted there, whenever that changes. `newest` gives the
 * room's newest ones, for what was shared in a gap of the sync.
 */
export function followNewFiles(
  { changes, events, closing }: SessionContext,
  view: RoomView,
  newest: () => Promise<RoomFilePage>,
  onNews: (news: FileNews) => void,
): Follower {
  /** By their events, the newest last; none while a message can't be read. */
  let files = new Map<string, RoomFile | undefined>();
  const deleted = new Set<string>();
  const end = new AbortController();
  const tell = (): void =>
    onNews({ files: [...files.values()].flatMap((file) => file ?? []).toReversed(), deleted: [...deleted] });
  const readGap = backgroundWork("reading the files of a gap", AbortSignal.any([closing, end.signal]), async () => {
    const page = await newest();
    if (end.signal.aborted) return;
    files = new Map([...page.files.toReversed().map((file) => [file.eventId, file] as const), ...files]);
    tell();
  });
  const close = changes.follow((step) => {
    const change = step.rooms.get(view.roomId);
    if (!change) return;
    view.take(change);
    let hasChanged = false;
    const news = change.events.filter(({ live }) => live).map(({ event }) => event.event_id);
    const known = change.changedEvents.filter((eventId) => files.has(eventId));
    for (const eventId of change.changedEvents) {
      const stored = events.byId(eventId);
      if (deleted.has(eventId) || !stored || !isMessage(stored) || !isRedacted(stored)) continue;
      deleted.add(eventId);
      hasChanged = true;
    }
    for (const eventId of [...news, ...known]) {
      const file = fileIn(eventId, view, events);
      hasChanged ||= file !== undefined || files.get(eventId) !== undefined;
      if (file || events.byId(eventId)?.locked) files.set(eventId, file);
      else files.delete(eventId);
    }
    if (hasChanged) tell();
    if (change.gap) readGap();
  });
  return {
    close() {
      close();
      end.abort();
    },
  };
}
