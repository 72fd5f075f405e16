import type { Content, MatrixEvent } from "../matrix-event.ts";

/** What a redaction leaves of a state event's content, since rooms rest on it. */
const KEPT: ReadonlyMap<string, readonly string[]> = new Map([
  ["m.room.member", ["membership", "join_authorised_via_users_server"]],
  ["m.room.join_rules", ["join_rule", "allow"]],
  ["m.room.history_visibility", ["history_visibility"]],
  [
    "m.room.power_levels",
    ["ban", "events", "events_default", "invite", "kick", "redact", "state_default", "users", "users_default"],
  ],
]);

/** The content that stays of a redacted event. */
export function redactedContent(event: MatrixEvent): Content {
  if (event.state_key === undefined) return {};
  if (event.type === "m.room.create") return event.content;
  const kept = KEPT.get(event.type) ?? [];
  return Object.fromEntries(Object.entries(event.content).filter(([name]) => kept.includes(name)));
}
