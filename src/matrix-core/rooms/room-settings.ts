import { CoreError, reasonOf } from "../../shared/core-error.ts";
import { present } from "../../shared/core-port/present.ts";
import type { RoomPrivacy, RoomSettings, RoomSettingsChange } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { actionLevel, levelOf, mayWriteState, ownLevels, powersIn } from "../events/power-levels.ts";
import { type Content, type MatrixEvent, record, text, texts } from "../matrix-event.ts";
import { uploadAvatar } from "../media/avatar-upload.ts";
import { HomeserverError, whereNotOffered, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeState, writeState } from "../sync/own-step.ts";
import { unknownHere } from "../unknown-here.ts";
import { channelMoving } from "./channel-moves.ts";
import { type Errand, openErrands } from "./errands.ts";
import { isInside } from "./invitations.ts";
import { knowMembers } from "./inviting.ts";
import type { membershipOperations } from "./membership.ts";
import type { RoomBook } from "./room-book.ts";
import { isJoinedSpace, type RoomEntry } from "./room-entry.ts";

const log = new Logger("matrix-core/rooms/room-settings");

const JOIN_RULES = "m.room.join_rules";
const CHILD = "m.space.child";
const PATIENCE_MS = 2000;

/** A room's name, topic, picture, privacy and place, and the end of a channel. */
export function roomSettingsOperations(
  context: SessionContext,
  book: RoomBook,
  { leaveRoom }: Pick<ReturnType<typeof membershipOperations>, "leaveRoom">,
) {
  const { homeserver, rooms, userId: ownId, serverName } = context;

  const entryOf = (roomId: string): RoomEntry => {
    const entry = book.entries.get(roomId);
    if (entry?.membership !== "join") throw unknownHere("room");
    return entry;
  };
  const mayWrite = (room: number, type: string): boolean => mayWriteState(powersIn(rooms, room), ownId, type);
  /** The space to whose members a room can be opened. The versions before 8 know only everybody and nobody. */
  const spaceToOpenTo = (roomId: string): string | undefined => {
    const { room_version: version } = rooms.state(entryOf(roomId).number, "m.room.create")?.content ?? {};
    return Number(text(version) ?? 1) < 8 ? undefined : book.placeOf(roomId)?.spaceId;
  };
  /**
   * To whose members a room opens when it is private no more: its space's, and all those from before. They stay in the rule of
   * a private room, where they count for nothing.
   */
  const openTo = (roomId: string, rule: Content): readonly unknown[] => {
    const spaceId = spaceToOpenTo(roomId);
    const before = rooms.state(entryOf(roomId).number, JOIN_RULES)?.unsigned?.prev_content;
    const allow = rule.allow ?? before?.allow;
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
    let visibility: string | undefined;
    const reading = homeserver.directoryVisibility(roomId).then(
      (told) => {
        visibility = told;
      },
      (error: unknown) => log.debug("a room's place in the directory could not be read", { roomId, error }),
    );
    await within(PATIENCE_MS, reading);
    return visibility === "public";
  };

  /** Whether anybody else has come to a room, or was invited, since the reader put the others out of it. */
  const isFilledAgain = async (roomId: string): Promise<boolean> => {
    const others = (await homeserver.members(roomId)).filter(({ state_key }) => state_key !== ownId);
    const isPutOut = ({ sender, content }: MatrixEvent): boolean => sender === ownId && !isInside(content.membership);
    const last = Math.max(...others.filter(isPutOut).map((event) => event.origin_server_ts));
    return others.some(
      ({ content, origin_server_ts: time, unsigned }) =>
        isInside(content.membership) && time > last && unsigned?.prev_content?.membership !== "join",
    );
  };

  /** Puts out everybody else whom the homeserver has in the room now. */
  const removeOthers = async (roomId: string, errand: Errand): Promise<void> => {
    const members = (await homeserver.members(roomId)).filter(({ content }) => isInside(content.membership));
    for (const { state_key: userId = ownId } of members) {
      if (userId === ownId) continue;
      await homeserver.kick(roomId, userId).catch(async (error: unknown) => {
        // Whoever has left meanwhile can't be put out, and needn't be.
        const { membership } = await homeserver.stateContent(roomId, "m.room.member", userId);
        if (isInside(membership)) throw error;
      });
      errand.begin();
    }
  };

  /** What ends a channel once nobody else is in it, in the order in which a failure leaves the least behind. */
  const deletionSteps = (roomId: string, errand: Errand): readonly DeletionStep[] => {
    const number = rooms.ensure(roomId);
    const alias = "m.room.canonical_alias";
    return [
      [
        "Space",
        async () => {
          for (const space of listing(roomId)) {
            await writeState(context, space.summary.roomId, CHILD, roomId, {});
          }
        },
      ],
      [
        "Addresses",
        async () => {
          const told = rooms.stateContent(number, alias);
          const { aliases } = await homeserver.localAliases(roomId).catch(
            // The room itself tells those that people see.
            whereNotOffered(() => ({ aliases: ownAliases(told, serverName) })),
          );
          for (const address of texts(aliases)) {
            const gone = whereRefused(["NotFound", "NotOffered"], () => undefined);
            await homeserver.deleteAlias(address).catch(gone);
          }
          if (text(told.alias)) await writeState(context, roomId, alias, "", {});
        },
      ],
      ["JoinRule", () => writeState(context, roomId, JOIN_RULES, "", { join_rule: "invite" })],
      // Some may have come back before the channel was closed.
      ["Members", () => removeOthers(roomId, errand)],
      ["Leave", () => leaveRoom(roomId)],
    ];
  };
  const deletions = openErrands<{ readonly roomId: string }, void>(context, "deletions", async ({ roomId }, errand) => {
    if (errand.isLeft || rooms.room(roomId)?.membership !== "join") return;
    // Whoever lets people in again after the app's end broke it off has thought better of it.
    if (errand.isBrokenOff && errand.isBegun && (await isFilledAgain(roomId))) return;
    await runStep(["Members", () => removeOthers(roomId, errand)]);
    // It leaves its space first, and is to stand nowhere else until all is done, also while a step waits for its next try.
    book.whileLeaving([roomId], () => deletions.run({ roomId })).catch(() => undefined);
    for (const step of deletionSteps(roomId, errand)) {
      await runStep(step);
      errand.begin();
    }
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
      const url = picture.kind === "Set" ? await uploadAvatar(homeserver, picture.bytes) : undefined;
      if (name !== undefined) await writeState(context, roomId, "m.room.name", "", { name });
      if (topic !== undefined) await writeState(context, roomId, "m.room.topic", "", { topic });
      if (picture.kind !== "Keep")
        await writeState(context, roomId, "m.room.avatar", "", url === undefined ? {} : { url });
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
      let isPublic = false;
      await changeState(context, roomId, JOIN_RULES, "", (rule) => {
        if (isPrivate) return { ...rule, join_rule: "invite" };
        const allow = openTo(roomId, rule);
        isPublic = allow.length === 0;
        return isPublic ? { join_rule: "public" } : { ...rule, join_rule: "restricted", allow };
      });
      const visibility = isPublic ? "public" : "private";
      // The rule is what counts, and it stands. Who may write it need not be allowed to list rooms, nor need there be a list.
      await homeserver.setDirectoryVisibility(roomId, visibility).catch((error: unknown) => {
        log.warn("a room's place in the directory could not be changed", { roomId, visibility, error });
      });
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
      await deletions.run({ roomId });
    },
  };
}

type DeletionStep = readonly [string, () => Promise<void>];

async function runStep([step, run]: DeletionStep): Promise<void> {
  try {
    await run();
  } catch (error) {
    const message = `DeleteChannelFailed: ${step}: ${reasonOf(error)}`;
    if (!(error instanceof HomeserverError)) throw new CoreError({ kind: "Failed", message });
    const { kind, code, retryAfterMs } = error;
    throw new HomeserverError(present({ kind, message, code, retryAfterMs }));
  }
}

/** The addresses that a room's own state names, as far as they are the homeserver's to take away. */
function ownAliases({ alias, alt_aliases: others }: Content, serverName: string): readonly string[] {
  return texts([alias, ...texts(others)]).filter((address) => address.endsWith(`:${serverName}`));
}
