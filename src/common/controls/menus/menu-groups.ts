import type { MenuEntry } from "./menu-entries.ts";

/** Joins groups of entries with a line between each two. An empty group leaves none behind. */
export function withLines(groups: readonly (readonly MenuEntry[])[]): readonly MenuEntry[] {
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, index) => (index === 0 ? group : [{ kind: "Separator", key: `line${index}` }, ...group]));
}
