/**
 * One made-up account for tests and pictures: Mara's, with spaces, rooms, conversations and messages. `livelyAccount`
 * plays it through a scripted core; a test changes what matters to it afterwards.
 */
import { PERMISSION_ORDER } from "../common/controls/person-menus/permission-words.ts";
import type { MessageItem } from "../shared/core-port/messages.ts";
import type { MemberGroups, RoomAction } from "../shared/core-port/people.ts";
import type { Place, Rail, RoomRights, RoomSummary, SpaceTree } from "../shared/core-port/rooms.ts";
import { defaultLookSettings, lookMarks } from "../shared/look/look-settings.ts";
import { lookSheet } from "../shared/look/look-sheet.ts";
import { newSettings } from "./new-settings.ts";
import { conversation, member, message, person, reaction, room, row, space } from "./records.ts";
import { ScriptedCore } from "./scripted-core.ts";

/**
 * The account's reader. The id is given here because `ownProfile`, the signed-in account,
 * `personCard` and `personRights` must all speak of the same user; they read it from this record
 * and do not spell it again.
 */
const mara = person("Mara Lind", { userId: "@mara:talvero.test" });
const jonas = person("Jonas Weber");
const priya = person("Priya Nair");
/**
 * The only admin among the gardeners. `personRights` compares against this id, so Mara does not
 * outrank him.
 */
const tomasz = person("Tomasz Zieliński", { userId: "@tomasz:talvero.test" });
const lea = person("Léa Fontaine", { userId: "@lea:talvero.test" });
const kofi = person("Kofi Mensah");
const yuki = person("Yuki Tanaka");
/**
 * `personCard` looks people up here by id. Somebody left out, such as Rolf Adler among the banned,
 * gets a card that has the bare user id for a name.
 */
export const people = { mara, jonas, priya, tomasz, lea, kofi, yuki };

/**
 * The marks are set by hand and not counted from the rooms: the garden's 2 mentions are those of
 * `seedlings`, so change both together. `spaceTree` recognises the garden by object identity, so
 * the rail has to hold these very objects and no copies.
 */
export const spaces = {
  garden: space("Rooftop Garden", { hasUnread: true, unreadMentions: 2 }),
  radio: space("Night Radio", { hasUnread: true }),
  books: space("Slow Readers"),
};

/**
 * Spread first wherever it is used, so that a room's own values win over it. `committee` goes
 * without it and sets only its member count.
 */
const inSpace = { isPrivate: false, memberCount: 42 };
/**
 * The first five stand in the garden's tree; `choir` and `lostAndFound` belong to no space and
 * make up the lists of loose rooms. The unread counts feed no sum: `unreadTotal` is a fixed 12
 * further down and stays so if a count changes here.
 */
export const rooms = {
  welcome: room("welcome", { ...inSpace, topic: "Start here: who we are and how to join in." }),
  seedlings: room("seedlings", {
    ...inSpace,
    topic: "What grows, what doesn't, and what ate it. Photos are welcome at any hour.",
    isUnread: true,
    unreadMessages: 7,
    unreadMentions: 2,
  }),
  watering: room("watering-plan", { ...inSpace, isMuted: true, isUnread: true, unreadMessages: 31 }),
  harvest: room("harvest-party", { ...inSpace, isUnread: true, unreadMessages: 3 }),
  committee: room("committee", { memberCount: 5 }),
  choir: room("Town choir", { memberCount: 23, isUnread: true, unreadMessages: 4 }),
  lostAndFound: room("Lost and found", { memberCount: 160, isPrivate: false }),
};

/**
 * The hike is built with `room` because it has several partners. Its `memberCount` of 4 is the
 * three in `faces` plus Mara, who is listed in neither array; `faces` and `groupMemberIds` name
 * the same people in the same order.
 */
export const conversations = {
  jonas: conversation(jonas, { isUnread: true, unreadMessages: 2 }),
  priya: conversation(priya),
  hike: room("Weekend hike", {
    isDm: true,
    isGroupDm: true,
    memberCount: 4,
    faces: [jonas, lea, kofi],
    groupMemberIds: [jonas.userId, lea.userId, kofi.userId],
  }),
  lea: conversation(lea),
  kofi: conversation(kofi, { isMuted: true }),
};

