import type { RoomMode } from "../../shared/core-port/rooms.ts";
import { type Content, text } from "../matrix-event.ts";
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

/** The rooms that have a mode of their own. */
export function roomModes(rules: PushRules): ReadonlyMap<string, RoomMode> {
  const modes = new Map<string, RoomMode>();
  const notifies = ({ actions }: Content): boolean => Array.isArray(actions) && actions.includes("notify");
  const ofRooms = (kind: RuleKind): (readonly [string, Content])[] =>
    rulesOf(rules, kind).flatMap((rule) => {
      const id = text(rule.rule_id);
      return id?.startsWith("!") && rule.enabled !== false ? [[id, rule] as const] : [];
    });
  for (const [id, rule] of ofRooms("room")) modes.set(id, notifies(rule) ? "AllMessages" : "MentionsOnly");
  for (const [id, rule] of ofRooms("override")) if (!notifies(rule)) modes.set(id, "Muted");
  return modes;
}

/** Another mode for a room: with none it follows the default again, and "Unmuted" is the one from before its mute. */
export type NextMode = RoomMode | "Unmuted" | undefined;

export function withMode(rules: PushRules, roomId: string, mode: NextMode): PushRules {
  const rule = mode === "Muted" ? { rule_id: roomId, enabled: true, ...silenceOf(roomId) } : undefined;
  const next = withRule(rules, "override", roomId, rule);
  if (mode === "Muted" || mode === "Unmuted") return next;
  return withRule(next, "room", roomId, mode && { rule_id: roomId, enabled: true, actions: ROOM_ACTIONS[mode] });
}

/** Writes a room's mode; `rules` are those that the homeserver has. */
export async function writeMode(
  homeserver: Homeserver,
  rules: PushRules,
  roomId: string,
  mode: NextMode,
): Promise<void> {
  if (mode === "Muted") {
    await writeRule(homeserver, rules, "override", roomId, silenceOf(roomId));
    return;
  }
  if (mode === undefined) await deleteRule(homeserver, "room", roomId);
  else if (mode !== "Unmuted") await writeRule(homeserver, rules, "room", roomId, { actions: ROOM_ACTIONS[mode] });
  if (ruleOf(rules, "override", roomId)) await deleteRule(homeserver, "override", roomId);
}

const silenceOf = (roomId: string) => ({
  conditions: [{ kind: "event_match", key: "room_id", pattern: roomId }],
  actions: [],
});

function ruleOf(rules: PushRules, kind: RuleKind, id: string): Content | undefined {
  return rulesOf(rules, kind).find((rule) => rule.rule_id === id && rule.enabled !== false);
}

function withRule(rules: PushRules, kind: RuleKind, id: string, rule: Content | undefined): PushRules {
  const others = rulesOf(rules, kind).filter((other) => other.rule_id !== id);
  return { ...rules, global: { ...(rules.global as Content), [kind]: rule ? [rule, ...others] : others } };
}

/** Another client may have switched the rule off, and a homeserver keeps it so. */
async function writeRule(
  homeserver: Homeserver,
  rules: PushRules,
  kind: RuleKind,
  id: string,
  rule: object,
): Promise<void> {
  const isOff = rulesOf(rules, kind).some((known) => known.rule_id === id && known.enabled === false);
  if (isOff) await deleteRule(homeserver, kind, id);
  await homeserver.setPushRule(kind, id, rule);
}

async function deleteRule(homeserver: Homeserver, kind: RuleKind, id: string): Promise<void> {
  await homeserver.deletePushRule(kind, id).catch(whereRefused(["NotFound"], () => undefined));
}
