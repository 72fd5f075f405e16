/*
 * Checks the message dialect in both directions, and the editor's JSON tree beside it. Tables of
 * pairs feed the parametrised tests: some are compared through both the writer and the reader,
 * others through one of them, since several texts can mean the same document. A generated run then
 * mixes marks and signs beyond what the tables list, and a timing test guards against work that
 * grows faster than the text. The small builders for texts, pills and paragraphs keep the expected
 * documents short. The tree tests reuse the two-way table, so a document added there is also
 * carried through JSON.
 */
import { describe, expect, test } from "vitest";
import {
  type Block,
  type EditorDocument,
  EMPTY_DOCUMENT,
  type InlineNode,
  joinedLine,
  type Line,
  MARK_ORDER,
  type Mark,
  PERMALINK_PREFIX,
  type Pill,
  personPill,
  pillNode,
  roomPill,
} from "./document.ts";
import { documentJson, documentOfJson } from "./editor-tree.ts";
import { documentOfMarkdown } from "./reader.ts";
import { expelledWhitespace, markdownOf } from "./writer.ts";

/**
 * Shorthand for the tables, so that "bi" stands for bold and italic together.
 */
const LETTERS: Readonly<Record<string, Mark>> = {
  b: "bold",
  i: "italic",
  u: "underline",
  s: "strike",
  p: "spoiler",
  c: "code",
};

/** A text node; the marks by their letters. */
function text(content: string, marks = ""): InlineNode {
  // The letters' order becomes the order of the marks, and toEqual compares arrays in order.
  // Letters must therefore stand as the reader sorts them: "~~a<u>b</u>~~" opens strike first, yet
  // its inner text is expected as "us". The cast hides an unknown letter from the compiler, and it
  // would put undefined among the marks.
  return { type: "text", text: content, marks: [...marks].map((letter) => LETTERS[letter] as Mark) };
}

/**
 * Builds a pill node without marks; one under a spoiler goes through pillNode instead.
 */
function pill(of: Pill): InlineNode {
  return { type: "pill", pill: of };
}

/**
 * Plain strings become texts without marks, and no arguments give an empty line. Neighbours are
 * not joined here, so an expected line must already be in joined form.
 */
function paragraph(...line: (string | InlineNode)[]): Block {
  return { type: "paragraph", line: line.map((node) => (typeof node === "string" ? text(node) : node)) };
}

const ann = pill(personPill("@ann:example.org", "Ann"));
/**
 * What the reader yields for Ann's link between two "||": the spoiler lies on the pill itself, not
 * only on the text around it.
 */
const hiddenAnn = pillNode(personPill("@ann:example.org", "Ann"), ["spoiler"]);
const annLink = `[Ann](${PERMALINK_PREFIX}@ann:example.org)`;
const room = pill({ kind: "RoomMention" });
const here = pill({ kind: "HereMention" });

