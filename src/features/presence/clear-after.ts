import { type MenuEntry, menuItem } from "../../common/controls/menus/menu-entries.ts";
import { comingDayOf, dateText, gutterTime } from "../../common/controls/time-texts.ts";
import type { OwnStatus } from "../../shared/core-port/people.ts";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const NEVER_WORDS = "Don't clear";

const CLEAR_AFTER_ENTRIES = ["Hours24", "Hours4", "Hour1", "Minutes30", "Never"] as const;
type ClearAfterEntry = (typeof CLEAR_AFTER_ENTRIES)[number];

interface Span {
  readonly ms: number;
  readonly words: string;
}

const SPANS: Readonly<Record<ClearAfterEntry, Span | undefined>> = {
  Hours24: { ms: 24 * HOUR_MS, words: "24 hours" },
  Hours4: { ms: 4 * HOUR_MS, words: "4 hours" },
  Hour1: { ms: HOUR_MS, words: "1 hour" },
  Minutes30: { ms: 30 * MINUTE_MS, words: "30 minutes" },
  Never: undefined,
};

/** When a custom status clears by itself: after a span, or when the one in force was to. */
export type ClearAfter =
  { readonly kind: "Entry"; readonly entry: ClearAfterEntry } | { readonly kind: "Kept"; readonly atMs: number };

const FIRST_ENTRY: ClearAfterEntry = "Hours24";

/** The choice with which the reader starts. A status in force keeps its end until they choose another. */
export function startingClearAfter(status: Pick<OwnStatus, "customStatus" | "clearsAtMs"> | undefined): ClearAfter {
  if (!status?.customStatus) return { kind: "Entry", entry: FIRST_ENTRY };
  const { clearsAtMs } = status;
  return clearsAtMs === undefined ? { kind: "Entry", entry: "Never" } : { kind: "Kept", atMs: clearsAtMs };
}

/** The end of a status that is set now, in milliseconds; none for one that stays. */
export function clearAtOf(choice: ClearAfter, now: number): number | undefined {
  if (choice.kind === "Kept" && choice.atMs > now) return choice.atMs;
  // An end that has passed while the reader wrote would take their new words along at once.
  const span = SPANS[choice.kind === "Entry" ? choice.entry : FIRST_ENTRY];
  return span && now + span.ms;
}

function endWords(end: number, now: number): string {
  const time = gutterTime(end);
  switch (comingDayOf(end, now)) {
    case "Today":
      return time;
    case "Tomorrow":
      return `tomorrow at ${time}`;
    case "Later":
      return `on ${dateText(end)} at ${time}`;
  }
}

function clearAfterEntryWords(entry: ClearAfterEntry, now: number): string {
  const span = SPANS[entry];
  return span ? `${span.words} (${endWords(now + span.ms, now)})` : NEVER_WORDS;
}

/** What the button says that shows the choice. */
export function clearAfterButtonWords(choice: ClearAfter, now: number): string {
  const end = clearAtOf(choice, now);
  if (end === undefined) return NEVER_WORDS;
  return `Clear ${comingDayOf(end, now) === "Today" ? "today at " : ""}${endWords(end, now)}`;
}

/** The menu of that button. An end that is kept ticks none of its entries. */
export function menuEntries(
  choice: ClearAfter,
  now: number,
  onChoose: (choice: ClearAfter) => void,
): readonly MenuEntry[] {
  return [
    { kind: "Heading", key: "heading", label: "Clear after" },
    ...CLEAR_AFTER_ENTRIES.map((entry) =>
      menuItem(entry, clearAfterEntryWords(entry, now), () => onChoose({ kind: "Entry", entry }), {
        checked: choice.kind === "Entry" && choice.entry === entry,
      }),
    ),
  ];
}
