import type { Emoji as EmojiData } from "emojibase";
import type { EmojiCategory, EmojiEntry, EmojiSection, SkinTone } from "../../shared/core-port/emoji.ts";
import { type EmojiUses, inTone } from "./emoji-uses.ts";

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

const FREQUENT_COUNT = 27;

/** Emoticons that are also words, places or code: "Windows XP", "seat 8D", the drive "D:", "8)" in a list, "x >0)". */
const WORDS = /^(?!xD$)[a-z0-9]+$|^(?:D:|8.|>0\)|[%x]\(|:[bcejlsxz])$/i;
/** With it none of them is anything but a face. */
const NOSE = /(?<=^[>O}]?[:;]'?)-(?=.$)/i;

interface Entry {
  readonly category: EmojiCategory;
  /** Without a skin tone. */
  readonly emoji: string;
  readonly name: string;
  readonly shortcodes: readonly string[];
  /** What the search compares, lower case, the short codes and the name first. */
  readonly words: readonly string[];
}

export interface EmojiBook {
  sections(tone: SkinTone): EmojiSection[];
  /** The emoji that match every word, the closest first. */
  search(text: string, tone: SkinTone): EmojiEntry[];
  /** Counts a use, in whatever skin tone; a text that is no emoji is not counted. */
  used(emoji: string): void;
  /** The emoji that an emoticon such as ":)", or a short code between colons, stands for. */
  ofEmoticon(text: string, tone: SkinTone): string | undefined;
}

/** Loads the emoji data. It takes some 20 ms and 7 MB, so the core does it when it is first asked for what is in it. */
export async function openEmojiBook(uses: EmojiUses): Promise<EmojiBook> {
  const [data, joypixels, emojibase] = await Promise.all([
    import("emojibase-data/en/data.json", { with: { type: "json" } }),
    import("emojibase-data/en/shortcodes/joypixels.json", { with: { type: "json" } }),
    import("emojibase-data/en/shortcodes/emojibase.json", { with: { type: "json" } }),
  ]);
  const codes = [joypixels.default, emojibase.default] as Readonly<Record<string, string | string[]>>[];
  const { entries, emoticons } = entriesOf(data.default as EmojiData[], codes);
  const byEmoji = new Map(entries.map((entry) => [plain(entry.emoji), entry]));

  return {
    sections: (tone) => [
      {
        category: "FrequentlyUsed",
        emoji: uses
          .favourites(FREQUENT_COUNT, "Default")
          .flatMap((emoji) => byEmoji.get(plain(emoji)) ?? [])
          .map((entry) => shown(entry, tone)),
      },
      ...SECTIONS.map(([category]) => ({
        category,
        emoji: entries.filter((entry) => entry.category === category).map((entry) => shown(entry, tone)),
      })),
    ],
    search: (text, tone) => found(entries, text).map((entry) => shown(entry, tone)),
    used(emoji) {
      const entry = byEmoji.get(plain(emoji));
      if (entry) uses.add(entry.emoji);
    },
    ofEmoticon(text, tone) {
      const face = text.replace(NOSE, "");
      if (face === text && WORDS.test(text)) return undefined;
      const entry = emoticons.get(text) ?? emoticons.get(face);
      return entry && inTone(entry.emoji, tone);
    },
  };
}

/** The same emoji is written in skin tones, and with and without the mark that asks for its coloured form. */
const plain = (emoji: string): string => emoji.replace(/[\uFE0F\p{Emoji_Modifier}]/gu, "");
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
    const shortcodes = [...new Set(codes.flatMap((set) => list(set[one.hexcode])))];
    const name = one.label;
    const entry: Entry = {
      category: section,
      emoji: one.emoji,
      name,
      shortcodes,
      words: [...shortcodes, name.toLowerCase(), ...(one.tags ?? [])],
    };
    entries.push(entry);
    for (const typed of [...list(one.emoticon), ...shortcodes.map((code) => `:${code}:`)]) emoticons.set(typed, entry);
  }
  return { entries, emoticons };
}

const shown = (entry: Entry, tone: SkinTone): EmojiEntry => ({
  emoji: inTone(entry.emoji, tone),
  name: entry.name,
  ...(entry.shortcodes[0] === undefined ? {} : { shortcode: entry.shortcodes[0] }),
});

function found(entries: readonly Entry[], text: string): Entry[] {
  const typed = text.trim().toLowerCase();
  const whole = typed.replace(/^:|:$/g, "");
  const terms = whole.split(/[\s_]+/).filter((term) => term !== "");
  const isEmoji = entries.filter((entry) => plain(entry.emoji) === plain(text.trim()));
  if (isEmoji.length > 0 || terms.length === 0) return isEmoji;
  return entries
    .map((entry) => ({ entry, distance: distanceOf(entry, whole, terms) }))
    .filter(({ distance }) => distance < 4)
    .sort((a, b) => a.distance - b.distance)
    .map(({ entry }) => entry);
}

/** 0 for the very short code or name, 1 for its beginning, 2 when words begin so, 3 when they hold it, 4 for no match. */
function distanceOf({ category, shortcodes, name, words }: Entry, whole: string, terms: readonly string[]): number {
  const names = [...shortcodes, name.toLowerCase()];
  // Two letters are also the beginning of a word, which whoever types "sm" means sooner than San Marino.
  const isCountry = category === "Flags" && whole.length === 2;
  if (names.includes(whole) && !isCountry) return 0;
  if (names.some((one) => one.startsWith(whole))) return 1;
  const begins = (term: string): boolean =>
    words.some((word) => word.startsWith(term) || word.includes(` ${term}`) || word.includes(`_${term}`));
  if (terms.every(begins)) return 2;
  return terms.every((term) => words.some((word) => word.includes(term))) ? 3 : 4;
}
