import type { Role, RoleLevel, RoomAction } from "../../shared/core-port/people.ts";
import type { RoomRights } from "../../shared/core-port/rooms.ts";
import { type Content, type MatrixEvent, number, record, text, texts } from "../matrix-event.ts";
import type { RoomStore } from "../storage/room-store.ts";
import { POLL_START } from "./event-kinds.ts";

/** The levels of the three roles. A level between two of them is a custom one. */
export const ROLE_LEVELS: Readonly<Record<Role, number>> = { Admin: 100, Moderator: 50, Member: 0 };
/** The highest first. */
export const ROLES = Object.keys(ROLE_LEVELS) as readonly Role[];

/** Makers of rooms of version 12 and later stand above every level. */
export const MAKER_LEVEL = Number.POSITIVE_INFINITY;

/** Where an action's level stands in the power levels' content, and what it is when it isn't written there. */
type Rule =
  | { readonly field: string; readonly initial: number }
  | { readonly events: readonly string[]; readonly initial: "state_default" | "events_default" }
  | { readonly notification: string };

export const ACTION_RULES: Readonly<Record<RoomAction, Rule>> = {
  ManageChannel: { events: ["m.room.name", "m.room.topic", "m.room.avatar"], initial: "state_default" },
  ManagePermissions: { events: ["m.room.power_levels"], initial: "state_default" },
  CreateInvite: { field: "invite", initial: 0 },
  KickMembers: { field: "kick", initial: 50 },
  BanMembers: { field: "ban", initial: 50 },
  // In an encrypted room the homeserver sees only that something encrypted was written.
  SendMessages: { events: ["m.room.message", "m.room.encrypted"], initial: "events_default" },
  AddReactions: { events: ["m.reaction"], initial: "events_default" },
  MentionRoom: { notification: "room" },
  ManageMessages: { field: "redact", initial: 50 },
  PinMessages: { events: ["m.room.pinned_events"], initial: "state_default" },
  CreatePolls: { events: POLL_START, initial: "events_default" },
};

/** A level as a room has it. In rooms of the older versions it may be a text. */
function levelIn(value: unknown): number | undefined {
  return number(typeof value === "string" && /^\s*[+-]?\d+\s*$/.test(value) ? Number(value) : value);
}

/** A room's power levels with what else decides who stands where. */
export interface Powers {
  readonly levels: Content;
  /** Whoever made the room; from version 12 on nobody stands above them. */
  readonly makers: readonly string[];
  readonly makersStandAbove: boolean;
}

export function powersOf(levels: Content, create: Pick<MatrixEvent, "sender" | "content"> | undefined): Powers {
  const { room_version: version, additional_creators: others } = create?.content ?? {};
  const makersStandAbove = Number(text(version) ?? 1) >= 12;
  return {
    levels,
    makersStandAbove,
    makers: create ? [create.sender, ...(makersStandAbove ? texts(others) : [])] : [],
  };
}

/** The powers of a room as the store has them. */
export function powersIn(rooms: Pick<RoomStore, "state" | "stateContent">, room: number): Powers {
  return powersOf(rooms.stateContent(room, "m.room.power_levels"), rooms.state(room, "m.room.create"));
}

export function levelOf({ levels, makers, makersStandAbove }: Powers, userId: string): number {
  if (makers.includes(userId) && (makersStandAbove || isWithoutLevels(levels))) {
    return makersStandAbove ? MAKER_LEVEL : ROLE_LEVELS.Admin;
  }
  return levelIn(record(levels.users)?.[userId]) ?? levelIn(levels.users_default) ?? 0;
}

/** The levels of those who have one of their own. Makers who stand above the others are admins elsewhere. */
export function ownLevels({ levels, makers, makersStandAbove }: Powers): Content {
  const above = makersStandAbove || isWithoutLevels(levels) ? makers : [];
  return { ...record(levels.users), ...Object.fromEntries(above.map((maker) => [maker, ROLE_LEVELS.Admin])) };
}

const isWithoutLevels = (levels: Content): boolean => Object.keys(levels).length === 0;

export function eventLevel(levels: Content, type: string, isState: boolean): number {
  const own = levelIn(record(levels.events)?.[type]);
  if (own !== undefined) return own;
  // A room without power levels lets everybody write everything.
  if (isWithoutLevels(levels)) return 0;
  return isState ? (levelIn(levels.state_default) ?? 50) : (levelIn(levels.events_default) ?? 0);
}

/** Whether somebody may write a room's state of a type. */
export const mayWriteState = (powers: Powers, userId: string, type: string): boolean =>
  levelOf(powers, userId) >= eventLevel(powers.levels, type, true);

/** The level that alerts everybody of a kind: "room" stands for all who are there. */
export const notificationLevel = (levels: Content, kind: string): number =>
  levelIn(record(levels.notifications)?.[kind]) ?? 50;

/** The level that an action needs; of several kinds of events the highest. */
export function actionLevel(levels: Content, action: RoomAction): number {
  const rule = ACTION_RULES[action];
  if ("events" in rule) {
    return Math.max(...rule.events.map((type) => eventLevel(levels, type, rule.initial === "state_default")));
  }
  if ("notification" in rule) return notificationLevel(levels, rule.notification);
  return levelIn(levels[rule.field]) ?? rule.initial;
}

/** The content with another level for an action. */
export function withActionLevel(levels: Content, action: RoomAction, level: number): Content {
  const rule = ACTION_RULES[action];
  if ("field" in rule) return { ...levels, [rule.field]: level };
  if ("notification" in rule) {
    return { ...levels, notifications: { ...record(levels.notifications), [rule.notification]: level } };
  }
  return {
    ...levels,
    events: { ...record(levels.events), ...Object.fromEntries(rule.events.map((type) => [type, level])) },
  };
}

/** The role that a member of a level has for the lists: the highest that they reach. */
export function roleOf(level: number): Role {
  return ROLES.find((role) => level >= ROLE_LEVELS[role]) ?? "Member";
}

/** The role that a level is; a level between the roles keeps its number. */
export function roleLevelOf(level: number): RoleLevel {
  if (level === MAKER_LEVEL) return { role: "Admin" };
  const role = ROLES.find((one) => ROLE_LEVELS[one] === level);
  return role ? { role } : { level };
}

/** What the reader may do in a room, as far as the room's levels say. */
export function rightsOf(powers: Powers, userId: string): RoomRights {
  const level = levelOf(powers, userId);
  const may = (action: RoomAction): boolean => level >= actionLevel(powers.levels, action);
  const mayState = (type: string): boolean => level >= eventLevel(powers.levels, type, true);
  const rights = {
    canRename: mayState("m.room.name"),
    canChangeTopic: mayState("m.room.topic"),
    canChangePicture: mayState("m.room.avatar"),
    canInvite: may("CreateInvite"),
    canKick: may("KickMembers"),
    canUnban: may("BanMembers") && may("KickMembers"),
    canPin: may("PinMessages"),
    canAddChildren: mayState("m.space.child"),
    moderates: may("KickMembers") && may("ManageMessages"),
  };
  const { canRename, canChangeTopic, canChangePicture, canUnban } = rights;
  return {
    ...rights,
    mayEditSettings: canRename || canChangeTopic || canChangePicture || canUnban || may("ManagePermissions"),
  };
}
