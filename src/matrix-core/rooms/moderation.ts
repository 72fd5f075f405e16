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
  rightsOf,
  roleLevelOf,
  withActionLevel,
} from "../events/power-levels.ts";
import { viewRoom } from "../events/room-view.ts";
import { type Content, type MatrixEvent, record, text } from "../matrix-event.ts";
import { openErrands } from "../session/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Membership } from "../storage/room-store.ts";
import { changeState, learnMember, showMember, showState } from "../sync/own-step.ts";
import { givenName } from "../text/given-name.ts";
import { unknownHere } from "../unknown-here.ts";
import type { Invitations } from "./invitations.ts";
import { knowMembers } from "./inviting.ts";
import { isLeadOnItsWay } from "./making.ts";
import { MEMBERSHIP_AFTER, putOut, type Verdict } from "./standing.ts";

interface Judgement {
  readonly roomId: string;
  readonly userId: string;
  readonly reason?: string;
  readonly verdict: Verdict;
}
/** A role for a person, or the one that an action takes. */
type Grant = { readonly roomId: string; readonly role: Role } & (
  | { readonly userId: string }
  | { readonly action: RoomAction }
);

const POWER_LEVELS = "m.room.power_levels";
/** So many events tell at most how somebody came to a room: new names are among them. */
const MOST_STEPS = 20;
const ACTIONS = Object.keys(ACTION_RULES) as readonly RoomAction[];

