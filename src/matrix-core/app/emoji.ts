import type { Emoji as EmojiData } from "emojibase";
import {
  type EmojiCategory,
  type EmojiEntry,
  type EmojiSection,
  SKIN_TONES,
  type SkinTone,
} from "../../shared/core-port/emoji.ts";
import { Logger } from "../../shared/log.ts";
import type { AppDatabase, EmojiUse } from "./app-database.ts";

const log = new Logger("matrix-core/app/emoji");

/** The newest emoji version that the systems we run on can draw. Newer ones would show as empty boxes. */
const NEWEST_VERSION = 15.1;

/** The sections in the picker's order, with the data's groups that each one holds. */
const SECTIONS: readonly (readonly [EmojiCategory, readonly number[]])[] = [
  ["People", [0, 1]],
  ["Nature", [3]],
  ["Food", [4]],
  ["Activities", [6]],
  ["Travel", [5]],
  ["Objects", [7]],
  ["Symbols", [8]],
  ["Flags", [9]],
];

/** What stands in the quick bar and among the frequent ones before the reader has used any. */
const FIRST_FAVOURITES = ["👍", "❤️", "😂", "🎉", "😮", "😢", "🙏", "🔥", "👀", "✅", "🚀", "💯"];
const FREQUENT_COUNT = 27;
/** After this time a use counts half. */
const HALF_LIFE_MS = 30 * 24 * 3_600_000;

interface Entry {
  readonly category: EmojiCategory;
  /** The emoji in each skin tone; one text alone where there are no tones. */
  readonly tones: readonly string[];
  readonly name: string;
  readonly shortcodes: readonly string[];
  /** What the search compares, lower case, the short codes and the name first. */
  readonly words: readonly string[];
}

export interface EmojiBook {
  sections(tone: SkinTone): EmojiSection[];
  /** The emoji that match every word, the closest first. */
  search(text: string, tone: SkinTone): EmojiEntry[];
  /** The emoji used most of late, filled up with common ones. */
  favourites(count: number, tone: SkinTone): string[];
  /** Counts a use, in whatever skin tone; a text that is no emoji is not counted. */
  used(emoji: string): void;
  /** The emoji that an emoticon such as ":)", or a short code between colons, stands for. */
  ofEmoticon(text: string, tone: SkinTone): string | undefined;
}

/** Loads the emoji data. It takes some 20 ms, so the core does it when it is first asked for emoji. */
export async function openEmojiBook(database: AppDatabase): Promise<EmojiBook> {
  const [data, joypixels, emojibase] = await Promise.all([
    import("emojibase-data/en/data.json", { with: { type: "json" } }),
    import("emojibase-data/en/shortcodes/joypixels.json", { with: { type: "json" } }),
    import("emojibase-data/en/shortcodes/emojibase.json", { with: { type: "json" } }),
  ]);
  const codes = [joypixels.default, emojibase.default] as Readonly<Record<string, string | string[]>>[];
  const { entries, emoticons } = entriesOf(data.default as EmojiData[], codes);
  const byEmoji = new Map(entries.flatMap((entry) => entry.tones.map((emoji) => [plain(emoji), entry] as const)));
  const uses = new Map<Entry, EmojiUse>();
  for (const row of database.emojiUse) {
    const entry = byEmoji.get(plain(row.emoji));
    if (entry) uses.set(entry, row);
  }

  const weight = ({ score, time }: EmojiUse): number => score * 2 ** ((time - Date.now()) / HALF_LIFE_MS);
  const favourites = (count: number): Entry[] => {
    const used = [...uses].sort(([, a], [, b]) => weight(b) - weight(a)).map(([entry]) => entry);
    const common = FIRST_FAVOURITES.flatMap((emoji) => byEmoji.get(plain(emoji)) ?? []);
    return [...new Set([...used, ...common])].slice(0, Math.max(0, count));
  };

  return {
    sections: (tone) => [
      { category: "FrequentlyUsed", emoji: favourites(FREQUENT_COUNT).map((entry) => shown(entry, tone)) },
      ...SECTIONS.map(([category]) => ({
        category,
        emoji: entries.filter((entry) => entry.category === category).map((entry) => shown(entry, tone)),
      })),
    ],
    search: (text, tone) => found(entries, text).map((entry) => shown(entry, tone)),
    favourites: (count, tone) => favourites(count).map((entry) => inTone(entry, tone)),
    used(emoji) {
      const entry = byEmoji.get(plain(emoji));
      if (!entry) return;
      const before = uses.get(entry);
      const row = { emoji: entry.tones[0] ?? emoji, score: (before ? weight(before) : 0) + 1, time: Date.now() };
      uses.set(entry, row);
      try {
        database.keepEmojiUse(row);
      } catch (error) {
        log.debug("the use of an emoji could not be kept", { error });
      }
    },
    ofEmoticon(text, tone) {
      const entry = emoticons.get(text);
      return entry && inTone(entry, tone);
    },
  };
}

