import { CoreError } from "../../shared/core-error.ts";
import type { RoomFile, RoomFilePage } from "../../shared/core-port/reading.ts";
import { ignoredPeople } from "../events/ignored.ts";
import { currentContent } from "../events/message-content.ts";
import type { RoomView } from "../events/room-view.ts";
import type { CoreRoomFiles } from "../interface.ts";
import { fileOf, type MediaLibrary } from "../media/media-library.ts";
import { writeWhole } from "../media/whole-file.ts";
import type { SessionContext } from "../session/session-context.ts";
import { unknownHere } from "../unknown-here.ts";
import type { EventSource } from "./event-source.ts";
import type { History } from "./history.ts";
import { fileIn } from "./room-file.ts";
import { roomHistory } from "./room-history.ts";

const FILES_A_PAGE = 24;
const EVENTS_A_PAGE = 100;
/** A page may come out short rather than read a whole year of talk. */
const MOST_PAGES = 8;

/**
 * The files shared in a room, the newest first. In an encrypted room only we can see which messages carry files, so its
 * history is read. So is what is here of a plain room's; in the rest the homeserver finds them.
 */
export function openRoomFiles(
  context: SessionContext,
  source: EventSource,
  library: MediaLibrary,
  view: RoomView,
): CoreRoomFiles {
  const { events, rooms } = context;
  const { room, roomId } = view;
  const isEncrypted = rooms.room(roomId)?.encryption !== undefined;
  const given = new Set<string>();
  let history: History | undefined;
  let isHere = true;
  let from: string | undefined;

  /** The ids of more events, the newest first, and whether any are left. */
  const next = async (): Promise<{ readonly ids: readonly string[]; readonly hasMore: boolean }> => {
    if (!history) {
      history = await roomHistory(context, source, view, undefined);
    } else if (isEncrypted) {
      await history.older(EVENTS_A_PAGE);
    } else if (isHere && !history.reachBack(EVENTS_A_PAGE)) {
      isHere = false;
      from = events.live(room)?.before;
    }
    if (!isHere) {
      const page = await source.files(roomId, from, FILES_A_PAGE);
      from = page.next;
      return { ids: page.eventIds, hasMore: from !== undefined };
    }
    const ids = history.ids().toReversed();
    const oldest = ids.at(-1);
    // What has been looked through is let go of: the last page costs no more than the first.
    if (oldest !== undefined) history.endWith(oldest);
    return { ids, hasMore: !history.isComplete };
  };

  const contentOf = (eventId: string) => {
    const stored = events.byId(eventId);
    if (stored?.room !== room) throw unknownHere("file");
    return currentContent(stored, events).content;
  };

  return {
    async loadMore(): Promise<RoomFilePage> {
      const files: RoomFile[] = [];
      const ignored = ignoredPeople(rooms);
      let hasMore = true;
      for (let page = 0; page < MOST_PAGES && hasMore && files.length < FILES_A_PAGE; page += 1) {
        const found = await next().catch((error: unknown) => {
          if (files.length === 0) throw error;
        });
        // Without a network there is what was found so far.
        if (!found) break;
        hasMore = found.hasMore;
        for (const id of found.ids) {
          if (given.has(id)) continue;
          given.add(id);
          const file = fileIn(id, view, events);
          if (file && !ignored.has(file.message.senderId)) files.push(file);
        }
      }
      return { files, hasMore };
    },
    picture: async (eventId, width, height) => library.picture(contentOf(eventId), width, height),
    async save(eventId, path) {
      const file = fileOf(contentOf(eventId));
      if (!file) throw new CoreError({ kind: "NotFound", message: "the message carries no file" });
      await writeWhole(path, await library.whole(file));
    },
    close: () => undefined,
  };
}