/** Documents and their texts, which read back as the same documents. */
const BOTH_WAYS: readonly (readonly [string, EditorDocument])[] = [
  ["", EMPTY_DOCUMENT],
  ["\n", [paragraph(), paragraph()]],
  ["a\n", [paragraph("a"), paragraph()]],
  ["> a\n> ", [{ type: "blockquote", lines: [[text("a")], []] }]],
  ["```sql\na\nb\n```", [{ type: "codeBlock", language: "sql", text: "a\nb" }]],
  ["```\n```", [{ type: "codeBlock", text: "" }]],
  ["```\na\n\n```", [{ type: "codeBlock", text: "a\n" }]],
  ["`````md\n```js\na\n```\n````\n`````", [{ type: "codeBlock", language: "md", text: "```js\na\n```\n````" }]],
  ["```` ```a ````\n```\nb\n```", [paragraph(text("```a", "c")), { type: "codeBlock", text: "b" }]],
  ["**a*b****c*", [paragraph(text("a", "b"), text("b", "bi"), text("c", "i"))]],
  ["*a***b**", [paragraph(text("a", "i"), text("b", "b"))]],
  ["***a***", [paragraph(text("a", "bi"))]],
  ["~~a<u>b</u>~~", [paragraph(text("a", "s"), text("b", "us"))]],
  ["**a**`b`**c**", [paragraph(text("a", "b"), text("b", "c"), text("c", "b"))]],
  ["||a||", [paragraph(text("a", "p"))]],
  [`||a ${annLink}||`, [paragraph(text("a ", "p"), hiddenAnn)]],
  ["`a`", [paragraph(text("a", "c"))]],
  ["``a`b``", [paragraph(text("a`b", "c"))]],
  ["`` `a ``", [paragraph(text("`a", "c"))]],
  ["`  a  `", [paragraph(text(" a ", "c"))]],
  ["` `", [paragraph(text(" ", "c"))]],
  ["2\\*3", [paragraph("2*3")]],
  ["a~b", [paragraph("a~b")]],
  ["a\\~\\~b", [paragraph("a~~b")]],
  ["x|y", [paragraph("x|y")]],
  ["x\\|\\|y", [paragraph("x||y")]],
  ["\\<u>", [paragraph("<u>")]],
  ["a<b", [paragraph("a<b")]],
  ["\\", [paragraph("\\")]],
  ["a\\\\\\*", [paragraph("a\\*")]],
  ["\\> ", [paragraph("> ")]],
  [">x", [paragraph(">x")]],
  ["~~a~~\\~", [paragraph(text("a", "s"), "~")]],
  [`\\[${annLink}`, [paragraph("[", ann)]],
  [`${annLink} @room, (@here)`, [paragraph(ann, " ", room, ", (", here, ")")]],
  [
    `[Ann\\_B \\[x\\]](${PERMALINK_PREFIX}@ann:example.org)`,
    [paragraph(pill(personPill("@ann:example.org", "Ann_B [x]")))],
  ],
  [`[a b](${PERMALINK_PREFIX}!r:example.org)`, [paragraph(pill(roomPill("!r:example.org", "a b")))]],
];

/** Texts that the writer would write in another way, or not at all. */
const READ: readonly (readonly [string, EditorDocument])[] = [
  ["a\ud83d 🌹", [paragraph("a\ufffd 🌹")]],
  ["x\r\ny\r", [paragraph("x"), paragraph("y"), paragraph()]],
  ["```\na", [paragraph("```"), paragraph("a")]],
  ["````\nz\n```", [{ type: "codeBlock", language: "`", text: "z" }]],
  ["> q\n> \n>q", [{ type: "blockquote", lines: [[text("q")], []] }, paragraph(">q")]],
  ["**a", [paragraph("**a")]],
  ["**a*", [paragraph("**a*")]],
  ["*a***", [paragraph(text("a", "i"), "**")]],
  ["****", [paragraph("****")]],
  ["~~a**b~~c**", [paragraph("~~a", text("b~~c", "b"))]],
  ["<u>**a</u>**", [paragraph("<u>", text("a</u>", "b"))]],
  ["~~~a~~~", [paragraph("~~~a~~~")]],
  ["|a|", [paragraph("|a|")]],
  ["* a*", [paragraph(text(" a", "i"))]],
  ["`a", [paragraph("`a")]],
  ["`` a`b ``", [paragraph(text("a`b", "c"))]],
  ["`   `", [paragraph(text("   ", "c"))]],
  ["||**a** `b`||", [paragraph(text("a", "bp"), text(" b", "p"))]],
  ["\\``a`", [paragraph("`", text("a", "c"))]],
  ["\\*a\\*", [paragraph("*a*")]],
  ["\\_", [paragraph("\\_")]],
  ["a@room", [paragraph("a@room")]],
  ["@roomy", [paragraph("@roomy")]],
  ["@room:x", [paragraph("@room:x")]],
  ["/@here", [paragraph("/@here")]],
  ["𐐀@here", [paragraph("𐐀@here")]],
  ["@room: x", [paragraph(room, ": x")]],
  [`[a\\]b](${PERMALINK_PREFIX}#x:y)`, [paragraph(pill(roomPill("#x:y", "a]b")))]],
  [`[a](${PERMALINK_PREFIX}@x y)`, [paragraph(`[a](${PERMALINK_PREFIX}@x y)`)]],
  ["[a](https://example.org/#/@x:y)", [paragraph("[a](https://example.org/#/@x:y)")]],
];

