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

/** What a mode makes of the room's rules: another one of a kind, or none of it. */
function rulesFor(roomId: string, mode: NextMode): readonly (readonly [RuleKind, Content | undefined])[] {
  if (mode === "Muted") {
    const conditions = [{ kind: "event_match", key: "room_id", pattern: roomId }];
    return [["override", { conditions, actions: [] }]];
  }
  const unmuted = ["override", undefined] as const;
  return mode === "Unmuted" ? [unmuted] : [["room", mode && { actions: ROOM_ACTIONS[mode] }], unmuted];
}

export function withMode(rules: PushRules, roomId: string, mode: NextMode): PushRules {
  const changed = rulesFor(roomId, mode).map(([kind, rule]) => {
    const others = rulesOf(rules, kind).filter((other) => other.rule_id !== roomId);
    return [kind, rule ? [{ rule_id: roomId, enabled: true, ...rule }, ...others] : others] as const;
  });
  return { ...rules, global: { ...(rules.global as Content), ...Object.fromEntries(changed) } };
}

/** Writes a room's mode; `rules` are those that the homeserver has. */
export async function writeMode(
  homeserver: Homeserver,
  rules: PushRules,
  roomId: string,
  mode: NextMode,
): Promise<void> {
  for (const [kind, rule] of rulesFor(roomId, mode)) {
    const known = rulesOf(rules, kind).find((one) => one.rule_id === roomId);
    // Another client may have switched the rule off, and a homeserver keeps it so.
    const isInTheWay = rule ? known?.enabled === false : known !== undefined || kind === "room";
    if (isInTheWay) await homeserver.deletePushRule(kind, roomId).catch(whereRefused(["NotFound"], () => undefined));
    if (rule) await homeserver.setPushRule(kind, roomId, rule);
  }
}
