import { setTimeout as sleep } from "node:timers/promises";
import { startMessages } from "../matrix-core/account/messages.ts";
import { openAppParts } from "../matrix-core/app/app-operations.ts";
import type { CoreSession, CoreTimeline } from "../matrix-core/interface.ts";
import type { MessageItem } from "../shared/core-port/messages.ts";
import type { SearchResults } from "../shared/core-port/reading.ts";
import type { UnreadStart } from "../shared/core-port/rooms.ts";
import { apply, type Batch } from "../shared/list-diff.ts";
import type { TestAccount } from "./homeserver.ts";
import { plainSession, until } from "./plain-session.ts";

/** A timeline's rows, as the page would hold them. */
export interface FollowedRows {
  readonly timeline: CoreTimeline;
  rows(): readonly MessageItem[];
  /** The changes so far, batch by batch. */
  readonly batches: readonly Batch<MessageItem>[];
  /** The messages' texts. */
  texts(): readonly string[];
  /** The kinds of the rows that are no messages, and the messages' texts. */
  outline(): readonly string[];
  find(text: string): MessageItem;
  /** Tells the core that the reader sees the newest row. */
  seen(): void;
  reach(passes: (rows: readonly MessageItem[]) => boolean): Promise<readonly MessageItem[]>;
}

export function followRows(timeline: CoreTimeline): FollowedRows {
  let rows: readonly MessageItem[] = [];
  const batches: Batch<MessageItem>[] = [];
  timeline.followRows((changes) => {
    batches.push(changes);
    rows = apply(rows, changes);
  });
  const isMessage = ({ kind }: MessageItem): boolean => kind === "Message";
  return {
    timeline,
    batches,
    rows: () => rows,
    texts: () => rows.filter(isMessage).map((row) => row.body),
    outline: () => rows.map((row) => (isMessage(row) ? row.body : row.kind)),
    find(text) {
      const row = rows.find((one) => one.body === text);
      if (!row) throw new Error(`no row says "${text}"`);
      return row;
    },
    seen: () => timeline.newestSeen(rows.findLast(({ isLocalEcho }) => !isLocalEcho)?.itemId ?? ""),
    reach: (passes) => until(() => rows, passes),
  };
}

/** Follows the rows of a whole session's room, which its first sync may still have to bring. */
export async function followRoom(session: CoreSession, roomId: string, limitMs = 30_000): Promise<FollowedRows> {
  const end = Date.now() + limitMs;
  for (;;) {
    try {
      return followRows(await session.openTimeline(roomId));
    } catch (error) {
      if (Date.now() > end) throw error;
      await sleep(50);
    }
  }
}

/** A signed-in reader with the messages' family alone, in rooms without encryption. */
export function openMessages(account: TestAccount, folder?: string) {
  const session = plainSession(account, folder);
  const app = openAppParts(session.context.folder);
  const messages = startMessages({
    context: session.context,
    app,
    book: { entries: new Map(), goOnIn: () => undefined, placeOf: () => undefined },
    gifs: { bytes: async () => new Uint8Array() },
    letIn: async () => undefined,
    openDirectMessage: async () => {
      throw new Error("no conversation is opened here");
    },
    followRecovery: () => ({ close: () => undefined }),
  });
  return {
    context: session.context,
    ...messages.operations,
    sync: session.sync,
    /** Where the room's unread messages begin, as the page is told first; nothing when all is read. */
    unreadStart: (roomId: string): Promise<UnreadStart | undefined> =>
      new Promise((resolve) => {
        const follower = messages.operations.followRoomUnread(roomId, ({ start }) => {
          resolve(start);
          follower.close();
        });
      }),
    async follow(roomId: string, aroundEventId?: string): Promise<FollowedRows> {
      return followRows(await messages.operations.openTimeline(roomId, aroundEventId));
    },
    async close(): Promise<void> {
      messages.close();
      app.close();
      await session.close();
    },
  };
}

/** What a search has found once nothing more comes by itself. */
export async function allFound(
  session: Pick<CoreSession, "moreSearchResults">,
  first: SearchResults,
): Promise<SearchResults> {
  let results = first;
  while (results.left === "Coming") results = (await session.moreSearchResults()) ?? results;
  return results;
}
