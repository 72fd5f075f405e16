/*
 * Holds together the reading and writing of messages for one session. The parts that timelines
 * share, such as the outbox, the event source and the item ids, are made once at the start.
 * Opening a room or a thread loads its history, builds rows over it and enters them in `open`.
 * From then on the steps of the sync and of the outbox reach those rows through two followers,
 * until the timeline closes. Whoever starts this has to call close(), or the followers stay.
 */
import { CoreError } from "../../shared/core-error.ts";
import type { RecoveryStatus } from "../../shared/core-port/encryption.ts";
import type { MessageItem, MessageLine } from "../../shared/core-port/messages.ts";
import type { UnreadStart } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import type { EditorDocument } from "../../shared/markup/document.ts";
import { documentOfMarkdown } from "../../shared/markup/reader.ts";
import type { AppParts } from "../app/app-operations.ts";
import { completionsOf } from "../composer/completions.ts";
import { Composer } from "../composer/core-composer.ts";
import { Drafts } from "../composer/drafts.ts";
import { withEmoticons } from "../composer/emoticons.ts";
import { Outbox } from "../composer/outbox.ts";
import { type MessagePlace, textContent } from "../composer/outgoing-content.ts";
import { TypingNotice } from "../composer/typing-notice.ts";
import { UploadLimit } from "../composer/upload-limit.ts";
import type { GifService } from "../gifs/gif-service.ts";
import type { CoreRoomFiles, CoreThreadList, CoreTimeline, Follower } from "../interface.ts";
import { record } from "../matrix-event.ts";
import { MediaLibrary } from "../media/media-library.ts";
import { roomLink } from "../rooms/links.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { SessionContext } from "../session/session-context.ts";
import { prepareLinks } from "../text/runs.ts";
import { Acting } from "./acting.ts";
import { threadRootOf } from "./event-kinds.ts";
import { EventSource } from "./event-source.ts";
import { roomHistory, threadHistory } from "./history.ts";
import { type ItemSources, itemOf } from "./item-builder.ts";
import { ItemIds } from "./item-ids.ts";
import { rowsOf } from "./layout.ts";
import { messageLineOf } from "./message-content.ts";
import { OpenTimeline } from "./open-timeline.ts";
import { keepOwnPolls } from "./own-polls.ts";
import { pinsOf } from "./pins.ts";
import { markRead, ReadTracker, unreadStartOf } from "./reading.ts";
import { openRoomFiles } from "./room-files.ts";
import { type RoomView, viewRoom } from "./room-view.ts";
import { openThreadList } from "./thread-list.ts";
import { fullyRead, TimelineRows } from "./timeline-rows.ts";
import { watchTyping } from "./typing.ts";

const log = new Logger("matrix-core/timeline/messages");

export interface MessagesOptions {
  readonly context: SessionContext;
  readonly app: Pick<AppParts, "emoji" | "emojiUsed" | "settings">;
  readonly book: Pick<RoomBook, "entries" | "placeOf">;
  readonly gifs: Pick<GifService, "bytes">;
  /** Finds or makes the direct conversation with somebody. */
  readonly openDirectMessage: (userId: string) => Promise<string>;
  /** How the key backup stands for this device. */
  readonly followRecovery: (onStatus: (status: RecoveryStatus) => void) => Follower;
}

/** Up to this many members a room's whole list is loaded with its timeline. */
const SMALL_ROOM = 500;
const IGNORED = "m.ignored_user_list";
const SIGNED_IN_AT = "timeline/signed-in-at";

