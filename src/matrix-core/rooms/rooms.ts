/*
 * Wires the room features of one session together and returns them as one object of operations.
 * The room book, the arrivals watcher, the invitations and other shared parts are opened once and
 * handed to each group that needs them, so the groups work on the same state. Parts opened later
 * take earlier ones as arguments, which fixes the order of construction. Several operations first
 * wait for the arrival of the room they are asked about and only then read the book or the room's
 * state.
 */
import { CoreError } from "../../shared/core-error.ts";
import type { ListedRoom } from "../../shared/core-port/listed-room.ts";
import type { SharedRoom } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import type { InviteLink, Rail, Removal, RoomListing, RoomRights, SpaceTree } from "../../shared/core-port/rooms.ts";
import type { RoomListStream } from "../../shared/core-port/streams.ts";
import type { Batch } from "../../shared/list-diff.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import type { AppParts } from "../app/app-operations.ts";
import type { RoomAttention } from "../attention/room-attention.ts";
import { personOf } from "../events/face.ts";
import { powersIn, rightsOf } from "../events/power-levels.ts";
import type { Follower } from "../interface.ts";
import type { SessionContext } from "../session/session-context.ts";
import { givenName } from "../text/given-name.ts";
import { unknownHere } from "../unknown-here.ts";
import { watchArrivals } from "./arrivals.ts";
import { keepChannelsJoined } from "./channel-joins.ts";
import { creatingOperations } from "./creating.ts";
import { directMessageOperations } from "./direct-messages.ts";
import { openDirectRooms } from "./direct-rooms.ts";
import { openInvitations } from "./invitations.ts";
import { invitingOperations } from "./inviting.ts";
import { latestLines } from "./latest-line.ts";
import type { LastWords } from "./leaving.ts";
import { inviteLink, roomLink } from "./links.ts";
import { openMaking } from "./making.ts";
import { membershipOperations } from "./membership.ts";
import { moderationOperations } from "./moderation.ts";
import { openPeopleOfRooms } from "./people-of-rooms.ts";
import { quickSwitcherOperations } from "./quick-switcher.ts";
import { followRail } from "./rail.ts";
import { openRoomBook } from "./room-book.ts";
import { followRoomList } from "./room-lists.ts";
import { roomSettingsOperations } from "./room-settings.ts";
import { sharedRoomIds } from "./shared-rooms.ts";
import { listsOf } from "./space-map.ts";
import { followSpace, openSpaceDirectory } from "./space-tree.ts";
import { isOut } from "./standing.ts";
import { newestOf } from "./upgrades.ts";

const log = new Logger("matrix-core/rooms/rooms");

const REPORT_ACCOUNT = "TALVERO_REPORT_ACCOUNT";
/**
 * Bounds the search for a place after an invitation was accepted, so that slow space requests
 * can't hold up the reader for longer.
 */
const PLACE_LIMIT_MS = 3000;
/** A place may lead its reader to the same room again, after a restart too. */
const TOLD_REMOVALS = "rooms/told-removals";
/**
 * Once the list is full, each new removal pushes out the oldest one, which could then be told
 * again.
 */
const REMOVALS_KEPT = 100;