/**
 * `welcome` stands above the categories, the other four rooms inside them. `answerRooms` reads
 * this tree to tell which rooms have the garden as their place, and it takes `rooms` only:
 * `compost`, which can merely be joined, gets no place.
 */
export const gardenTree: SpaceTree = {
  space: spaces.garden,
  rooms: [rooms.welcome],
  joinable: [],
  categories: [
    {
      spaceId: "!growing:talvero.test",
      displayName: "Growing",
      rooms: [rooms.seedlings, rooms.watering],
      joinable: [{ roomId: "!compost:talvero.test", displayName: "compost", via: ["talvero.test"] }],
    },
    {
      spaceId: "!together:talvero.test",
      displayName: "Together",
      rooms: [rooms.harvest, rooms.committee],
      joinable: [],
    },
  ],
  editable: [rooms.welcome.roomId, rooms.committee.roomId],
};

/**
 * A plain tree for the spaces that have none of their own. The initials set one space's first room
 * apart from another's: initials "NR" would give "nr-general". These rooms are built anew on each
 * call and are not in `rooms`, so lookups by id there do not find them.
 */
const treeOf = (summary: SpaceTree["space"]): SpaceTree => ({
  space: summary,
  rooms: [room(`${summary.initials.toLowerCase()}-general`, inSpace), room("off-topic", inSpace)],
  joinable: [],
  categories: [],
  editable: [],
});

/**
 * Kept in step with the records by hand. Jonas is here as the one conversation with unread
 * messages; `roomCount` 2 stands for `choir` and `lostAndFound`, and `hasUnread` is true because
 * of the choir's 4 messages.
 */
export const rail: Rail = {
  spaces: [spaces.garden, spaces.radio, spaces.books],
  directMessages: [{ room: conversations.jonas }],
  rooms: { roomCount: 2, hasUnread: true, unreadMentions: 0 },
};

/**
 * The order matters beyond how it looks: the thread's timeline picks rows by index, 1 for the date
 * divider and 8 for Tomasz's message with replies. A row put in before either one moves the thread
 * to the wrong rows. Months count from 0 in `Date.UTC`, so this is 5 January.
 */
const seedlingMessages: readonly MessageItem[] = [
  row("TimelineStart"),
  row("DateDivider", { timestampMs: Date.UTC(2026, 0, 5) }),
  message(priya, "Morning! The tomatoes on the south wall have their first real leaves."),
  message(priya, "The peppers are sulking, as every year.", { continuesGroup: true }),
  message(jonas, "Can somebody turn the heating mat down? The thermometer said 31 °C when I left.", {
    reactions: [reaction("👍", [mara, priya], true), reaction("🌶️", [lea])],
  }),
  message(mara, "Done. It is at 24 now.", { isOwn: true, canEdit: true, canDelete: true, readBy: [priya, jonas] }),
  row("System", {
    senderId: lea.userId,
    senderName: lea.displayName,
    senderAvatarIndex: lea.avatarIndex,
    system: { kind: "Joined", member: "Léa Fontaine" },
  }),
  message(
    lea,
    "Hello everybody! I moved in on the third floor and I have far too many courgette seeds. Is there a bed left, or is it a waiting list? I can also build things: shelves, frames, a bench if somebody has wood.",
  ),
  message(tomasz, "There is always a bed for courgettes. The difficulty comes in August.", {
    thread: { replyCount: 5, hasUnread: true },
  }),
  row("ReadMarker"),
  message(kofi, "Mara, did you order the new watering cans?", { isHighlighted: true }),
];

/**
 * Runs over two days, 4 and 5 January, so that a second date divider falls between messages.
 */
const jonasMessages: readonly MessageItem[] = [
  row("TimelineStart"),
  row("DateDivider", { timestampMs: Date.UTC(2026, 0, 4) }),
  message(jonas, "Are you coming to the allotment meeting on Thursday?"),
  message(mara, "Yes, but I have to leave at eight.", { isOwn: true, canEdit: true, canDelete: true }),
  message(jonas, "Then I'll ask for the water question to come first. 🚰"),
  row("DateDivider", { timestampMs: Date.UTC(2026, 0, 5) }),
  message(jonas, "It worked: it is the first point on the list."),
  message(jonas, "And could you bring the key to the shed?", { continuesGroup: true }),
];

