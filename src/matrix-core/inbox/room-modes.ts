import type { RoomMode } from "../../shared/core-port/rooms.ts";
import type { Content } from "../matrix-event.ts";
import type { Homeserver } from "../session/homeserver.ts";
import { whereRefused } from "../session/homeserver-error.ts";
import { type PushRules, type RuleKind, rulesOf } from "./push-rules.ts";

/*
 * A room's mode is a rule of its own among the push rules, so that every client of the reader knows it: an override that
 * silences everything for "Muted", a room rule for the two others. A mute lies over the room rule, which is in force
 * again when the mute ends.
 */
const ROOM_ACTIONS: Readonly<Record<Exclude<RoomMode, "Muted">, readonly unknown[]>> = {
  AllMessages: ["notify", { set_tweak: "sound", value: "default" }],
  MentionsOnly: [],
};

export function modeOf(rules: PushRules, roomId: string): RoomMode | undefined {
  if (isMuted(rules, roomId)) return "Muted";
  const rule = ruleOf(rules, "room", roomId);
  if (!rule) return undefined;
  return Array.isArray(rule.actions) && rule.actions.includes("notify") ? "AllMessages" : "MentionsOnly";
}

export function isMuted(rules: PushRules, roomId: string): boolean {
  const rule = ruleOf(rules, "override", roomId);
  return rule !== undefined && !(Array.isArray(rule.actions) && rule.actions.includes("notify"));
}

/** The rooms that the rules silence, for telling what a change of the rules changed. */
export function mutedRooms(rules: PushRules): ReadonlySet<string> {
  const rooms = rulesOf(rules, "override").flatMap(({ rule_id: id }) => (typeof id === "string" ? [id] : []));
  return new Set(rooms.filter((id) => id.startsWith("!") && isMuted(rules, id)));
}

/** Writes a room's mode; with none the room follows the default again. Gives the rules as they are then. */
export async function writeMode(
  homeserver: Homeserver,
  rules: PushRules,
  roomId: string,
  mode: RoomMode | undefined,
): Promise<PushRules> {
  if (mode === "Muted") return writeMute(homeserver, rules, roomId, true);
  let next = rules;
  if (mode === undefined) {
    await deleteRule(homeserver, "room", roomId);
    next = withRule(next, "room", roomId, undefined);
  } else {
    const actions = ROOM_ACTIONS[mode];
    await homeserver.setPushRule("room", roomId, { actions });
    next = withRule(next, "room", roomId, { rule_id: roomId, enabled: true, actions });
  }
  return writeMute(homeserver, next, roomId, false);
}

export async function writeMute(
  homeserver: Homeserver,
  rules: PushRules,
  roomId: string,
  muted: boolean,
): Promise<PushRules> {
  if (!muted) {
    if (ruleOf(rules, "override", roomId)) await deleteRule(homeserver, "override", roomId);
    return withRule(rules, "override", roomId, undefined);
  }
  const conditions = [{ kind: "event_match", key: "room_id", pattern: roomId }];
  await homeserver.setPushRule("override", roomId, { conditions, actions: [] });
  return withRule(rules, "override", roomId, { rule_id: roomId, enabled: true, conditions, actions: [] });
}

function ruleOf(rules: PushRules, kind: RuleKind, id: string): Content | undefined {
  return rulesOf(rules, kind).find((rule) => rule.rule_id === id && rule.enabled !== false);
}

function withRule(rules: PushRules, kind: RuleKind, id: string, rule: Content | undefined): PushRules {
  const others = rulesOf(rules, kind).filter((other) => other.rule_id !== id);
  return { ...rules, global: { ...(rules.global as Content), [kind]: rule ? [rule, ...others] : others } };
}

async function deleteRule(homeserver: Homeserver, kind: RuleKind, id: string): Promise<void> {
  await homeserver.deletePushRule(kind, id).catch(whereRefused(["NotFound"], () => undefined));
}
