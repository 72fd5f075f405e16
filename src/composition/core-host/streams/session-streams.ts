/*
 * Maps the name of a session stream to the call that follows it in the Matrix core. A caller
 * checks the name with isSessionStream and then opens it with openSessionStream, which looks up
 * the opening and gives it the session, the sink, the holders and the page's arguments. Many
 * openings hand the sink's item function straight to the core. Timelines, thread lists and
 * verifications go through a holder, which can also end the stream by itself.
 */
import type { CoreSession, Follower } from "../../../matrix-core/interface.ts";
import type { UnreadRoom } from "../../../shared/core-port/rooms.ts";
import type { RoomListStream, STREAMS, StreamArgs, StreamItem, StreamName } from "../../../shared/core-port/streams.ts";
import { listDiffer } from "../../../shared/list-diff.ts";
import type { VerificationHolder } from "../encryption/verification-holder.ts";
import type { ListingHolder } from "../rooms/listing-holder.ts";
import type { TimelineHolder } from "../timeline/timeline-holder.ts";

/** Where one subscription's items go. */
export interface StreamSink<Item = unknown> {
  /**
   * Handed on as a bare function, as in sink.item, so an implementation can't rely on this.
   */
  item(item: Item): void;
  /** Whether the page no longer waits for the stream, which may still open. */
  isClosed(): boolean;
  /** Ends the subscription without a failure. */
  end(): void;
}

/**
 * Needed by the streams whose open object is more than a plain follower, because something besides
 * the page's cancel can end them.
 */
export interface StreamHolders {
  readonly timelines: TimelineHolder;
  readonly listings: ListingHolder;
  readonly verifications: VerificationHolder;
}

/** The streams that live within a session. */
type SessionStreamName = {
  /**
   * A name whose entry in STREAMS isn't "session" becomes never and drops out of the union.
   * OPENINGS is typed by this, so a session stream without an opening doesn't compile.
   */
  [Name in StreamName]: (typeof STREAMS)[Name] extends "session" ? Name : never;
}[StreamName];

/**
 * The stream's own arguments come last, so an opening that takes none can leave them out.
 */
type Opening<Name extends StreamName> = (
  session: CoreSession,
  sink: StreamSink<StreamItem<Name>>,
  holders: StreamHolders,
  ...args: StreamArgs<Name>
) => Follower | Promise<Follower>;

/**
 * One opening serves the five room lists. It is typed with the items of roomsByName, so the other
 * lists need items of a matching type.
 */
const roomList =
  (list: RoomListStream) =>
  (session: CoreSession, sink: StreamSink<StreamItem<"roomsByName">>): Follower =>
    session.followRoomList(list, sink.item);

/** How each stream is followed in the Matrix core. */
const OPENINGS: { readonly [Name in SessionStreamName]: Opening<Name> } = {
  roomsByName: roomList("roomsByName"),
  directMessages: roomList("directMessages"),
  conversations: roomList("conversations"),
  roomsByActivity: roomList("roomsByActivity"),
  invitations: roomList("invitations"),
  rail: (session, sink) => session.followRail(sink.item),
  // The underscore holds the place of the holders, which come before the page's arguments.
  spaceTree: (session, sink, _, spaceId) => session.followSpace(spaceId, sink.item),
  ownProfile: (session, sink) => session.followOwnProfile(sink.item),
  ownStatus: (session, sink) => session.followOwnStatus(sink.item),
  statusRefusals: (session, sink) => session.followStatusRefusals(sink.item),
  presence: (session, sink) => session.followPresence(sink.item),
  // sink.end lets the holder end this stream when another timeline takes its place.
  timeline: (session, sink, { timelines }, key, aroundEventId) =>
    timelines.follow(session, key, aroundEventId, { rows: sink.item, end: sink.end }),
  typing: (session, sink, _, roomId) => session.followTyping(roomId, sink.item),
  roomUnread: (session, sink, _, roomId) => session.followRoomUnread(roomId, sink.item),
  inboxUnread: (session, sink) => {
    // The core hands over whole lists here, and changesTo turns them into the changes that the
    // page gets. The differ is made outside the callback, so it lasts from one list to the next,
    // and anew for each subscription.
    const changesTo = listDiffer<UnreadRoom>();
    return session.followInboxUnread((rooms) => sink.item(changesTo(rooms)));
  },
  unreadTotal: (session, sink) => session.followUnreadTotal(sink.item),
  members: (session, sink, _, roomId) => session.followMembers(roomId, sink.item),
  ignored: (session, sink) => session.followIgnored(sink.item),
  friends: (session, sink) => session.followFriends(sink.item),
  roomPins: (session, sink, _, roomId) => session.followPins(roomId, sink.item),
  pinned: (session, sink, _, roomId) => session.followPinned(roomId, sink.item),
  newFiles: (session, sink, _, roomId) => session.followNewFiles(roomId, sink.item),
  deletions: (session, sink) => session.followDeletions(sink.item),
  // As with the timeline, the holder gets a way to end the stream as well as to send its threads.
  threadList: (session, sink, { listings }, roomId) =>
    listings.followThreads(session, roomId, { threads: sink.item, end: sink.end }),
  encryptionNotice: (session, sink) => session.followNotice(sink.item),
  recoveryStatus: (session, sink) => session.followRecovery(sink.item),
  recoveryStep: (session, sink) => session.followRecoveryStep(sink.item),
  incomingRequests: (session, sink) => session.followIncoming(sink.item),
  // This one also gets isClosed, so the holder can find out that the page has gone while the
  // verification still opens.
  verification: (session, sink, { verifications }, start) =>
    verifications.follow(session, start, { stage: sink.item, end: sink.end, isClosed: sink.isClosed }),
};

export function isSessionStream(stream: string): stream is SessionStreamName {
  // Looks at own keys only, so a name such as "toString", which objects inherit, isn't taken for a
  // stream.
  return Object.hasOwn(OPENINGS, stream);
}

/** Opens the stream with the page's arguments; closing the follower ends what follows it. */
export async function openSessionStream(
  session: CoreSession,
  stream: SessionStreamName,
  args: readonly unknown[],
  sink: StreamSink,
  holders: StreamHolders,
): Promise<Follower> {
  // The type of an opening depends on its stream, which isn't known here, so the cast widens it.
  // From here on the arguments are passed in the page's order without a check of their types.
  const open = OPENINGS[stream] as (...all: readonly unknown[]) => Follower | Promise<Follower>;
  // As the function is async, an opening that throws at once also becomes a rejection, which the
  // caller handles like a failed promise.
  return open(session, sink, holders, ...args);
}