/**
 * Given as `roomCapabilities` whichever room is asked about. A test that needs a reader with fewer
 * rights can spread this and switch some off.
 */
export const everyRight: RoomRights = {
  canRename: true,
  canChangeTopic: true,
  canChangePicture: true,
  canInvite: true,
  canKick: true,
  canUnban: true,
  canPin: true,
  canAddChildren: true,
  mayEditSettings: true,
  moderates: true,
};

/**
 * One list serves every room. The roles fit `personRights`: Mara moderates, so she outranks the
 * four plain members but not Tomasz. Yuki is absent because she is only invited. Ids are passed
 * along so that a member and the person's card are found under the same id.
 */
const gardeners: MemberGroups = {
  isDirect: false,
  groups: [
    { role: "Admin", members: [member("Tomasz Zieliński", { userId: tomasz.userId, isCrowned: true })] },
    { role: "Moderator", members: [member("Mara Lind", { userId: mara.userId, isReader: true })] },
    {
      role: "Member",
      members: [jonas, kofi, lea, priya].map(({ displayName, userId }) => member(displayName, { userId })),
    },
  ],
};

/**
 * Wraps a whole list as a single change that replaces what was there. An empty list still gives
 * one change, with no values, which differs from giving no change at all. `as const` keeps the
 * kind a literal type.
 */
const reset = <Row>(values: readonly Row[]) => [{ kind: "Reset" as const, values }];

/**
 * With neither option the garden is shown with `seedlings` open. The default room depends only on
 * the kind of place: any space gets `seedlings`, so name a room along with another space. Home and
 * the loose rooms open nothing unless a room is given.
 */
interface LivelyAccountOptions {
  /** Where the reader was last. */
  readonly shown?: Place;
  /** The room last open there. */
  readonly room?: RoomSummary;
}

/** A scripted core that plays Mara's account: signed in, recovery passed, everything there. */
export function livelyAccount({
  shown = { kind: "Space", spaceId: spaces.garden.spaceId },
  room: open = shown.kind === "Space" ? rooms.seedlings : undefined,
}: LivelyAccountOptions = {}): ScriptedCore {
  const core = new ScriptedCore();
  // Undefined when no room is open, and then no remembered room is written below. By default
  // `spaceRooms` maps the garden's id to that of `seedlings`; with Home and Jonas's conversation
  // it is empty and `homeRoomId` is set instead.
  const roomId = open?.roomId;
  answerSettings(core);
  answerRooms(core);
  answerPeople(core);
  answerAdministration(core);
  return core
    .answers("rememberedPlaces", {
      shown,
      spaceRooms: shown.kind === "Space" && roomId ? { [shown.spaceId]: roomId } : {},
      ...(shown.kind === "Home" && roomId ? { homeRoomId: roomId } : {}),
      ...(shown.kind === "Rooms" && roomId ? { roomsRoomId: roomId } : {}),
    })
    .starts("account", { kind: "SignedIn", userId: mara.userId, sync: "Running" })
    .starts("recoveryStep", { kind: "Passed" })
    .starts("recoveryStatus", "Enabled")
    .starts("encryptionNotice", {})
    .starts("ownProfile", mara)
    .starts("ownStatus", {
      supported: true,
      choice: "Online",
      effective: "Online",
      panelDot: "Online",
      panelLine: { kind: "Status", status: "Online" },
      canSetCustomStatus: true,
    })
    .starts("rail", rail)
    .starts("spaceTree", (spaceId) => {
      const found = rail.spaces.find((one) => one.spaceId === spaceId);
      // The garden has its tree written out, Night Radio and Slow Readers get a generated one, and
      // an id that is not in the rail gives undefined.
      return found === spaces.garden ? gardenTree : found && treeOf(found);
    })
    .starts("directMessages", reset(Object.values(conversations)))
    .starts("conversations", reset([...Object.values(conversations), rooms.choir, rooms.lostAndFound]))
    .starts("roomsByName", reset([rooms.lostAndFound, rooms.choir]))
    .starts("roomsByActivity", reset([rooms.choir, rooms.lostAndFound]))
    .starts("invitations", reset([]))
    .starts(
      "friends",
      [jonas, priya, lea, kofi].map((friend) => ({
        person: friend,
        roomId: conversation(friend).roomId,
      })),
    )
    .starts("ignored", [])
    .starts("unreadTotal", 12)
    .starts("inboxUnread", reset([{ room: rooms.seedlings }]))
    .starts("members", gardeners)
    .starts("typing", [])
    .starts("timeline", ({ roomId: followed, threadRootId }) => {
      // Every thread reads the same, whatever its root or room: the date divider and Tomasz's
      // message.
      if (threadRootId !== undefined) return reset([...seedlingMessages.slice(1, 2), ...seedlingMessages.slice(8, 9)]);
      // Only Jonas's conversation has words of its own; any other room shows the talk of the
      // seedlings.
      return reset(followed === conversations.jonas.roomId ? jonasMessages : seedlingMessages);
    });
}

