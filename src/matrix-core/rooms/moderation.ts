import type {
  MemberAccount,
  ModeratedPerson,
  PersonPermissions,
  PersonRights,
  Role,
  RoomAction,
} from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import type { PermissionRow } from "../../shared/core-port/rooms.ts";
import { personOf } from "../events/face.ts";
import {
  ACTION_RULES,
  actionLevel,
  levelOf,
  MAKER_LEVEL,
  mayWriteState,
  type Powers,
  powersIn,
  ROLE_LEVELS,
  ROLES,
  roleLevelOf,
  withActionLevel,
} from "../events/power-levels.ts";
import { type Content, type MatrixEvent, record, text } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Membership } from "../storage/room-store.ts";
import { changeStateAtOnce, takeOwnState, withoutMeanwhile } from "../sync/own-step.ts";
import { givenName } from "../text/given-name.ts";
import { unknownHere } from "../unknown-here.ts";
import type { Invitations } from "./invitations.ts";
import { knowMembers } from "./inviting.ts";

const POWER_LEVELS = "m.room.power_levels";
const ACTIONS = Object.keys(ACTION_RULES) as readonly RoomAction[];

/** What may be done to members, and which role may do what. */
export function moderationOperations(
  context: SessionContext,
  takeBack: Invitations["takeBack"] = async () => undefined,
) {
  const { homeserver, rooms, userId: ownId } = context;

  const roomOf = (roomId: string): number => {
    const room = rooms.room(roomId);
    if (room?.membership !== "join") throw unknownHere("room");
    return room.number;
  };

  /** People of a membership with what their member event tells of it, the newest first. */
  const peopleWho = async (
    roomId: string,
    membership: Membership,
    tell: (event: MatrixEvent) => Partial<ModeratedPerson>,
  ): Promise<readonly ModeratedPerson[]> => {
    const room = roomOf(roomId);
    // Some of them are worse than none: the others would seem not to be invited, or not to be banned.
    await context.loadMembers(roomId);
    return rooms
      .members(room, membership)
      .filter(({ userId }) => !rooms.isExpectedGone(room, userId))
      .sort((a, b) => b.event.origin_server_ts - a.event.origin_server_ts)
      .map(({ userId, event }) => ({
        person: personOf(room, userId, rooms),
        by: personOf(room, event.sender, rooms),
        ...tell(event),
      }));
  };

  const changeLevels = async (roomId: string, change: (levels: Content) => Content): Promise<void> => {
    const { makers, makersStandAbove } = powersIn(rooms, roomOf(roomId));
    // A room without levels gives its maker all rights; the first levels must keep them.
    const first = makersStandAbove ? {} : { users: { [makers[0] ?? ownId]: ROLE_LEVELS.Admin } };
    await changeStateAtOnce(context, roomId, POWER_LEVELS, (levels) =>
      change(Object.keys(levels).length === 0 ? first : levels),
    );
  };
  const mayWriteLevels = (powers: Powers): boolean => mayWriteState(powers, ownId, POWER_LEVELS);

  const moderate = async (
    request: "kick" | "ban" | "unban",
    membership: Membership,
    roomId: string,
    userId: string,
    reason: string | undefined,
  ): Promise<void> => {
    const room = roomOf(roomId);
    const before = rooms.member(room, userId)?.event.event_id;
    await withoutMeanwhile(context, roomId, userId, async () => {
      await takeBack(roomId, userId);
      await homeserver[request](roomId, userId, reason).catch(async (error: unknown) => {
        // It may be done all the same, and only the answer was lost.
        const now = await homeserver.stateContent(roomId, "m.room.member", userId).catch(() => undefined);
        if (now?.membership !== membership) throw error;
      });
      const now = rooms.member(room, userId);
      // Somebody may be back already, as a sync has told meanwhile. From a ban nobody comes back by themselves.
      const isBack = membership === "leave" && (now?.membership === "join" || now?.membership === "invite");
      if (isBack && before !== undefined && now?.event.event_id !== before) return;
      takeOwnState(context, roomId, "m.room.member", userId, present({ membership, reason }));
    });
  };

  return {
    async personRights(roomId: string, userId: string): Promise<PersonRights> {
      const room = roomOf(roomId);
      const powers = powersIn(rooms, room);
      const membership = rooms.member(room, userId)?.membership;
      const own = levelOf(powers, ownId);
      const may = (action: RoomAction): boolean => own >= actionLevel(powers.levels, action);
      const isBusy = rooms.isExpectedGone(room, userId);
      return {
        canKick: !isBusy && may("KickMembers") && membership !== "leave" && membership !== "ban",
        canBan: !isBusy && may("BanMembers") && membership !== "ban",
        outranks: userId !== ownId && own > levelOf(powers, userId),
        moderates: may("KickMembers") && may("ManageMessages"),
      };
    },
    kick: (roomId: string, userId: string, reason?: string): Promise<void> =>
      moderate("kick", "leave", roomId, userId, reason),
    ban: (roomId: string, userId: string, reason?: string): Promise<void> =>
      moderate("ban", "ban", roomId, userId, reason),
    unban: (roomId: string, userId: string, reason?: string): Promise<void> =>
      moderate("unban", "leave", roomId, userId, reason),
    invitedMembers: (roomId: string): Promise<readonly ModeratedPerson[]> =>
      peopleWho(roomId, "invite", (event) => ({ atMs: event.origin_server_ts })),
    bannedMembers: (roomId: string): Promise<readonly ModeratedPerson[]> =>
      peopleWho(roomId, "ban", (event) => present({ reason: givenName(event.content.reason) })),

    /** Only an invitation tells who invited somebody; the event before the join is asked for. */
    async memberAccount(roomId: string, userId: string): Promise<MemberAccount> {
      const room = roomOf(roomId);
      if (!rooms.member(room, userId)) await knowMembers(context, roomId);
      let event = rooms.member(room, userId)?.event;
      if (event?.content.membership !== "join") return {};
      // A new name or picture is a member event too; the join lies before those.
      for (let step = 0; step < 20; step++) {
        const before = event.unsigned?.prev_content;
        const earlier = text(event.unsigned?.replaces_state);
        if (before?.membership !== "join" || earlier === undefined) break;
        const found = await homeserver.event(roomId, earlier).catch(() => undefined);
        if (!found) return {};
        event = found;
      }
      // Behind so many other names the join was not found.
      if (event.unsigned?.prev_content?.membership === "join") return {};
      const inviter =
        event.unsigned?.prev_content?.membership === "invite" ? text(event.unsigned.prev_sender) : undefined;
      return present({
        joinedAtMs: event.origin_server_ts,
        invitedBy: inviter === undefined ? undefined : personOf(room, inviter, rooms),
      });
    },

    async roomPermissions(roomId: string): Promise<readonly PermissionRow[]> {
      const powers = powersIn(rooms, roomOf(roomId));
      const own = levelOf(powers, ownId);
      return ACTIONS.map((action) => {
        const needed = actionLevel(powers.levels, action);
        // Nobody may touch what stands above them, nor set it there.
        const isOpen = mayWriteLevels(powers) && needed <= own;
        const choices = isOpen ? ROLES.filter((role) => ROLE_LEVELS[role] <= own).map((role) => ({ role })) : [];
        return { action, needed: roleLevelOf(needed), choices };
      });
    },
    async personPermissions(roomId: string, userId: string): Promise<PersonPermissions> {
      const powers = powersIn(rooms, roomOf(roomId));
      const own = levelOf(powers, ownId);
      const level = levelOf(powers, userId);
      const isOpen = mayWriteLevels(powers) && level !== MAKER_LEVEL && (userId === ownId || own > level);
      return {
        role: roleLevelOf(level),
        choices: isOpen
          ? ROLES.toReversed()
              .filter((role) => ROLE_LEVELS[role] <= own)
              .map((role) => ({ role, lowers: ROLE_LEVELS[role] < level }))
          : [],
        allowed: ACTIONS.filter((action) => level >= actionLevel(powers.levels, action)),
      };
    },
    setActionRole: (roomId: string, action: RoomAction, role: Role): Promise<void> =>
      changeLevels(roomId, (levels) => withActionLevel(levels, action, ROLE_LEVELS[role])),
    setPersonRole: (roomId: string, userId: string, role: Role): Promise<void> =>
      changeLevels(roomId, (levels) => ({
        ...levels,
        users: { ...record(levels.users), [userId]: ROLE_LEVELS[role] },
      })),
  };
}