/** What may be done to members, and which role may do what. */
export function moderationOperations(context: SessionContext, takeBack: Invitations["takeBack"]) {
  const { homeserver, rooms, events, userId: ownId } = context;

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
    const view = viewRoom(context, room, roomId);
    return rooms
      .shownMembers(room, membership)
      .sort((a, b) => b.event.origin_server_ts - a.event.origin_server_ts)
      .map(({ userId, event }) => ({
        person: personOf(room, userId, rooms),
        by: view.face(event.sender),
        ...tell(event),
      }));
  };

  const changing = ({ roomId, role, ...of }: Grant): ((before: Content) => Content) => {
    const { makers, makersStandAbove } = powersIn(rooms, rooms.ensure(roomId));
    // A room without levels gives its maker all rights; the first levels must keep them.
    const first = makersStandAbove ? {} : { users: { [makers[0] ?? ownId]: ROLE_LEVELS.Admin } };
    return (before) => {
      const levels = Object.keys(before).length === 0 ? first : before;
      if ("action" in of) return withActionLevel(levels, of.action, ROLE_LEVELS[role]);
      return { ...levels, users: { ...record(levels.users), [of.userId]: ROLE_LEVELS[role] } };
    };
  };
  const grants = openErrands<Grant>(context, "roles", {
    about: ({ roomId, role: _, ...of }) => `${"action" in of ? of.action : of.userId} ${roomId}`,
    stands({ roomId, role: _, ...of }) {
      const levels = rooms.state(rooms.ensure(roomId), POWER_LEVELS)?.content ?? {};
      if ("action" in of) return actionLevel(levels, of.action);
      return record(levels.users)?.[of.userId] ?? levels.users_default;
    },
    isChanging: ({ roomId }) => isLeadOnItsWay(context, roomId),
    partOf: (grant) => ({ roomId: grant.roomId, type: POWER_LEVELS, isState: true, change: changing(grant) }),
    show: (grant) => showState(context, grant.roomId, POWER_LEVELS, changing(grant)),
    work: (grant, errand) => changeState(errand.context, grant.roomId, POWER_LEVELS, "", changing(grant)),
  });
  /** The roles that the reader may give, the highest first. Nobody may set what stands above them. */
  const rolesToGive = (powers: Powers): readonly Role[] =>
    mayWriteState(powers, ownId, POWER_LEVELS)
      ? ROLES.filter((role) => ROLE_LEVELS[role] <= levelOf(powers, ownId))
      : [];

  /** Such as lie in a gap of the sync, and were asked for. */
  const learnt = new Map<string, MatrixEvent>();
  /** The member event whose place another one took, as far as it is known. */
  const eventBefore = ({ unsigned = {}, ...event }: MatrixEvent): MatrixEvent | undefined => {
    const { replaces_state: event_id = "", prev_content: content, prev_sender } = unsigned;
    const sender = text(prev_sender);
    const known = events.byId(event_id)?.event ?? learnt.get(event_id);
    return known ?? (content && sender ? { ...event, event_id, sender, content } : undefined);
  };
  /**
   * How others have last decided whether somebody is in a room, since an earlier event. Whoever takes another name, or comes
   * and goes by themselves, decides nothing about that.
   */
  const lastVerdict = ({ roomId, userId }: Judgement, earlier: unknown): MatrixEvent | undefined => {
    let event = rooms.memberIn(roomId, userId)?.event;
    for (let step = 0; event && event.event_id !== earlier && step < MOST_STEPS; step++) {
      if (event.sender !== userId) return event;
      event = eventBefore(event);
    }
    return undefined;
  };
  const verdicts = openErrands<Judgement>(context, "verdicts", {
    about: ({ roomId, userId }) => `${userId} ${roomId}`,
    async learn(judgement, isBehind) {
      await learnMember(context)(judgement, isBehind);
      const last = lastVerdict(judgement, undefined);
      // Only what it took the place of tells a kick from the end of a ban.
      if (last?.content.membership !== "leave" || last.unsigned) return;
      learnt.set(last.event_id, await homeserver.event(judgement.roomId, last.event_id));
    },
    stands: ({ roomId, userId }) => rooms.memberIn(roomId, userId)?.event.event_id || undefined,
    isDecision(judgement, stood) {
      const last = lastVerdict(judgement, stood);
      if (!last || judgement.verdict !== "ban") return last !== undefined;
      // Whom others have only kicked comes straight back, and so does a raider whom a friend invites.
      const isKick = last.content.membership === "leave" && last.unsigned?.prev_content?.membership !== "ban";
      return !isKick && rightsOf(powersIn(rooms, rooms.ensure(judgement.roomId)), last.sender).canUnban;
    },
    show: ({ roomId, userId, reason, verdict }) =>
      showMember(context, roomId, userId, present({ membership: MEMBERSHIP_AFTER[verdict], reason })),
    // Whoever it befalls goes on in the room until then.
    isUrgent: true,
    async work({ roomId, userId, reason, verdict }, errand) {
      await takeBack(roomId, userId);
      await putOut(errand, roomId, userId, reason, verdict);
    },
  });
  const judge =
    (verdict: Verdict) =>
    async (roomId: string, userId: string, reason?: string): Promise<void> => {
      roomOf(roomId);
      await verdicts.run(present({ roomId, userId, reason, verdict }));
    };

  return {
    async personRights(roomId: string, userId: string): Promise<PersonRights> {
      const room = roomOf(roomId);
      const powers = powersIn(rooms, room);
      const membership = rooms.shownMember(room, userId)?.membership;
      const own = levelOf(powers, ownId);
      const may = (action: RoomAction): boolean => own >= actionLevel(powers.levels, action);
      return {
        canKick: may("KickMembers") && membership !== "leave" && membership !== "ban",
        canBan: may("BanMembers") && membership !== "ban",
        outranks: userId !== ownId && own > levelOf(powers, userId),
        moderates: may("KickMembers") && may("ManageMessages"),
      };
    },
    kick: judge("kick"),
    ban: judge("ban"),
    unban: judge("unban"),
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
      for (let step = 0; step < MOST_STEPS; step++) {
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
      const joinedAtMs = event.origin_server_ts;
      if (inviter === undefined) return { joinedAtMs };
      // They may go by the name of a moderator who has said nothing yet.
      await knowMembers(context, roomId);
      return { joinedAtMs, invitedBy: viewRoom(context, room, roomId).face(inviter) };
    },

    async roomPermissions(roomId: string): Promise<readonly PermissionRow[]> {
      const powers = powersIn(rooms, roomOf(roomId));
      const own = levelOf(powers, ownId);
      return ACTIONS.map((action) => {
        const needed = actionLevel(powers.levels, action);
        // Nor may anybody touch what stands there.
        const choices = needed <= own ? rolesToGive(powers).map((role) => ({ role })) : [];
        return { action, needed: roleLevelOf(needed), choices };
      });
    },
    async personPermissions(roomId: string, userId: string): Promise<PersonPermissions> {
      const powers = powersIn(rooms, roomOf(roomId));
      const own = levelOf(powers, ownId);
      const level = levelOf(powers, userId);
      const isOpen = level !== MAKER_LEVEL && (userId === ownId || own > level);
      const roles = isOpen ? rolesToGive(powers).toReversed() : [];
      return {
        role: roleLevelOf(level),
        choices: roles.map((role) => ({ role, lowers: ROLE_LEVELS[role] < level })),
        allowed: ACTIONS.filter((action) => level >= actionLevel(powers.levels, action)),
      };
    },
    async setActionRole(roomId: string, action: RoomAction, role: Role): Promise<void> {
      roomOf(roomId);
      await grants.run({ roomId, action, role });
    },
    async setPersonRole(roomId: string, userId: string, role: Role): Promise<void> {
      roomOf(roomId);
      await grants.run({ roomId, userId, role });
    },
  };
}
