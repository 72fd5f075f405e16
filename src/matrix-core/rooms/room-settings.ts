import { CoreError, reasonOf } from "../../shared/core-error.ts";
import { present } from "../../shared/core-port/present.ts";
import type { RoomPrivacy, RoomSettings, RoomSettingsChange } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { allEnded } from "../at-once.ts";
import { actionLevel, levelOf, mayWriteState, ownLevels, powersIn, ROLE_LEVELS } from "../events/power-levels.ts";
import { type Content, type MatrixEvent, number, record, text, texts } from "../matrix-event.ts";
import { pictureText, uploadPicture } from "../media/avatar-upload.ts";
import { pause } from "../pause.ts";
import { type Errand, openErrands } from "../session/errands.ts";
import { HomeserverError, whereNotOffered, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeState, writeState } from "../sync/own-step.ts";
import { unknownHere } from "../unknown-here.ts";
import { channelMoving } from "./channel-moves.ts";
import { knowMembers } from "./inviting.ts";
import type { RoomBook } from "./room-book.ts";
import { isJoinedSpace, type RoomEntry } from "./room-entry.ts";
import { isInside, putOut } from "./standing.ts";

const log = new Logger("matrix-core/rooms/room-settings");

const JOIN_RULES = "m.room.join_rules";
const POWER_LEVELS = "m.room.power_levels";
const CHILD = "m.space.child";
const ALIAS = "m.room.canonical_alias";
const PATIENCE_MS = 2000;
const DELETION_LIMIT_MS = 10_000;

interface Piece {
  readonly roomId: string;
  readonly type: string;
  readonly content: Content;
  /** What is to be uploaded first: the content names its address. */
  readonly picture?: string;
}

