import { ListStore } from "../../common/core/list-store.ts";
import type { OnPage, RoomSummary } from "../../common/core/page-records.ts";
import { StreamedStore } from "../../common/core/streamed-store.ts";
import { CoreError, type Rejection } from "../../shared/core-error.ts";
import { wholeRoom } from "../../shared/core-port/listed-room.ts";
import type { UnreadRoom } from "../../shared/core-port/rooms.ts";
import type { RoomListStream, StreamArgs, StreamItem, StreamName } from "../../shared/core-port/streams.ts";
import { apply, withRows } from "../../shared/list-diff.ts";
import { Logger } from "../../shared/log.ts";
import { pageRecord } from "./page-record.ts";
import type { PortClient } from "./port-client.ts";

const logger = new Logger("composition/core-port/stream-stores");

/** The error of an ended stream; none for a plain end. */
export function endErrorOf(rejection: Rejection | undefined): CoreError | undefined {
  return rejection && new CoreError(rejection);
}

/** Follows a stream of the session. It ends plainly with the session; any other end is logged. */
export function followSession<Name extends StreamName>(
  client: PortClient,
  stream: Name,
  args: StreamArgs<Name>,
  receive: (item: OnPage<StreamItem<Name>>) => void,
): () => void {
  return client.subscribe(
    stream,
    args,
    (item) => receive(pageRecord(item)),
    (rejection) => {
      if (rejection) logger.warn("a stream of the session ended", { stream, error: endErrorOf(rejection) });
    },
  );
}

/** The latest value of a stream of the session, followed while it is read. */
export function sessionStore<Name extends StreamName>(
  client: PortClient,
  stream: Name,
  ...args: StreamArgs<Name>
): StreamedStore<OnPage<StreamItem<Name>>> {
  return new StreamedStore((receive) => followSession(client, stream, args, receive));
}

/** The rooms that wait. Before the first batch nobody knows whether there are any. */
export function unreadStore(client: PortClient): StreamedStore<readonly OnPage<UnreadRoom>[]> {
  return new StreamedStore((receive) => {
    let rooms: readonly OnPage<UnreadRoom>[] = [];
    return followSession(client, "inboxUnread", [], (changes) => {
      rooms = apply(rooms, changes);
      receive(rooms);
    });
  });
}

export function roomListStore(client: PortClient, stream: RoomListStream): ListStore<RoomSummary> {
  return new ListStore((receive) =>
    followSession(client, stream, [], (changes) => receive(withRows(changes, wholeRoom))),
  );
}