function answerSettings(core: ScriptedCore): void {
  // Made for each account, so that accounts of different tests do not share one settings object.
  const settings = newSettings();
  // Only these flags are off. Every other name answers true, also one that is new or misspelt.
  const off = new Set(["SwitchIndicators", "SyncContrast", "UnderlineLinks", "ReducedMotion"]);
  core
    .answers("setting", (name) => settings.read(name))
    .keeps("searchScope", "Place")
    .answers("setSetting", undefined)
    .answers("takesReports", true)
    .answers("defaultLookSettings", defaultLookSettings())
    .answers("lookMarks", lookMarks())
    .answers("lookSheet", (request) => lookSheet(request))
    .answers("settingFlag", (flag) => !off.has(flag))
    .answers("quickReactions", ["👍", "❤️", "😂"]);
}

function answerRooms(core: ScriptedCore): void {
  // The tree itself is taken as one more part beside its categories, since it too has `rooms`;
  // without it `welcome` would have no place. The ids are gathered once, when the account is made.
  const ofGarden = new Set(
    [gardenTree, ...gardenTree.categories].flatMap((part) => part.rooms.map((one) => one.roomId)),
  );
  const direct = new Set(Object.values(conversations).map((one) => one.roomId));
  // For `seedlings` this gives `isDirect` false and the garden as place, for Jonas's conversation
  // `isDirect` true, for the choir false. Without a place the key is left out and not set to
  // undefined.
  core
    .answers("roomPlace", (roomId) => ({
      isDirect: direct.has(roomId),
      ...(ofGarden.has(roomId)
        ? { place: { spaceId: spaces.garden.spaceId, spaceName: spaces.garden.displayName } }
        : {}),
    }))
    .answers("spacePlace", (spaceId) => spaceId)
    .answers("removal", undefined)
    .answers("rememberPlace", undefined)
    .answers("rememberRoom", undefined)
    .answers("forgetHomeRoom", undefined)
    .answers("roomCapabilities", everyRight)
    .answers("roomMode", undefined)
    .answers("landingChannel", rooms.welcome.roomId)
    .starts("roomUnread", {})
    .answers("markRead", undefined)
    .answers("loadAround", undefined)
    .answers("watchPresence", undefined)
    .answers("setPresencePaused", undefined)
    .answers("paginateBackwards", true)
    .answers("paginateForwards", true)
    .answers("newestSeen", undefined)
    .answers("draft", undefined)
    .answers("keepDraft", undefined)
    .answers("setTyping", undefined)
    .answers("uploadLimit", undefined)
    .answers("lastEditable", undefined)
    .answers("completions", []);
}

