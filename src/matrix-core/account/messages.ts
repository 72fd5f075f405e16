/*
 * Builds everything that reads and writes messages in one session out of shared parts: a single
 * event source, outbox, set of item ids and opener of drafts serve the timelines, the composers
 * and the operations alike. Text for a known room is readied, turned into content and put in the
 * outbox. Words for a person or a group first pass through an errand that finds or opens the room,
 * and then take that same path. Operations that need a room's view resolve its id when they are
 * called. The caller must close the result, which ends the watchers and the timelines before the
 * outbox.
 */
import { randomUUID } from "node:crypto";
import { CoreError } from "../../shared/core-error.ts";
import type { RecoveryStatus } from "../../shared/core-port/encryption.ts";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import type { FileNews } from "../../shared/core-port/reading.ts";
import type { RoomUnread } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import type { EditorDocument } from "../../shared/markup/document.ts";
import { documentOfMarkdown } from "../../shared/markup/reader.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";
import type { AppParts } from "../app/app-operations.ts";
import { sayingOf } from "../composer/commands.ts";
import { completionsOf } from "../composer/completions.ts";
import { Composer } from "../composer/core-composer.ts";
import { openDrafts } from "../composer/drafts.ts";
import { withEmoticons } from "../composer/emoticons.ts";
import { typingNoticeIn } from "../composer/typing-notice.ts";
import { uploadLimitOf } from "../composer/upload-limit.ts";
import { threadRootOf } from "../events/event-kinds.ts";
import { messageLineOf } from "../events/message-content.ts";
import { type RoomView, viewRoom } from "../events/room-view.ts";
import type { GifService } from "../gifs/gif-service.ts";
import type { CoreRoomFiles, CoreThreadList, CoreTimeline, Follower } from "../interface.ts";
import { MediaLibrary } from "../media/media-library.ts";
import { inviteLink, roomLink, withWays } from "../rooms/links.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import { ItemIds } from "../sending/item-ids.ts";
import { Outbox } from "../sending/outbox.ts";
import { type MessagePlace, type Saying, textContent } from "../sending/outgoing-content.ts";
import { openErrands } from "../session/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import { type Acting, actingOn } from "../timeline/acting.ts";
import { cancelling } from "../timeline/cancelled.ts";
import { openChanging } from "../timeline/changing.ts";
import { EventSource } from "../timeline/event-source.ts";
import { bringBackUnignored } from "../timeline/held-back.ts";
import { clearLeftRooms } from "../timeline/left-rooms.ts";
import { followNewFiles } from "../timeline/new-files.ts";
import { openTimelines } from "../timeline/open-timelines.ts";
import { keepOwnPolls } from "../timeline/own-polls.ts";
import { pinOperations } from "../timeline/pins.ts";
import { followUnread, startReading } from "../timeline/reading.ts";
import { rehearseRows } from "../timeline/rehearsal.ts";
import { openRoomFiles } from "../timeline/room-files.ts";
import { openThreadList } from "../timeline/thread-list.ts";
import { watchTyping } from "../timeline/typing.ts";
import { UnderWay } from "../timeline/under-way.ts";
import { unknownHere } from "../unknown-here.ts";

const log = new Logger("matrix-core/account/messages");

interface MessagesOptions {
  readonly context: SessionContext;
  readonly app: Pick<AppParts, "emoji" | "emojiUsed" | "settings">;
  readonly book: Pick<RoomBook, "entries" | "goOnIn" | "placeOf">;
  readonly gifs: Pick<GifService, "bytes">;
  /** Finds or makes the direct conversation with somebody. */
  readonly openDirectMessage: (userId: string) => Promise<string>;
  /** Invites a group's members to a room, as far as its link does not let them in. */
  readonly letIn: (groupId: string, roomId: string) => Promise<void>;
  /** How the key backup stands for this device. */
  readonly followRecovery: (onStatus: (status: RecoveryStatus) => void) => Follower;
}

/**
 * What an errand keeps so that it can go on after a restart, hence ids and a document rather than
 * a view or a timeline.
 */
interface WordsTo {
  /** A person, or a group whose members can then come to the room that the words are about. */
  readonly to: { readonly userId: string } | { readonly groupId: string; readonly about: string };
  /**
   * Not readied yet: links and emoticons are worked out when the errand runs, by the settings of
   * that moment.
   */
  readonly document: EditorDocument;
  /** Whoever says the same twice says it twice. */
  readonly id: string;
}