/** Documents whose text reads back as another document. */
const WRITTEN: readonly (readonly [EditorDocument, string])[] = [
  [[paragraph(text("a ", "b"), "b")], "**a** b"],
  [[paragraph("x", text(" y", "b"))], "x **y**"],
  [[paragraph(text(" ", "b"))], " "],
  [[paragraph(text("a", "b"), text(" b", "bi"))], "**a *b***"],
  [[paragraph(text("x", "i"), text("\t", "bi"))], "*x\t*"],
  [[paragraph("@room")], "@room"],
  [[{ type: "codeBlock", language: "a`b", text: "c" }], "```ab\nc\n```"],
];

/** Texts from elsewhere, with signs round whole words. */
const PASTED: readonly (readonly [string, string])[] = [
  ["**a** (**b**) “*c*” ***d*** ||the **e** x||", "**a** (**b**) “*c*” ***d*** ||the **e** x||"],
  ['**Note:** *"Hello," he said*, ~~no~~.', '**Note:** *"Hello," he said*, ~~no~~.'],
  ["这是**重点**。🎉**x**🎉", "这是**重点**。🎉**x**🎉"],
  ["run `npm i`, then **`x`**", "run `npm i`, then `x`"],
  ["**long**-term **5 * 3 = 15**", "**long**-term **5 \\* 3 = 15**"],
  ["\\*a*", "\\\\\\*a\\*"],
];

/** No message is longer. */
const LONGEST = 65_536;

