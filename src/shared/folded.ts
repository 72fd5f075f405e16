/**
 * Normalises words to the one form in which they are compared: small letters without accents, and one form of each
 * letter, apostrophe, quotation mark and dash. Marks that make another letter to those who read it stay: й is no и, and が
 * no か.
 *
 * The search index holds texts in this form: with another one `FOLDED` there has to become longer.
 */
export function folded(text: string): string {
  if (PLAIN.test(text)) return text.toLowerCase();
  return text.normalize("NFC").replace(OTHER_LETTER, foldedLetter).toLowerCase();
}

/** A folded text, and what each part of it is in the text itself. */
interface FoldedPlaces {
  readonly form: string;
  readonly written: (start: number, end: number) => { readonly start: number; readonly end: number };
}

/** Folds a text whose words have to be found again in it as it was written, which must be in the form "NFC". */
export function foldedPlaces(text: string): FoldedPlaces {
  if (PLAIN.test(text)) return { form: text.toLowerCase(), written: (start, end) => ({ start, end }) };
  let form = "";
  const starts: number[] = [];
  const ends: number[] = [];
  for (const { 0: letter, index } of text.matchAll(ANY_LETTER)) {
    const end = index + letter.length;
    form += folded(letter);
    // A mark without a form of its own belongs to the letter before it.
    if (starts.length === form.length && ends.length > 0) ends[ends.length - 1] = end;
    while (starts.length < form.length) {
      starts.push(index);
      ends.push(end);
    }
  }
  return { form, written: (start, end) => ({ start: starts[start] ?? text.length, end: ends[end - 1] ?? 0 }) };
}

const PLAIN = /^[\0-\x7f]*$/;
/** The marks of narrow kana are letters of their own. */
const OTHER_LETTER = /[^\0-\x7f][\uff9e\uff9f]?/gu;
const ANY_LETTER = /.[\uff9e\uff9f]?/gsu;

/** What has no other form of itself in Unicode, though whoever types takes it for one. */
const ALIKE: ReadonlyMap<string, string> = new Map(
  Object.entries({
    "'": "‘’‚‛ʼʻʹ′´＇׳",
    '"': "“”„‟«»″＂״",
    "-": "‐‑‒–—―−־",
    ae: "æǽ",
    oe: "œ",
    ss: "ß",
    o: "øǿ",
    d: "đð",
    h: "ħ",
    i: "ı",
    l: "ł",
    th: "þ",
    σ: "ς",
    е: "ёѐ",
    и: "ѝ",
    ا: "أإآٱ",
    ي: "یى",
    ك: "ک",
  }).flatMap(([form, others]) => [...others].map((other) => [other, form] as const)),
);

/** Marks that stand by themselves: accents and stresses that no letter took up, and the vowel signs of Hebrew and Arabic. */
const LOOSE_MARK =
  /[\u0300-\u036f\u0591-\u05c7\u0610-\u061a\u0640\u064b-\u065f\u0670]|\p{Default_Ignorable_Code_Point}/u;
const ACCENTED = /^([\p{Script=Latin}\p{Script=Greek}])\p{M}+$/u;
/** The letters of Korean that stand alone are laughter and tears, and put together they would be syllables. */
const JAMO = /[\u3130-\u318f]/;

const known = new Map<string, string>();

/** The form of one letter, whatever stands beside it. */
function foldedLetter(letter: string): string {
  let form = known.get(letter);
  if (form === undefined) {
    form = formOf(letter);
    known.set(letter, form);
  }
  return form;
}

function formOf(letter: string): string {
  const small = letter.toLowerCase();
  const alike = ALIKE.get(small);
  if (alike !== undefined) return alike;
  if (LOOSE_MARK.test(letter)) return "";
  if (JAMO.test(letter)) return letter;
  const parts = small.normalize("NFKD");
  // A sign such as ¯ is taken apart into a blank and a mark.
  if (/^ ./u.test(parts)) return letter;
  const bare = ACCENTED.exec(parts)?.[1] ?? parts.normalize("NFC");
  return bare === letter ? letter : folded(bare);
}