/** Reading and writing messages: timelines with their message boxes, threads, pins, typing and read marks. */
export function startMessages(options: MessagesOptions) {
  const { context, app, book, openDirectMessage } = options;
  const { rooms, events, changes, encryption, serverName, homeserver } = context;
  // Runs after the current turn of the event loop, so that it doesn't hold up the start. close()
  // takes it back if it hasn't run by then.
  const preparing = setImmediate(prepareLinks);
  const ids = new ItemIds();
  const source = new EventSource(context);
  const outbox = new Outbox(context, ids);
  const library = new MediaLibrary(context);
  const uploadLimit = new UploadLimit(homeserver);
  const typing = watchTyping(context);
  // The followers below walk over a copy of this set, so a timeline that opens or closes meanwhile
  // doesn't disturb them.
  const open = new Set<{ readonly roomId: string; readonly rows: TimelineRows }>();

  let ignored = ignoredPeople(context);
  let hasBackup = false;
  // The first start writes the time down. Later ones find it and write the same value back, so it
  // stays the time of the first.
  const signedInAt = rooms.kept<number>(SIGNED_IN_AT) ?? Date.now();
  rooms.keep(SIGNED_IN_AT, signedInAt);
  const recovery = options.followRecovery((status) => {
    // What counts is a turn between Enabled and anything else. With hasBackup false and a status
    // other than Enabled both sides are false, and no row is touched.
    if (hasBackup === (status === "Enabled")) return;
    hasBackup = !hasBackup;
    for (const { rows } of [...open]) rows.touchAll((item) => item.kind === "UnableToDecrypt");
  });

  const view = (roomId: string): RoomView => {
    const room = rooms.room(roomId);
    if (!room) throw new CoreError({ kind: "NotFound", message: "the room is not known here" });
    return viewRoom(context, room.number, roomId);
  };

  // Ends a poll without an open timeline, which is why the callback that would touch a row does
  // nothing.
  const ownPolls = keepOwnPolls(context, outbox, (roomId, poll) =>
    new Acting(context, view(roomId), () => undefined).endPoll(poll),
  );

  const withEmoji = async (document: EditorDocument): Promise<EditorDocument> => {
    if (!app.settings.isOn("ConvertEmoticons")) return document;
    const emoji = await app.emoji();
    return withEmoticons(document, emoji.ofEmoticon);
  };

  // Resolves once the message lies in the outbox, not when it has been sent. A text that makes no
  // content adds nothing and still resolves.
  const sendToRoom = async (roomId: string, markdown: string, place: MessagePlace = {}): Promise<void> => {
    const content = textContent(await withEmoji(documentOfMarkdown(markdown)), place);
    if (content) outbox.add({ roomId, thread: place.thread?.rootId, type: "m.room.message", content });
  };

  const sendToPerson = async (person: string, markdown: string): Promise<string> => {
    const roomId = await openDirectMessage(person);
    await sendToRoom(roomId, markdown);
    return roomId;
  };

  // What can change later, like the ignored people and the backup, is handed over as functions, so
  // that a row that is built again sees the present value. The room's making is read once.
  const sourcesOf = (
    room: RoomView,
    editOf: ItemSources["editOf"],
    onLoaded: (eventId: string) => void,
  ): ItemSources => {
    // Events that were asked for in vain. Without this set the touch after a failed load would
    // build the row again, which would ask again, without end.
    const unavailable = new Set<string>();
    const created = rooms.state(room.room, "m.room.create");
    return {
      context,
      view: room,
      ids,
      editOf,
      isIgnored: (person) => ignored.has(person),
      device: { signedInAt, hasBackup: () => hasBackup },
      making: created && { maker: created.sender, at: created.origin_server_ts },
      missing(eventId) {
        if (unavailable.has(eventId)) return "Unavailable";
        void source.single(room.roomId, eventId).then((isThere) => {
          if (!isThere) unavailable.add(eventId);
          onLoaded(eventId);
        });
        return "Loading";
      },
    };
  };

  const openTimeline = async (roomId: string, threadRootId?: string, aroundEventId?: string): Promise<CoreTimeline> => {
    const room = view(roomId);
    const history =
      threadRootId === undefined
        ? await roomHistory(context, source, room, aroundEventId)
        : await threadHistory(context, source, room, threadRootId);
    // Uses `rows` and `entry`, which are made further down, so it must not run before they exist.
    // A load that ends after the timeline was closed no longer refreshes it, as the entry has left
    // `open`.
    const touch = (eventId: string): void => {
      rows.touch(eventId);
      if (open.has(entry)) rows.refresh();
    };
    // Nobody waits for this. The row is touched if the homeserver told something new, and a
    // failure goes to the log alone.
    const loadRelated = (eventId: string, relationType: string): void => {
      source.related(roomId, eventId, relationType).then(
        (isNew) => isNew && touch(eventId),
        (error: unknown) => log.debug("what belongs to a message could not be loaded", { roomId, eventId, error }),
      );
    };
    const acting = new Acting(context, room, touch);
    const rows: TimelineRows = new TimelineRows({
      context,
      sources: sourcesOf(room, (eventId) => acting.editUnderWay(eventId), touch),
      history,
      outbox,
      threadRootId,
      onPoll: (eventId) => loadRelated(eventId, "m.reference"),
      readUpTo: () => (threadRootId === undefined ? fullyRead(context, room.room) : undefined),
    });
    const entry = { roomId, rows };
    // Nothing is awaited between the making of the rows and this line, so no change can slip by
    // before they are followed.
    open.add(entry);
    void loadBelongings(roomId, history.ids(), touch);
    // What people said of an old message may lie far behind it.
    if (aroundEventId !== undefined) loadRelated(aroundEventId, "m.annotation");
    return new OpenTimeline({
      context,
      view: room,
      threadRootId,
      ids,
      source,
      history,
      rows,
      acting,
      tracker: new ReadTracker(context, roomId, threadRootId),
      library,
      gifs: options.gifs,
      outbox,
      ownPolls,
      // The entry goes first, so that neither a follower nor a late touch refreshes rows that are
      // closed.
      onClose: () => {
        open.delete(entry);
        rows.close();
      },
      composer: (timeline) =>
        new Composer({
          context,
          view: room,
          threadRootId,
          timeline,
          ids,
          acting,
          outbox,
          drafts: new Drafts(context, room.room, threadRootId),
          typingNotice: new TypingNotice(homeserver, roomId),
          completions: completionsOf(context, room, book, app.emoji, () => app.settings.read("emojiSkinTone")),
          uploadLimit,
          withEmoji,
          emojiUsed: app.emojiUsed,
          sendToPerson,
        }),
    });
  };

  /** What makes the rows whole but is not waited for: late keys, and edits that came along with their messages. */
  const loadBelongings = async (
    roomId: string,
    eventIds: readonly string[],
    touch: (eventId: string) => void,
  ): Promise<void> => {
    // The steps run one after another, and the first that fails ends the rest. The timeline is
    // usable without them, so the failure is logged and not thrown.
    try {
      // Ids whose events aren't in the store fall out here.
      const holders = eventIds.flatMap((id) => events.byId(id)?.event ?? []);
      for (const eventId of await source.sentAlong(roomId, holders)) touch(eventId);
      await encryption.retryLocked(roomId);
      // The sync tells only of people who write. Those who read and react have names too.
      if ((rooms.room(roomId)?.joinedCount ?? 0) <= SMALL_ROOM) await context.loadMembers(roomId);
    } catch (error) {
      log.warn("a timeline's missing parts could not be loaded", { roomId, error });
    }
  };

  const unfollowChanges = changes.follow((step) => {
    if (step.accountData.includes(IGNORED)) {
      const before = ignored;
      // Has to be replaced before the rows are touched, because they ask isIgnored as they are
      // built again.
      ignored = ignoredPeople(context);
      // People who stand in one of the two lists but not in both. From {a, b} to {b, c} the rows
      // of a and c are touched, and those of b stay as they are.
      const changed = before.symmetricDifference(ignored);
      for (const { rows } of [...open])
        rows.touchAll(({ senderId }) => senderId !== undefined && changed.has(senderId));
    }
    for (const { roomId, rows } of [...open]) {
      const change = step.rooms.get(roomId);
      if (change) rows.take(change);
    }
  });
  const unfollowOutbox = outbox.follow((roomId) => {
    for (const entry of [...open]) if (entry.roomId === roomId) entry.rows.refresh();
  });

  const pins = pinsOf(context, {
    load: source.single.bind(source),
    // Gives nothing for an event that isn't stored or that belongs to another room, so a pin can't
    // bring in a message from elsewhere.
    itemOf(roomId, eventId): MessageItem | undefined {
      const stored = events.byId(eventId);
      const room = rooms.numberOf(roomId);
      if (room === undefined || stored?.room !== room) return undefined;
      const item = itemOf(
        stored,
        sourcesOf(
          viewRoom(context, room, roomId),
          () => undefined,
          () => undefined,
        ),
      );
      const entries = [{ eventId, time: stored.event.origin_server_ts, item }];
      // The layout may put other rows, such as a date, before the message, so the last one is
      // taken.
      return rowsOf({ entries, startId: undefined, marker: undefined, readers: new Map() }, new Map()).at(-1);
    },
  });

  return {
    operations: {
      ...pins.operations,
      openTimeline: (roomId: string, aroundEventId?: string): Promise<CoreTimeline> =>
        openTimeline(roomId, undefined, aroundEventId),
      openThread: (roomId: string, rootEventId: string): Promise<CoreTimeline> => openTimeline(roomId, rootEventId),
      openRoomFiles: (roomId: string): CoreRoomFiles => openRoomFiles(context, source, library, view(roomId)),
      openThreadList: async (roomId: string): Promise<CoreThreadList> => openThreadList(context, source, view(roomId)),

      async threadRoot(roomId: string, rootEventId: string): Promise<MessageLine> {
        const room = view(roomId);
        const isThere = await source.single(roomId, rootEventId);
        const stored = isThere ? events.byId(rootEventId) : undefined;
        // The stored event may belong to another room than the one asked for. That counts as not
        // found too.
        if (stored?.room === room.room) return messageLineOf(stored, room, events);
        throw new CoreError({ kind: "NotFound", message: "the thread's first message could not be loaded" });
      },

      followTyping: typing.follow,
      avatar: (url: string, size: number): Promise<Uint8Array> => library.avatar(url, size),
      messageLink: async (roomId: string, eventId: string): Promise<string> =>
        roomLink(rooms, roomId, serverName, eventId),
      unreadStart: async (roomId: string): Promise<UnreadStart | undefined> => unreadStartOf(context, roomId),
      async markRead(roomId: string): Promise<void> {
        await markRead(context, roomId);
      },
      sendToPerson,
      sendRoomLink: (groupId: string, roomId: string): Promise<void> =>
        sendToRoom(groupId, roomLink(rooms, roomId, serverName)),

      // The answer goes into the thread if the message lies in one, otherwise into the room
      // itself. An event that isn't in the store is still answered by its id, without a sender to
      // alert.
      async replyToAlert(roomId: string, eventId: string, markdown: string): Promise<void> {
        const stored = events.byId(eventId);
        const rootId = stored && threadRootOf(stored);
        await sendToRoom(roomId, markdown, {
          answers: eventId,
          alerts: stored?.event.sender,
          thread: rootId === undefined ? undefined : { rootId, latestId: eventId },
        });
        // Comes after the sending, so that a text that is refused, such as a command, leaves the
        // room unread.
        await markRead(context, roomId);
      },
      markAlertRead: (roomId: string): Promise<boolean> => markRead(context, roomId),
    },
    /** Sends a text into a room, through the outbox. */
    sendToRoom,
    source,
    // The outbox is closed last, after the parts that put something into it. clearImmediate does
    // nothing if the links have been prepared already.
    close(): void {
      for (const { rows } of open) rows.close();
      clearImmediate(preparing);
      recovery.close();
      unfollowChanges();
      unfollowOutbox();
      ownPolls.close();
      pins.close();
      typing.close();
      outbox.close();
    },
  };
}

/**
 * Gives the ids that are the keys of `ignored_users`. Without such a list the set is empty, and
 * nobody is ignored.
 */
function ignoredPeople({ rooms }: SessionContext): ReadonlySet<string> {
  return new Set(Object.keys(record(rooms.accountData(0, IGNORED)?.ignored_users) ?? {}));
}