/** The same emoji is written with and without the mark that asks for its coloured form. */
const plain = (emoji: string): string => emoji.replaceAll("\uFE0F", "");
const list = <Value>(value: Value | Value[] | undefined): Value[] =>
  value === undefined ? [] : Array.isArray(value) ? value : [value];

function entriesOf(data: readonly EmojiData[], codes: readonly Readonly<Record<string, string | string[]>>[]) {
  const entries: Entry[] = [];
  const emoticons = new Map<string, Entry>();
  const category = new Map<number, EmojiCategory>(
    SECTIONS.flatMap(([name, groups]) => groups.map((group) => [group, name])),
  );
  for (const one of [...data].sort((a, b) => (a.order ?? 0) - (b.order ?? 0))) {
    const section = one.group === undefined ? undefined : category.get(one.group);
    if (section === undefined || one.version > NEWEST_VERSION) continue;
    // Emoji of two people have a skin for every pair of tones; the picker offers those of one tone.
    const skins = SKIN_TONES.slice(1).flatMap((_, index) => one.skins?.find((skin) => skin.tone === index + 1) ?? []);
    const shortcodes = [...new Set(codes.flatMap((set) => list(set[one.hexcode])))];
    const name = one.label;
    const entry: Entry = {
      category: section,
      tones: skins.length === SKIN_TONES.length - 1 ? [one.emoji, ...skins.map((skin) => skin.emoji)] : [one.emoji],
      name,
      shortcodes,
      words: [...shortcodes, name.toLowerCase(), ...(one.tags ?? [])],
    };
    entries.push(entry);
    for (const typed of [...list(one.emoticon), ...shortcodes.map((code) => `:${code}:`)]) emoticons.set(typed, entry);
  }
  return { entries, emoticons };
}

const inTone = ({ tones }: Entry, tone: SkinTone): string => tones[SKIN_TONES.indexOf(tone)] ?? tones[0] ?? "";
const shown = (entry: Entry, tone: SkinTone): EmojiEntry => ({
  emoji: inTone(entry, tone),
  name: entry.name,
  ...(entry.shortcodes[0] === undefined ? {} : { shortcode: entry.shortcodes[0] }),
});

function found(entries: readonly Entry[], text: string): Entry[] {
  const typed = text.trim().toLowerCase();
  const whole = typed.replace(/^:|:$/g, "");
  const terms = whole.split(/[\s_]+/).filter((term) => term !== "");
  const isEmoji = entries.filter((entry) => entry.tones.some((emoji) => plain(emoji) === plain(text.trim())));
  if (isEmoji.length > 0 || terms.length === 0) return isEmoji;
  return entries
    .map((entry) => ({ entry, distance: distanceOf(entry, whole, terms) }))
    .filter(({ distance }) => distance < 4)
    .sort((a, b) => a.distance - b.distance)
    .map(({ entry }) => entry);
}

/** 0 for the very short code or name, 1 for its beginning, 2 when words begin so, 3 when they hold it, 4 for no match. */
function distanceOf({ shortcodes, name, words }: Entry, whole: string, terms: readonly string[]): number {
  const names = [...shortcodes, name.toLowerCase()];
  if (names.includes(whole)) return 0;
  if (names.some((one) => one.startsWith(whole))) return 1;
  const begins = (term: string): boolean =>
    words.some((word) => word.startsWith(term) || word.includes(` ${term}`) || word.includes(`_${term}`));
  if (terms.every(begins)) return 2;
  return terms.every((term) => words.some((word) => word.includes(term))) ? 3 : 4;
}