/** Reading and writing messages: timelines with their message boxes, threads, pins, typing and read marks. */
export function startMessages(options: MessagesOptions) {
  const { context, app, book, openDirectMessage, letIn } = options;
  const { rooms, events, serverName, homeserver } = context;
  const endRehearsal = rehearseRows(context);
  // One instance goes to the outbox, to the changes and to the timelines, so that they agree on
  // the ids of items; a second one would break that.
  const ids = new ItemIds();
  const source = new EventSource(context);
  const reading = startReading(context);
  const endBringingBack = bringBackUnignored(context, source);
  const outbox = new Outbox(context, ids);
  const library = new MediaLibrary(context);
  const uploadLimit = uploadLimitOf(homeserver);
  const typing = watchTyping(context);
  const underWay = new UnderWay();
  const draftIn = openDrafts(context);

  // Looks the room up anew at each call and throws for one that the session does not know.
  // Operations that begin with it therefore fail before they load or change anything.
  const view = (roomId: string): RoomView => {
    const room = rooms.room(roomId);
    if (!room) throw unknownHere("room");
    return viewRoom(context, room.number, roomId);
  };

  // The order from here on matters: changes need the outbox and the source, acting in a room needs
  // the changes, and ending an own poll goes through `actingIn`.
  const changing = openChanging(context, underWay, ids, outbox, source);
  const actingIn = (room: RoomView): Acting => actingOn(context, room, underWay, changing);
  const ownPolls = keepOwnPolls(context, outbox, (roomId, poll) => actingIn(view(roomId)).endPoll(poll));
  const cancel = cancelling(context, outbox, changing);

  // Ways are added to links first, whatever the settings say. The emoji are loaded only if
  // emoticons are to be converted. Composers get this function too, while `sendToRoom` calls it
  // without `before`.
  const readied = async (document: EditorDocument, before?: EditorDocument): Promise<EditorDocument> => {
    const reachable = withWays(document, rooms, serverName);
    if (!app.settings.isOn("ConvertEmoticons")) return reachable;
    const emoji = await app.emoji();
    const tone = app.settings.read("emojiSkinTone");
    return withEmoticons(reachable, (text) => emoji.ofEmoticon(text, tone), before);
  };

  /** Words on a person's card are typed into a plain field. */
  const typedPlainly = (text: string): EditorDocument => documentOfMarkdown(text, "Elsewhere");

  // Resolves once the message is in the outbox, not once it has arrived. Without a thread in
  // `place` it goes to the room's main timeline.
  const sendToRoom = async (
    roomId: string,
    saying: Saying,
    place: MessagePlace = {},
    transactionId?: string,
  ): Promise<void> => {
    const content = textContent({ ...saying, document: await readied(saying.document) }, place);
    // Where the text yields no content, nothing is queued and the promise still resolves.
    if (content) outbox.add({ roomId, thread: place.thread?.rootId, type: "m.room.message", content, transactionId });
  };

  /** Says something where that takes more than a message: it goes on where the app ends meanwhile. */
  const words = openErrands<WordsTo, string>(context, "words-to", {
    hearsOfWaits: true,
    // For a group, the members are let into the other room before the message about it is queued.
    // The errand's own id becomes the transaction id, so a run repeated after a restart sends
    // under the same id, and the homeserver does not take it for a second message. The room's id
    // is the result, which `sendToPerson` hands on.
    async work({ to, document }, { id }) {
      if ("groupId" in to) await letIn(to.groupId, to.about);
      const roomId = "groupId" in to ? to.groupId : await openDirectMessage(to.userId);
      await sendToRoom(roomId, { document }, {}, id);
      return roomId;
    },
  });
  const sayTo = (to: WordsTo["to"], document: EditorDocument): Promise<string> =>
    words.run({ to, document, id: randomUUID() });

  const timelines = openTimelines({
    context,
    ids,
    source,
    reading,
    outbox,
    library,
    gifs: options.gifs,
    ownPolls,
    underWay,
    actingIn,
    followRecovery: options.followRecovery,
    // The draft is chosen by room and thread root together, so a thread's message box does not
    // share its text with that of the room.
    composerOf: ({ view, threadRootId, timeline, acting }) =>
      new Composer({
        context,
        view,
        threadRootId,
        timeline,
        acting,
        outbox,
        cancel,
        draft: draftIn(view.roomId, threadRootId),
        typingNotice: typingNoticeIn(homeserver, view.roomId),
        completions: completionsOf(context, view, book, app.emoji, () => app.settings.read("emojiSkinTone")),
        uploadLimit,
        readied,
        emojiUsed: app.emojiUsed,
        sendToPerson: (userId, document) => sayTo({ userId }, document),
      }),
  });
  // A room counts as in use while one of its timelines is open or the outbox still holds something
  // for it, even if the reader has left it.
  const endClearing = clearLeftRooms(
    context,
    library,
    (roomId) => timelines.isOpen(roomId) || outbox.of(roomId).length > 0,
  );
  // Bound because it is handed over as a bare function and would otherwise lose its `this`.
  const pins = pinOperations(context, {
    load: source.single.bind(source),
    itemOf: (roomId, eventId) => timelines.itemOf(view(roomId), eventId),
  });

  return {
    operations: {
      ...pins,
      async openTimeline(roomId: string, aroundEventId?: string): Promise<CoreTimeline> {
        book.goOnIn(roomId);
        return timelines.open(view(roomId), undefined, aroundEventId);
      },
      openThread: async (roomId: string, rootEventId: string): Promise<CoreTimeline> =>
        timelines.open(view(roomId), rootEventId),
      // Not async, so an unknown room throws at once instead of rejecting a promise.
      openRoomFiles: (roomId: string): CoreRoomFiles => openRoomFiles(context, source, library, view(roomId)),
      // Each load opens a list of its own and resolves the room again; none is kept between loads.
      followNewFiles: (roomId: string, onNews: (news: FileNews) => void): Follower =>
        followNewFiles(
          context,
          view(roomId),
          () => openRoomFiles(context, source, library, view(roomId)).loadMore(),
          onNews,
        ),
      openThreadList: async (roomId: string): Promise<CoreThreadList> => openThreadList(context, source, view(roomId)),

      async threadRoot(roomId: string, rootEventId: string): Promise<MessageLine> {
        const room = view(roomId);
        const isThere = await source.single(roomId, rootEventId);
        const stored = isThere ? events.byId(rootEventId) : undefined;
        // Events are looked up by id alone, so the room is compared as well: the id of an event
        // from another room ends in NotFound, just like one that could not be loaded.
        if (stored?.room === room.room) return messageLineOf(stored, room, events);
        throw new CoreError({ kind: "NotFound", message: "the thread's first message could not be loaded" });
      },

      async draft({ roomId, threadRootId }: TimelineKey): Promise<string | undefined> {
        const draft = draftIn(roomId, threadRootId);
        const text = await draft.read();
        // Only the main timeline has a partner to look for. In a thread this stays undefined, and
        // the thread's own draft is the answer.
        const partnerId = threadRootId === undefined ? book.entries.get(roomId)?.summary.partnerId : undefined;
        // Written for somebody with whom there was no conversation yet as the app ended.
        const early = partnerId === undefined ? undefined : draftIn(partnerId);
        const words = (await early?.read()) || undefined;
        if (words === undefined) return text || undefined;
        // With "Hi" in the room and "Are you there?" kept under the partner's id, the result is
        // "Hi" and "Are you there?" on two lines; with an empty room draft it is the partner's
        // words alone.
        const both = text === "" ? words : `${text}\n${words}`;
        // The joined text is kept before the early draft is emptied, so the words are always held
        // somewhere. Emptying it stops the next call from joining them again.
        draft.keep(both);
        early?.keep("");
        return both;
      },
      async keepDraft({ roomId, threadRootId }: TimelineKey, markdown: string): Promise<void> {
        draftIn(roomId, threadRootId).keep(markdown);
      },
      followTyping: typing.follow,
      avatar: (url: string, size: number): Promise<Uint8Array> => library.avatar(url, size),
      uploadLimit,
      messageLink: async (roomId: string, eventId: string): Promise<string> =>
        roomLink(rooms, roomId, serverName, eventId),
      followRoomUnread: (roomId: string, onUnread: (unread: RoomUnread) => void): Follower =>
        followUnread(context, source, roomId, onUnread),
      async markRead(roomId: string): Promise<void> {
        await reading.markRead(roomId);
      },
      loadAround: (roomId: string, eventId: string): Promise<void> => timelines.loadAround(view(roomId), eventId),
      sendToPerson: (userId: string, text: string): Promise<string> => sayTo({ userId }, typedPlainly(text)),
      // The errand carries both ids: the link goes to the group, and `about` names the room that
      // its members are let into first.
      async sendRoomLink(groupId: string, roomId: string): Promise<void> {
        await sayTo({ groupId, about: roomId }, typedPlainly(inviteLink(rooms, roomId, serverName).address));
      },

      async replyToAlert(roomId: string, eventId: string, text: string): Promise<void> {
        const stored = events.byId(eventId);
        // Undefined when the event is not stored or belongs to no thread; the reply then goes to
        // the main timeline. For an answer to B in the thread of A, the root is A and the latest
        // is B.
        const rootId = stored && threadRootOf(stored);
        const saying = sayingOf(text, "Elsewhere");
        // A saying with a reason is no text to send, so it is refused before anything is queued or
        // marked read.
        if ("reason" in saying)
          throw new CoreError({ kind: "NotAllowed", message: "commands only work in the message box" });
        await sendToRoom(roomId, saying, {
          answers: eventId,
          alerts: stored?.event.sender,
          thread: rootId === undefined ? undefined : { rootId, latestId: eventId },
        });
        // The reply is on its way whatever becomes of this.
        await reading.markRead(roomId).catch((error: unknown) => {
          log.debug("a room that was answered could not be marked read", { roomId, error });
        });
      },
      markAlertRead: reading.markRead,
    },
    source,
    markRead: reading.markRead,
    allSettled: (atMostMs: number): Promise<void> => outbox.allSettled(atMostMs),
    // The rooms are started before the messages and reach this through a closure, so they must not
    // call it until `startMessages` has returned.
    roomSettled: (...room: Parameters<Outbox["roomSettled"]>): Promise<void> => outbox.roomSettled(...room),
    close(): void {
      // Timelines, with their composers, and own polls work through the outbox, so it closes last.
      endRehearsal();
      endBringingBack();
      endClearing();
      timelines.close();
      ownPolls.close();
      typing.close();
      outbox.close();
    },
  };
}
