/** What changed in one area of the app. */
export interface ChangelogItem {
  /** The area; none for a change that belongs to no one area. */
  readonly scope: string | undefined;
  readonly entries: readonly string[];
}

/** The changes of one kind, such as features. */
export interface ChangelogGroup {
  readonly title: string;
  readonly items: readonly ChangelogItem[];
}

export interface ChangelogVersion {
  readonly version: string;
  readonly date: string;
  /** The oldest version: it has a sentence of its own and no changes. */
  readonly first: boolean;
  readonly groups: readonly ChangelogGroup[];
}

export const FIRST_RELEASE_NOTES = "The first release of Talvero for macOS and Linux.";

const HEADING = /^## (\S+) - (\d{4}-\d{2}-\d{2})$/;
const SCOPED_ENTRY = /^- \*\*(.+?):\*\* (.+)$/;
const SCOPE = /^- \*\*(.+?):\*\*$/;

/**
 * The versions of the changelog, in its order. Its title and introduction are left out, and so is a version whose
 * heading is not in the changelog's form.
 */
export function readChangelog(text: string): readonly ChangelogVersion[] {
  const [, ...pieces] = text.split(/\n(?=## )/);
  return pieces.flatMap((piece) => versionOf(piece.trimEnd()) ?? []);
}

function versionOf(text: string): ChangelogVersion | undefined {
  const [heading = "", ...body] = text.split("\n");
  const [, version, date] = HEADING.exec(heading) ?? [];
  if (version === undefined || date === undefined) return undefined;
  const first = body.join("\n").trim() === FIRST_RELEASE_NOTES;
  return { version, date, first, groups: first ? [] : groupsOf(body) };
}

function groupsOf(lines: readonly string[]): readonly ChangelogGroup[] {
  const groups: { title: string; items: { scope: string | undefined; entries: string[] }[] }[] = [];
  /** The entries of the scope to which the indented lines belong. */
  let open: string[] | undefined;
  for (const line of lines) {
    if (line.startsWith("### ")) {
      groups.push({ title: line.slice(4), items: [] });
      open = undefined;
      continue;
    }
    const items = groups.at(-1)?.items;
    if (!items) continue;
    if (line.startsWith("  - ")) {
      open?.push(line.slice(4));
      continue;
    }
    if (!line.startsWith("- ")) continue;
    const [, scope, entry = line.slice(2)] = SCOPED_ENTRY.exec(line) ?? [];
    // An entry may end like a scope does.
    const [, openedScope] = (scope === undefined && SCOPE.exec(line)) || [];
    const entries = openedScope === undefined ? [entry] : [];
    items.push({ scope: openedScope ?? scope, entries });
    open = openedScope === undefined ? undefined : entries;
  }
  return groups;
}