describe("the message dialect", () => {
  test.each(BOTH_WAYS)("%j is written and read", (markdown, document) => {
    expect(markdownOf(document)).toBe(markdown);
    // Reading undoes the writing exactly. In "**a*b****c*" the run of four stars closes italic (1)
    // and bold (2), and the one left over opens italic again for "c".
    expect(documentOfMarkdown(markdown)).toEqual(document);
  });

  // Only reading is checked, as the writer has one form for what can be typed in several. In
  // "````\nz\n```" no later line has four backticks, so the fence of three is taken and the fourth
  // backtick becomes the language.
  test.each(READ)("reads %j", (markdown, document) => {
    expect(documentOfMarkdown(markdown)).toEqual(document);
  });

  // Only writing is checked, because these documents change on the way: a bold "a " followed by
  // "b" gives "**a** b", with the blank moved out of the mark.
  test.each(WRITTEN)("writes %j", (document, markdown) => {
    expect(markdownOf(document)).toBe(markdown);
  });

  // The result is written again, so the expected text shows what counted as a format: signs that
  // were taken stay bare, and those left as text come back escaped, like the star in "5 \\* 3".
  // Bold round a code span is lost, since code outside a spoiler carries no other mark.
  test.each(PASTED)("reads %j as a text from elsewhere", (pasted, markdown) => {
    expect(markdownOf(documentOfMarkdown(pasted, "Elsewhere"))).toBe(markdown);
  });

  // In "|| a b ||s" the bars cover despite the blanks within and the letter behind, and the writer
  // then moves the blanks out. Bars behind a letter, as in "a||b", open nothing, nor do bars with
  // only blanks and bars after them.
  test("covers what was typed as the editor would have covered it", () => {
    const read = (typed: string) => markdownOf(documentOfMarkdown(typed, "Typed"));
    expect(["|| a b ||s", "x=5*6*7 a||b||c", "|| ||"].map(read)).toEqual([
      ...[" ||a b|| s", "x=5\\*6\\*7 a\\|\\|b\\|\\|c", "\\|\\| \\|\\|"],
    ]);
  });

  test("what was written reads back, whatever marks and signs a line mixes", () => {
    // A fixed seed gives the same lines in every run, so a failure can be repeated.
    const random = randomNumbers(7);
    const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
    // Half and whole markers stand side by side so that neighbours fuse into longer runs, such as
    // "*" and "**" into three stars. A line break must not be added, since each round expects a
    // single paragraph.
    const signs = [
      "a",
      "b",
      " ",
      "*",
      "**",
      "~",
      "~~",
      "|",
      "||",
      "`",
      "``",
      "\\",
      "<u>",
      "</u>",
      "[",
      "]",
      "(",
      ">",
      "> ",
    ];
    const node = (): InlineNode => {
      if (random() < 0.1) return random() < 0.5 ? ann : hiddenAnn;
      // Code stands alone because the reader never returns it together with another mark.
      // Filtering MARK_ORDER keeps the marks in its order, which the comparison needs.
      const marks = random() < 0.1 ? (["code"] as const) : MARK_ORDER.slice(0, 5).filter(() => random() < 0.3);
      // Array.from cuts the fraction off the length, so a text gets one to three signs.
      return { type: "text", text: Array.from({ length: 1 + random() * 3 }, () => pick(signs)).join(""), marks };
    };
    for (let round = 0; round < 20_000; round += 1) {
      // Generated neighbours may carry the same marks, and the reader returns joined lines;
      // without joining here, equal lines would compare as different.
      const line: Line = joinedLine(Array.from({ length: 1 + random() * 5 }, node));
      const written = markdownOf([{ type: "paragraph", line }]);
      // The round's random numbers are already drawn here, so a change to this condition leaves
      // the lines of later rounds as they are.
      if (/\\\\\]/.test(written) && written.includes(annLink)) continue;
      // The comparison is with the line after its blanks have left the marks, since the writer
      // moves them out. The JSON of the line is shown when a round fails.
      expect(documentOfMarkdown(written), JSON.stringify(line)).toEqual([
        { type: "paragraph", line: expelledWhitespace(line) },
      ]);
    }
  });

  test.each([
    "[",
    "[]",
    "*",
    "* ",
    "*a**b",
    "`",
    "` `` ",
    "~~||",
    "<u>",
    "\\",
    "@room",
    `[](${PERMALINK_PREFIX}@`,
    "```\n",
    "```a\n",
    "> \n",
    " a",
  ])("takes no more than its share of time for a long run of %j", (unit) => {
    /** The thread's own time for the same number of characters, read and written in texts of one length. */
    const time = (length: number): number => {
      // The repeat count is cut to a whole number: "*a**b" fits 13,107 times into 65,536, which
      // gives 65,535 characters.
      const long = unit.repeat(length / unit.length);
      // Processor time of this thread, unlike the clock, leaves out the time spent waiting while
      // other work runs.
      const before = process.threadCpuUsage();
      // The total stays at 262,144 characters: 4 texts of the longest length, or 256 texts of
      // 1,024.
      for (let done = 0; done < 4 * LONGEST; done += length) {
        markdownOf(documentOfMarkdown(long));
        // A text from elsewhere takes other paths through the reader, such as the checks beside
        // words and the search for addresses.
        documentOfMarkdown(long, "Elsewhere");
        // Here the signs reach the writer as unread text, so that escaping them is timed too. A
        // paragraph is one line, hence the blanks for line breaks.
        markdownOf([paragraph(text(long.replaceAll("\n", " "), "b"))]);
      }
      // The difference comes in microseconds; dividing by 1000 gives milliseconds.
      const { user, system } = process.threadCpuUsage(before);
      return (user + system) / 1000;
    };
    // Disturbances mostly add time, so the least of three runs is the steadiest measure. The floor
    // of 8 below keeps tiny values from inflating the ratio: 100 ms against 2 ms counts as 12.5,
    // not 50.
    const best = (length: number): number => Math.min(...Array.from({ length: 3 }, () => time(length)));
    // If the time grew with the square, one long text would take 64 times as long as 64 short ones. Some more it may:
    // a long text's records outlive the quick half of the memory. The system counts in steps of some milliseconds.
    expect(best(LONGEST) / Math.max(best(LONGEST / 64), 8)).toBeLessThan(25);
  });
});