/** The reader's rooms, conversations, spaces and invitations: their lists and what the lists' rows and menus do. */
export function startRooms(
  context: SessionContext,
  attention: RoomAttention,
  { recentRooms, settings, messagesSettled }: Pick<AppParts, "recentRooms" | "settings"> & LastWords,
) {
  const { rooms, userId, serverName } = context;
  const book = openRoomBook(context, attention);
  const directory = openSpaceDirectory(context, book);
  const arrivals = watchArrivals(context, book);
  const latest = latestLines(context);
  const people = openPeopleOfRooms(context);
  // Invitations, membership and conversations get this same function, so that a room is marked as
  // direct in one way, whichever of them does it.
  const markDirect = openDirectRooms(context);
  const invitations = openInvitations(context, book, markDirect);
  const make = openMaking(context, book, arrivals, invitations);
  // leaveBy is split off so that the spread of membership below doesn't offer it as an operation.
  // It goes to the room settings instead.
  const { leaveBy, ...membership } = membershipOperations(context, book, arrivals, markDirect, { messagesSettled });
  const conversations = directMessageOperations(context, book, arrivals, markDirect, make, invitations, membership);

  /** Of a category that the reader is not in, only the homeserver tells what space it belongs to, and what it lists. */
  const findPlace = async (roomId: string): Promise<void> => {
    // A room that the book doesn't hold gives an empty object, so its number is undefined and the
    // search ends before any request.
    const { number, isInSpace, summary } = book.entries.get(roomId) ?? {};
    // Without a parent event in its state, the room names no space, and loading them all would be
    // wasted. The number is compared with undefined because 0 would be falsy as well.
    if (number === undefined || isInSpace || summary?.isDm || rooms.states(number, "m.space.parent").length === 0)
      return;
    // Spaces are loaded one after another, and the search stops at the first load after which the
    // book can place the room. One that can't be read is logged and passed over, so it doesn't
    // keep the later ones from being tried.
    for (const { spaceId } of book.spaces) {
      await directory
        .load(spaceId)
        .catch((error: unknown) => log.debug("a space could not be read", { spaceId, error }));
      if (book.placeOf(roomId)) return;
    }
  };

  const operations = {
    ...membership,
    // This has to stand after the spread of membership, whose operation of the same name it
    // replaces and calls. If accepting fails, the error reaches the caller and no search is begun.
    // The conversations hold the membership object itself, and so the variant without the search.
    async acceptInvitation(roomId: string): Promise<void> {
      await membership.acceptInvitation(roomId);
      await within(PLACE_LIMIT_MS, findPlace(roomId));
    },
    ...conversations,
    ...invitingOperations(context, book, people, invitations),
    ...moderationOperations(context, invitations.takeBack),
    ...creatingOperations(context, book, arrivals, make),
    ...roomSettingsOperations(context, book, leaveBy),
    ...quickSwitcherOperations(context, book, people, recentRooms),

    followRoomList: (list: RoomListStream, onChanges: (changes: Batch<ListedRoom>) => void): Follower =>
      followRoomList(book, list, onChanges),
    followRail: (onRail: (rail: Rail) => void): Follower => followRail(book, settings, latest, onRail),
    followSpace: (spaceId: string, onTree: (tree: SpaceTree) => void): Follower =>
      followSpace(context, book, directory, spaceId, onTree),
    keepChannelsJoined: (): Follower => keepChannelsJoined(context, book, directory, arrivals),

    /** A room that was joined a moment ago is waited for. Whoever asks opens the room, so a list must hold it. */
    async roomPlace(roomId: string): Promise<RoomListing | undefined> {
      await arrivals.settled(roomId);
      // Both values are taken before revisit, while the entry below is read after it. They show
      // the book as it stood when the room was asked for.
      const { isReplaced, successor } = book.entries.get(roomId) ?? {};
      book.revisit(roomId);
      const entry = book.joined(roomId);
      // Rooms that aren't joined have no listing, and neither have spaces, which spacePlace
      // answers for.
      if (!entry || entry.summary.isSpace) return undefined;
      const isDirect = entry.summary.isDm;
      return present({
        isDirect,
        place: isDirect ? undefined : book.placeOf(roomId),
        goesOnIn: isReplaced ? successor : undefined,
      });
    },

    async spacePlace(spaceId: string): Promise<string | undefined> {
      await arrivals.settled(spaceId);
      if (!book.joined(spaceId)) return undefined;
      // The lists are searched for the id that newestOf gives, not for the one asked about, so an
      // outdated id can still lead to the space that lists its newest successor. If several spaces
      // list it, the first one wins.
      const newest = newestOf(book.entries, spaceId);
      return book.spaces.find((space) => listsOf(space).includes(newest))?.spaceId;
    },

    // Answers once for each removal, since asking also records it as told. The key is the id of
    // the membership event, not of the room: whoever is let in again and removed a second time is
    // told again.
    async removal(roomId: string): Promise<Removal | undefined> {
      const room = rooms.room(roomId);
      const own = room && rooms.member(room.number, userId)?.event;
      // When the reader sent the membership event, they left by themselves, and there is nothing
      // to tell.
      if (!own || !isOut(room.membership) || own.sender === userId) return undefined;
      const told = rooms.kept<readonly string[]>(TOLD_REMOVALS) ?? [];
      if (told.includes(own.event_id)) return undefined;
      // With 100 ids kept, a new one makes 101, and the slice drops the first, which is the
      // oldest.
      rooms.keep(TOLD_REMOVALS, [...told, own.event_id].slice(-REMOVALS_KEPT));
      const { displayName: by } = personOf(room.number, own.sender, rooms);
      return present({ by, roomName: givenName(rooms.state(room.number, "m.room.name")?.content.name) });
    },

    async roomCapabilities(roomId: string): Promise<RoomRights> {
      await arrivals.settled(roomId);
      const room = rooms.room(roomId);
      // The optional chaining lets an unknown room fail here too, with the same error as one that
      // was left.
      if (room?.membership !== "join") throw unknownHere("room");
      return rightsOf(powersIn(rooms, room.number), userId);
    },

    takesReports: async (): Promise<boolean> => Boolean(process.env[REPORT_ACCOUNT]),
    /** Which account takes problem reports is for whoever runs the product to say. */
    async openReportConversation(): Promise<string> {
      // Read at each call and checked again, because nothing makes a caller ask takesReports
      // first.
      const account = process.env[REPORT_ACCOUNT];
      if (!account) throw new CoreError({ kind: "NotFound", message: "no account takes problem reports here" });
      return conversations.openDirectMessage(account);
    },

    roomLink: async (roomId: string): Promise<string> => roomLink(rooms, roomId, serverName),
    inviteLink: async (roomId: string): Promise<InviteLink> => inviteLink(rooms, roomId, serverName),

    async sharedRooms(person: string): Promise<readonly SharedRoom[]> {
      const shared = await sharedRoomIds(context, person);
      /** They open no place of their own, and say nothing more beside their space. */
      const categories = book.spaces.flatMap((space) => (shared.has(space.spaceId) ? space.categories : []));
      // Only categories of spaces that both are in are taken out. The flatMap then drops ids
      // without a joined entry, and replaced rooms go as well, so that a room and its successor
      // don't both appear. The latest activity comes first.
      return [...shared.difference(new Set(categories.map(({ spaceId }) => spaceId)))]
        .flatMap((roomId) => book.joined(roomId) ?? [])
        .filter(({ isReplaced }) => !isReplaced)
        .sort((a, b) => b.lastActivity - a.lastActivity)
        .map(({ summary: { roomId, displayName, isSpace, avatarIndex, initials, avatarUrl } }) =>
          present({ roomId, name: displayName, isSpace, avatarIndex, initials, avatarUrl }),
        );
    },
    // Counts what sharedRooms would list, so the number can't differ from the rows by its filters:
    // one space and two rooms give 2.
    async sharedRoomCount(person: string): Promise<number> {
      return (await operations.sharedRooms(person)).filter(({ isSpace }) => !isSpace).length;
    },
  };

  // The directory, the arrivals and the people stay inside and are reached through the operations
  // alone.
  return { operations, book, latest, letIn: invitations.letIn, close: book.close };
}

/**
 * Derived from the return value, so a new operation is part of the type without being declared
 * twice.
 */
export type Rooms = ReturnType<typeof startRooms>;
