import type { LookSettings } from "../../../shared/core-port/settings.ts";

/**
 * A chosen look on top of another than the one it was chosen over: the fields that the reader changed, and the rest as
 * it lies there. A look is written whole, so that an earlier choice that was refused would otherwise come back with it.
 */
export function mergedLook(
  chosen: LookSettings,
  shown: LookSettings | undefined,
  under: LookSettings | undefined,
): LookSettings {
  if (!shown || !under) return chosen;
  const fields = Object.keys(chosen) as (keyof LookSettings)[];
  const kept = fields.filter((field) => chosen[field] === shown[field] && under[field] !== chosen[field]);
  if (kept.length === 0) return chosen;
  return { ...chosen, ...Object.fromEntries(kept.map((field) => [field, under[field]])) };
}