describe("the editor's tree", () => {
  test.each([
    ["no blocks", { type: "doc" }, EMPTY_DOCUMENT],
    [
      "texts to join, an unknown mark, an empty text",
      tree(
        { type: "text", text: "a", marks: [{ type: "bold" }] },
        { type: "text", text: "b", marks: [{ type: "link" }, { type: "bold" }] },
        { type: "text", text: "", marks: [{ type: "italic" }] },
        { type: "text", text: "c", marks: [{ type: "italic" }, { type: "bold" }] },
      ),
      [paragraph(text("ab", "b"), text("c", "bi"))],
    ],
    [
      "pills that tell too little or too much",
      tree(
        { type: "pill", attrs: { kind: "Group", label: "x", href: "y" } },
        { type: "pill", attrs: { kind: "Member", label: null, href: "y" } },
        { type: "pill", attrs: { kind: "RoomMention", label: "x", href: "y" } },
      ),
      [paragraph(room)],
    ],
    [
      "a quote that holds a code block",
      { type: "doc", content: [{ type: "blockquote", content: [{ type: "codeBlock", content: [{ text: "x" }] }] }] },
      [{ type: "blockquote", lines: [[text("x")]] }],
    ],
    [
      "a code block without a language",
      { type: "doc", content: [{ type: "codeBlock", attrs: { language: "" } }] },
      [{ type: "codeBlock", text: "" }],
    ],
  ] as const)("is read with %s", (_, json, document) => {
    // toEqual takes a property that is undefined for a missing one, so a code block with an
    // undefined language would match as well.
    expect(documentOfJson(json)).toEqual(document);
  });

  test("carries every document there and back", () => {
    // The first document that differs ends the loop, and those after it are not tried.
    for (const [, document] of BOTH_WAYS) expect(documentOfJson(documentJson(document))).toEqual(document);
  });
});

/**
 * Wraps inline nodes in a document of one paragraph. The table above calls it while the tests are
 * being collected, which works because function declarations are hoisted; a const here would not
 * be ready yet.
 */
function tree(...content: object[]) {
  return { type: "doc", content: [{ type: "paragraph", content }] };
}

/** Numbers from 0 to 1 that are the same in every run. */
function randomNumbers(seed: number): () => number {
  // Each call moves this state on, so one more or one fewer draw changes everything generated
  // after it.
  let state = seed;
  return () => {
    // Math.imul keeps the low 32 bits of the product, where a plain multiplication could lose them
    // to rounding, and the shift makes the sum unsigned. Seed 7 gives 1,025,555,898.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    // The state stays below 2 ** 32, so the result never reaches 1 and an index made from it stays
    // inside its list. The first number from seed 7 is about 0.2388, which gives the first line
    // two nodes.
    return state / 2 ** 32;
  };
}

// The reader splits a text at line breaks before it looks for links, so a break within a label
// would tear the pill apart. Each run of breaks and tabs here becomes one blank.
test("a name with line breaks stands on one line, as the dialect needs it", () => {
  const document: EditorDocument = [
    paragraph(pill(personPill("@a:x", "Ann\n\tSmith")), pill(roomPill("!r:x", "a\r\nb"))),
  ];
  expect(markdownOf(document)).toBe(`[Ann Smith](${PERMALINK_PREFIX}@a:x)[a b](${PERMALINK_PREFIX}!r:x)`);
});