function answerAdministration(core: ScriptedCore): void {
  const everyRole = [{ role: "Admin" }, { role: "Moderator" }, { role: "Member" }] as const;
  // What needs a moderator; the rest of `PERMISSION_ORDER` is open to members.
  const moderators: readonly RoomAction[] = ["ManageChannel", "KickMembers", "BanMembers", "ManageMessages"];
  const known = [...Object.values(rooms), ...Object.values(conversations)];
  core
    .answers("roomSettings", (roomId) => {
      // A space's settings are asked for by its id in place of a room's, so spaces are searched
      // first, and a hit also sets `isSpace`.
      const space = Object.values(spaces).find((one) => one.spaceId === roomId);
      // An id found nowhere, such as that of a generated room, borrows the choir's name and
      // picture, so there is always something to show. The topic is looked up separately and stays
      // empty for it, as it does for a space.
      const { displayName, avatarIndex, initials } = space ?? known.find((one) => one.roomId === roomId) ?? rooms.choir;
      const topic = known.find((one) => one.roomId === roomId)?.topic ?? "";
      return { displayName, name: displayName, topic, isSpace: space !== undefined, avatarIndex, initials };
    })
    .answers("mayDeleteChannel", true)
    .answers(
      "roomPermissions",
      PERMISSION_ORDER.map((action) => ({
        action,
        needed: { role: moderators.includes(action) ? "Moderator" : "Member" },
        choices: everyRole,
      })),
    )
    .answers("roomPrivacy", { isPrivate: false, openTo: "SpaceMembers", isListed: false, canChange: true })
    .answers("invitedMembers", [{ person: yuki, by: tomasz, atMs: Date.UTC(2026, 0, 4, 12) }])
    .answers("bannedMembers", [{ person: person("Rolf Adler"), by: tomasz, reason: "Sold our tomatoes" }])
    .answers("memberAccount", { joinedAtMs: Date.UTC(2025, 2, 5, 12), invitedBy: tomasz });
}

function answerPeople(core: ScriptedCore): void {
  const { garden, books } = spaces;
  // A space is listed in the shape of a room, with its `spaceId` as `roomId`.
  const shared = [garden, books].map(({ spaceId, displayName, avatarIndex, initials }) => ({
    ...{ roomId: spaceId, name: displayName, avatarIndex, initials, isSpace: true },
  }));
  // Kept apart from the spaces because `sharedRoomCount` counts these alone: 3, while
  // `sharedRooms` lists 5 entries.
  const channels = [rooms.seedlings, rooms.harvest, rooms.choir].map(
    ({ roomId, displayName, avatarIndex, initials }) => ({
      ...{ roomId, name: displayName, avatarIndex, initials, isSpace: false },
    }),
  );
  // In `personCard` the fields after the spread win over the person's own. `personRights` ignores
  // the room, so Mara outranks the same people everywhere: all but herself and Tomasz.
  core
    .answers("personCard", (userId) => ({
      ...(Object.values(people).find((one) => one.userId === userId) ?? person(userId, { userId })),
      verification: "NotVerified",
      isReader: userId === mara.userId,
    }))
    .answers("personRights", (_, userId) => ({
      ...{ canKick: true, canBan: true, moderates: true },
      outranks: userId !== mara.userId && userId !== tomasz.userId,
    }))
    .answers("personPermissions", { role: { role: "Member" }, choices: [], allowed: [] })
    .answers("sharedRooms", [...shared, ...channels])
    .answers("spacesToInviteTo", [spaces.books.spaceId, spaces.radio.spaceId])
    .answers("sharedRoomCount", channels.length)
    .answers("knownPeople", [])
    .answers("customStatusLimits", { textBytes: 256, emojiBytes: 64 })
    .answers("readerName", { name: mara.displayName, differsFromGlobal: false })
    .answers("profileRights", { canChangeName: true, canChangeAvatar: true, canSetCustomStatus: true })
    .answers("spaceProfile", {
      ...{ name: mara.displayName, nameDiffersFromGlobal: false, avatarDiffersFromGlobal: false },
    });
}

/** The homeserver answers Mara again after it did not. */
export function reconnect(core: ScriptedCore): void {
  // The account starts as "Running", so "Offline" has to come first for the second step to be a
  // change. The user stays signed in throughout.
  for (const sync of ["Offline", "Running"] as const)
    core.feeds("account", { kind: "SignedIn", userId: mara.userId, sync });
}