/** A room's name, topic, picture, privacy and place, and the end of a channel. */
export function roomSettingsOperations(
  context: SessionContext,
  book: RoomBook,
  leaveBy: (errand: Errand, roomId: string) => Promise<void>,
) {
  const { homeserver, rooms, userId: ownId, serverName, closing } = context;

  const entryOf = (roomId: string): RoomEntry => {
    const entry = book.joined(roomId);
    if (!entry) throw unknownHere("room");
    return entry;
  };
  const mayWrite = (room: number, type: string): boolean => mayWriteState(powersIn(rooms, room), ownId, type);
  /**
   * To whose members a room opens when it is private no more: its space's, and all those from before. They stay in the rule of
   * a private room, where they count for nothing.
   */
  const openTo = (roomId: string, rule: Content): readonly unknown[] => {
    const room = entryOf(roomId).number;
    const { room_version: version } = rooms.stateContent(room, "m.room.create");
    // The versions before 8 know only everybody and nobody.
    const spaceId = Number(text(version) ?? 1) < 8 ? undefined : book.placeOf(roomId)?.spaceId;
    const allow = rule.allow ?? rooms.state(room, JOIN_RULES)?.unsigned?.prev_content?.allow;
    const known = Array.isArray(allow) ? allow : [];
    const isKnown = spaceId === undefined || known.some((way) => record(way)?.room_id === spaceId);
    return isKnown ? known : [...known, { type: "m.room_membership", room_id: spaceId }];
  };
  /** The joined spaces and categories that list a room. */
  const listing = (roomId: string): RoomEntry[] =>
    [...book.entries.values()].filter(
      (entry) => isJoinedSpace(entry) && entry.children?.some((child) => child.roomId === roomId),
    );

  /** Whether the homeserver's directory is known to list a room. Nobody waits long for that. */
  const isListed = async (roomId: string): Promise<boolean> => {
    const reading = homeserver.directoryVisibility(roomId).catch((error: unknown) => {
      log.debug("a room's place in the directory could not be read", { roomId, error });
    });
    return (await Promise.race([reading, pause(PATIENCE_MS, closing)])) === "public";
  };

  /** Whether the reader has thought better of a deletion that the app's end broke off: somebody was let in since. */
  const isFilledAgain = async (roomId: string): Promise<boolean> => {
    const room = rooms.ensure(roomId);
    const others = (await homeserver.members(roomId)).filter(({ state_key }) => state_key !== ownId);
    const isOfDeletion = ({ sender, content }: MatrixEvent): boolean =>
      sender === ownId && !isInside(content.membership);
    const rules = [JOIN_RULES, POWER_LEVELS].flatMap((type) => rooms.state(room, type) ?? []);
    const times = [...others, ...rules].filter(isOfDeletion).map((event) => event.origin_server_ts);
    const last = Math.max(...times);
    return others.some(
      ({ content, origin_server_ts: time, unsigned }) =>
        isInside(content.membership) && time > last && unsigned?.prev_content?.membership !== "join",
    );
  };

  /** Lets nobody else in, and has nobody else write or invite. */
  const close = async (roomId: string, errand: Errand): Promise<void> => {
    const room = rooms.ensure(roomId);
    const by = errand.context;
    await writeState(by, roomId, JOIN_RULES, "", { join_rule: "invite" });
    errand.begin();
    if (!mayWrite(room, POWER_LEVELS)) return;
    const own = Math.min(levelOf(powersIn(rooms, room), ownId), ROLE_LEVELS.Admin);
    const least = (level: unknown): number => Math.max(number(level) ?? 0, own);
    await changeState(by, roomId, POWER_LEVELS, "", (levels) => ({
      ...levels,
      events_default: least(levels.events_default),
      invite: least(levels.invite),
      events: Object.fromEntries(
        Object.entries(record(levels.events) ?? {}).map(([type, level]) => [type, least(level)]),
      ),
    }));
  };

  /** Puts out everybody else, also who was on their way into the room as it was closed. */
  const removeOthers = async (roomId: string, errand: Errand): Promise<void> => {
    for (;;) {
      const members = await homeserver.members(roomId);
      const others = members.filter(({ state_key, content }) => state_key !== ownId && isInside(content.membership));
      if (others.length === 0) return;
      for (const { state_key: userId = ownId } of others) await putOut(errand, roomId, userId);
    }
  };

  const removeAddresses = async (roomId: string, { context: by }: Errand): Promise<void> => {
    const told = rooms.contentIn(roomId, ALIAS);
    const { aliases } = await homeserver.localAliases(roomId).catch(
      // The room itself tells those that people see.
      whereNotOffered(() => ({ aliases: ownAliases(told, serverName) })),
    );
    for (const address of texts(aliases)) {
      await by.homeserver.deleteAlias(address).catch(whereRefused(["NotFound", "NotOffered"], () => undefined));
    }
    if (text(told.alias)) await writeState(by, roomId, ALIAS, "", {});
  };

  const deletions = openErrands<{ readonly roomId: string }>(context, "deletions", {
    show: ({ roomId }) => book.showLeft([roomId]),
    async work({ roomId }, errand) {
      if (rooms.room(roomId)?.membership !== "join") return;
      if (errand.cause === "BrokenOff" && errand.isBegun && (await isFilledAgain(roomId))) return;
      // First of all: putting out thousands takes hours, in which they would come back.
      await close(roomId, errand).catch(failedAt("JoinRule"));
      await removeOthers(roomId, errand).catch(failedAt("Members"));
      await removeAddresses(roomId, errand).catch(failedAt("Addresses"));
      // Whoever is in it yet would find it among the rooms outside of any space.
      for (const { summary } of listing(roomId)) {
        await writeState(errand.context, summary.roomId, CHILD, roomId, {}).catch(failedAt("Space"));
      }
      await leaveBy(errand, roomId).catch(failedAt("Leave"));
    },
  });

  /** A piece of a room's state that is written as a whole. */
  const pieces = openErrands<Piece>(context, "room-settings", {
    about: ({ roomId, type }) => `${type} ${roomId}`,
    stands: ({ roomId, type }) => rooms.state(rooms.ensure(roomId), type)?.event_id,
    async work({ roomId, type, content, picture }, errand) {
      const address = picture === undefined ? {} : { url: await uploadPicture(errand, picture) };
      await writeState(errand.context, roomId, type, "", { ...content, ...address });
    },
  });

  /** The homeserver's directory lists a room while that is open to everybody. */
  const listings = openErrands<{ readonly roomId: string; readonly isOpen: boolean }>(context, "listings", {
    about: ({ roomId }) => roomId,
    async work({ roomId, isOpen }, errand) {
      const { join_rule: rule } = rooms.contentIn(roomId, JOIN_RULES);
      // Somebody may have decided otherwise since.
      if (isOpen !== (rule === "public")) return;
      await errand.homeserver.setDirectoryVisibility(roomId, isOpen ? "public" : "private");
    },
  });
  const privacies = openErrands<{ readonly roomId: string; readonly isPrivate: boolean }>(context, "privacy", {
    about: ({ roomId }) => roomId,
    stands: ({ roomId }) => rooms.state(rooms.ensure(roomId), JOIN_RULES)?.event_id,
    // Where the rule says so already, its room may yet have to be listed, or taken off the list.
    isDecision: ({ roomId, isPrivate }) => (rooms.contentIn(roomId, JOIN_RULES).join_rule === "invite") !== isPrivate,
    async work({ roomId, isPrivate }, errand) {
      let isPublic = false;
      await changeState(errand.context, roomId, JOIN_RULES, "", (rule) => {
        if (isPrivate) return { ...rule, join_rule: "invite" };
        const allow = openTo(roomId, rule);
        isPublic = allow.length === 0;
        return isPublic ? { join_rule: "public" } : { ...rule, join_rule: "restricted", allow };
      });
      // The rule is what counts, and it stands. Who may write it need not be allowed to list rooms, nor need there be a list.
      await within(PATIENCE_MS, listings.runInBackground({ roomId, isOpen: isPublic }));
    },
  });

  return {
    async roomSettings(roomId: string): Promise<RoomSettings> {
      const { number, summary } = entryOf(roomId);
      const { displayName, topic, isSpace, avatarIndex, initials } = summary;
      const name = text(rooms.stateContent(number, "m.room.name").name) ?? "";
      // A conversation shows its partner's picture; that is none of the room's own.
      const avatarUrl = text(rooms.stateContent(number, "m.room.avatar").url) || undefined;
      return present({ displayName, name, topic, isSpace, avatarIndex, initials, avatarUrl });
    },

    async updateRoomSettings(roomId: string, { name, topic, picture }: RoomSettingsChange): Promise<void> {
      entryOf(roomId);
      const write = (type: string, content: Content, bytes?: Uint8Array): Promise<void> =>
        pieces.run(present({ roomId, type, content, picture: bytes && pictureText(bytes) }));
      // Whoever hears of a refusal reads which parts stand.
      await allEnded([
        name !== undefined && write("m.room.name", { name }),
        topic !== undefined && write("m.room.topic", { topic }),
        picture.kind !== "Keep" && write("m.room.avatar", {}, picture.kind === "Set" ? picture.bytes : undefined),
      ]);
    },

    moveChannel: channelMoving(context, book),

    async roomPrivacy(roomId: string): Promise<RoomPrivacy | undefined> {
      const { number, summary } = entryOf(roomId);
      const told = rooms.stateContent(number, JOIN_RULES);
      const rule = text(told.join_rule) ?? "invite";
      if (summary.isDm || !["invite", "public", "restricted"].includes(rule)) return undefined;
      const isForMembers = rule === "restricted" || (rule === "invite" && openTo(roomId, told).length > 0);
      return {
        isPrivate: rule === "invite",
        openTo: isForMembers ? "SpaceMembers" : "Anyone",
        isListed: rule === "public" && (await isListed(roomId)),
        canChange: mayWrite(number, JOIN_RULES),
      };
    },
    async setRoomPrivate(roomId: string, isPrivate: boolean): Promise<void> {
      entryOf(roomId);
      await privacies.run({ roomId, isPrivate });
    },

    async mayDeleteChannel(roomId: string): Promise<boolean> {
      const { number, summary } = entryOf(roomId);
      const powers = powersIn(rooms, number);
      const own = levelOf(powers, ownId);
      const mayEnd =
        !summary.isSpace &&
        own >= actionLevel(powers.levels, "KickMembers") &&
        mayWrite(number, JOIN_RULES) &&
        listing(roomId).every((space) => mayWrite(space.number, CHILD));
      if (!mayEnd) return false;
      // Those without a level of their own all have the same. So the members count only where somebody may stand in the way.
      const isBelow = (userId: string): boolean => userId === ownId || levelOf(powers, userId) < own;
      if (["", ...Object.keys(ownLevels(powers))].every(isBelow)) return true;
      await knowMembers(context, roomId);
      return rooms.memberIds(number, "join", "invite").every(isBelow);
    },
    async deleteChannel(roomId: string): Promise<void> {
      entryOf(roomId);
      // Thousands of people take hours, and nobody has to wait for that: it is closed by then.
      await within(DELETION_LIMIT_MS, deletions.run({ roomId }));
    },
  };
}

/** For a `catch`: says at which step a deletion failed. */
const failedAt =
  (step: string) =>
  (error: unknown): never => {
    const message = `DeleteChannelFailed: ${step}: ${reasonOf(error)}`;
    if (!(error instanceof HomeserverError)) throw new CoreError({ kind: "Failed", message });
    const { kind, code, retryAfterMs } = error;
    throw new HomeserverError(present({ kind, message, code, retryAfterMs }));
  };

/** The addresses that a room's own state names, as far as they are the homeserver's to take away. */
function ownAliases({ alias, alt_aliases: others }: Content, serverName: string): readonly string[] {
  return texts([alias, ...texts(others)]).filter((address) => address.endsWith(`:${serverName}`));
}
