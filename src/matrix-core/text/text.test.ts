/*
 * Takes message text through reading and writing and compares what comes out. Foreign HTML goes
 * through blocksOfHtml and is checked in the short notation of sketch. Markdown goes through
 * documentOfMarkdown and writtenText into message content, then through messageText and
 * documentOfBlocks back to Markdown, which shows whether anything is lost on the way. The later
 * tests cover previews, links, quoted replies and the limits on long text. They share one nameOf
 * that knows a single person.
 */
import { describe, expect, test } from "vitest";
import type { RichBlock } from "../../shared/core-port/messages.ts";
import { PERMALINK_PREFIX } from "../../shared/markup/document.ts";
import { documentOfMarkdown } from "../../shared/markup/reader.ts";
import { markdownOf } from "../../shared/markup/writer.ts";
import { drawableText } from "./drawable.ts";
import { blocksOfHtml } from "./formatted-body.ts";
import { mentionsOf, messageText } from "./message-text.ts";
import { firstLineOf, previewOfBlocks, textWithSpoilers } from "./runs.ts";
import { documentOfBlocks, isBlankDocument, writtenText } from "./written-message.ts";

const nameOf = (userId: string) => (userId === "@ann:example.org" ? "Ann" : undefined);
const context = { nameOf, mentionsRoom: true };
const ann = `${PERMALINK_PREFIX}@ann:example.org`;

/** The blocks in a short form: what differs from a plain paragraph stands before the text, as do a run's styles. */
function sketch(blocks: readonly RichBlock[]): readonly string[] {
  return blocks.map(({ kind, depth, quoteDepth, ordinal, language, runs }) => {
    // A third list item at depth 1 reads "ListItem: #3: depth 1: a"; whatever is at its resting
    // value is filtered out.
    const marks = [
      kind === "Paragraph" ? "" : kind,
      ordinal === undefined ? "" : `#${ordinal}`,
      depth === 0 ? "" : `depth ${depth}`,
      quoteDepth === 0 ? "" : `quote ${quoteDepth}`,
      language ?? "",
    ].filter((mark) => mark !== "");
    const text = runs.map((run) => {
      // The order of this list is the order in the expected strings, hence "code+spoiler" and not
      // the reverse. The command flag is not in it, so a sketch never shows that one.
      const styles = (["bold", "italic", "underline", "strike", "code", "spoiler", "roomMention"] as const)
        .filter((style) => run[style])
        .join("+");
      const meaning = [styles, run.mention, run.link].filter((part) => part).join(" ");
      return meaning === "" ? run.text : `{${meaning}|${run.text}}`;
    });
    // Marks and text share one join, so a plain paragraph comes out as its bare text, without a
    // leading colon.
    return [...marks, text.join("")].join(": ");
  });
}

describe("a stranger's formatted message", () => {
  test.each([
    ["<p>one</p>\n<p>two<br>\nthree</p>", ["one", "two\nthree"]],
    ["a <b>b <i>c</i></b><script>x</script><style>y</style>", ["a {bold|b }{bold+italic|c}"]],
    ["10<sup>-5</sup> H<sub>2</sub>O, x<sup>Q</sup><sub>β</sub>", ["10⁻⁵ H₂O, x^Q_β"]],
    ["<h2>Head</h2>text", ["Heading: Head", "text"]],
    ["<blockquote>a<blockquote><p>b</p></blockquote></blockquote>c", ["quote 1: a", "quote 2: b", "c"]],
    [
      "<ol start=3><li>a<ul><li><p>b</p><p>c</p></li></ul></li><li>d</li></ol>",
      ["ListItem: #3: depth 1: a", "ListItem: depth 2: b", "depth 2: c", "ListItem: #4: depth 1: d"],
    ],
    ['<pre><code class="language-ts">a\n  b &lt;\n</code></pre>', ["Code: ts: a\n  b <"]],
    [
      "<code>a \u202eb</code><pre>c \u2066d \u200f5 - 3, \u3164 👩\u200d🌾</pre>",
      ["{code|a b}", "Code: c d 5 - 3,  👩\u200d🌾"],
    ],
    ["<mx-reply><blockquote>old</blockquote></mx-reply>new", ["new"]],
    ['<span data-mx-spoiler="who">she</span>', ["(who) {spoiler|she}"]],
    [
      `<a href="${ann}">The admin</a> <a href="${PERMALINK_PREFIX}@bob:b.org">bob</a>`,
      ["{@ann:example.org|@Ann} {@bob:b.org|@bob}"],
    ],
    ['<a href="javascript:alert(1)">x</a> <a href="https://a.b/">y</a>', ["x {https://a.b/|y}"]],
    [
      "see https://a.org/x, @room: <code>https://b.org</code>",
      ["see {https://a.org/x|https://a.org/x}, {roomMention|@room}: {code|https://b.org}"],
    ],
    ["www.b.org/x, a.www.b.org, notes.md", ["{http://www.b.org/x|www.b.org/x}, a.www.b.org, notes.md"]],
    ["<marquee onclick='x'>text</marquee> <img src='http://spy/' alt=':cat:'>", ["text :cat:"]],
    ["<table><tr><th>a</th><th>b</th></tr><tr><td>1</td><td>2</td></tr></table>", ["{bold|a | b}", "1 | 2"]],
    [
      "<p>a</p> <ul> <li> <p>b</p> </li> <li>c</li> </ul> d",
      ["a", "ListItem: depth 1: b", "ListItem: depth 1: c", " d"],
    ],
    ["<table> <tr> <td>1</td><td>2</td> </tr> </table>", [" 1 | 2 "]],
    ["<b>a", ["{bold|a}"]],
    ["</b></blockquote></ul></pre>a", ["a"]],
  ])("%s", (html, blocks) => {
    expect(sketch(blocksOfHtml(html, context).blocks)).toEqual(blocks);
  });

  test("may nest as deep as it likes", () => {
    // None of the 9,000 tags is closed. Both depths must stop at 100 while the text itself
    // survives as a single block.
    const deep = blocksOfHtml(`${"<blockquote><ul><li>".repeat(3_000)}x`, context).blocks;
    expect(deep.map(({ depth, quoteDepth }) => [depth, quoteDepth])).toEqual([[100, 100]]);
  });
});

describe("a message of our own", () => {
  test.each([
    "plain",
    "two\nlines\n\nand a gap",
    "**bold** *italic* <u>under</u> ~~gone~~ `code` ||hidden||",
    "***both*** **a*b****c*",
    "> quoted\n> **more**\nafter",
    "> one\n\n> another",
    "```ts\nconst a = `1` < 2;\n\n```\nafter",
    "```\n```",
    `hello [Ann](${ann}), see [general](${PERMALINK_PREFIX}!r:example.org)`,
    "@room and @here: \\*not italic\\* a\\\\\\*",
    "a  b   https://example.org/a_b_c?d=e&f=<g>",
    `||the **b** [Ann](${ann}) @room|| did it`,
    "مرحبا [Ann](https://matrix.to/#/@ann:example.org) שלום 👩‍👩‍👧 (**a**, “*b*”)",
  ])("comes back to the editor as it was written: %j", (markdown) => {
    const content = writtenText(documentOfMarkdown(markdown));
    // No room is given, so it is Infinity: messageText skips drawable and neither cuts the text
    // nor trims its edges, which a faithful return needs.
    const { blocks } = messageText({ ...content }, nameOf);
    // An empty code block holds nothing to read and comes back as nothing; every other case must
    // equal its input.
    const expected = markdown === "```\n```" ? "" : markdown;
    expect(markdownOf(documentOfBlocks(blocks))).toBe(expected);
  });

  // In these texts the signs of Markdown mean something else, or stand unpaired, so any of them
  // taken for formatting would change the text.
  test.each([
    "if (a || b || c) return 2**3 * x*y*z;",
    "grep *test* | sudo rm *old*\n$ make `date`\necho `date`\nfind . -name *foo*",
    "ls *.txt *.md; find . -name \"*foo*\" -o -name '*'; x=`date`",
    "def f(*args, **kwargs): return g(*args, **kwargs)",
    "SELECT COUNT(*), MAX(*) FROM t WHERE a || '||' || b = '||'",
    `const greeting = \`hello \${name}\`, c = a ?? \`\${b}\`;`,
    "int a = *p * *q; int* b;\n[[ $a == *foo* ]]; case $b in *c*) d;; *e*|*f*) g;; esac\na||b ||c|| d",
    'int *p = a*b; char *q = "a*"; /* c */ return *p;',
    "\\\\server\\share\\* C:\\*\\x src/**/*.ts test/**/*.ts",
    '||a||b||c||\na|*|b|*|c\n"a","b**c","d**e"\n1;2*3;4*5',
    "| a | b |\n|---|:-:|\n| x\\|y | 2 |",
    "--- a/x\n+++ b/x\n@@ -1 +1 @@\n-a = b*c*d\n+a = b * c",
    "α*β*γ = 2·π*r*h; a_1 + b_2 ≤ x^{2}; \\frac{a}{b}",
    "  /\\_/\\  ~~~~\n ( o.o ) ***\n  > ^ <   ¯\\_(ツ)_/¯",
    "https://a.org/_b_/*c*d?e=~~f~~g&h=[i](j)",
    "\\*no format\\* <p><u>x</u></p> #1 1. 2) - +",
  ])("keeps what was pasted as it was, at every reader's and when it is edited: %j", (text) => {
    const document = documentOfMarkdown(text, "Elsewhere");
    const content = writtenText(document);
    expect(content.body).toBe(text);
    const { blocks, body } = messageText({ ...content }, nameOf);
    expect(body).toBe(text);
    // Compares the content and not the Markdown, since the editor's form may hold escapes that the
    // paste lacked. What counts is that it is read back to the same message.
    expect(writtenText(documentOfMarkdown(markdownOf(documentOfBlocks(blocks))))).toEqual(content);
  });

  test("covers all that one spoiler hides by one, code and mentions too", () => {
    const written = writtenText(documentOfMarkdown(`||a \`b\` **c** [Ann](${ann})|| d`));
    // Inside the spoiler the code style is dropped while bold and the link stay, so one span
    // covers everything.
    expect(written.formatted_body).toBe(
      `<span data-mx-spoiler>a b <strong>c</strong> <a href="${ann}">Ann</a></span> d`,
    );
    expect(written.body).toBe("[Spoiler] d");
    const foreign = '<span data-mx-spoiler>a <code>b</code><pre><code class="language-js">c</code></pre></span>';
    const within = "<pre>d <span data-mx-spoiler>e</span></pre>";
    const { blocks } = blocksOfHtml(foreign + within, context);
    // Neither code block comes out as Code: one lies wholly in a spoiler, the other holds one, and
    // both become paragraphs. The language is gone too.
    expect(sketch(blocks)).toEqual(["{spoiler|a }{code+spoiler|b}", "{spoiler|c}", "d {spoiler|e}"]);
    expect(markdownOf(documentOfBlocks(blocks))).toBe("||a b||\n||c||\nd ||e||");
    // "a " and "b" are neighbouring spoiler runs, so the first only opens and the second only
    // closes: one pair of signs for both.
    expect(textWithSpoilers(blocks)).toBe("||a b||\n||c||\nd ||e||");
  });

  test("names whom it addresses and hides what a spoiler hides", () => {
    const written = writtenText(documentOfMarkdown(`[Ann](${ann}) ||dies|| @here`), ["@bob:b.org"]);
    expect(written.body).toBe("@Ann [Spoiler] @here");
    expect(mentionsOf({ ...written })).toEqual({ people: ["@bob:b.org", "@ann:example.org"], room: true });
    // A label that carries the address to tell namesakes apart must not reach the message: it is
    // written just as plain "Ann" is.
    const toldApart = documentOfMarkdown(`hi [Ann (@ann:example.org)](${ann})`);
    expect(writtenText(toldApart)).toEqual(writtenText(documentOfMarkdown(`hi [Ann](${ann})`)));
    expect(writtenText(documentOfMarkdown("a\nb"))).toEqual({ body: "a\nb", "m.mentions": {} });
  });

  test("is blank without a word", () => {
    // Line ends, an empty quote and an empty code block together still count as blank.
    expect(isBlankDocument(documentOfMarkdown(" \n> \n```\n\n```"))).toBe(true);
    expect(isBlankDocument(documentOfMarkdown("@room"))).toBe(false);
  });
});

test("lists show a message on one line and cover its spoilers", () => {
  const blocks = blocksOfHtml("<p>a\nb</p><ul><li>c <span data-mx-spoiler><b>d</b> e</span></li></ul>", context).blocks;
  // "d" and " e" differ in bold and are two runs, yet "(spoiler)" appears once, because a spoiler
  // run that follows another adds nothing.
  expect(previewOfBlocks(blocks)).toBe("a b c (spoiler)");
  // firstLineOf returns runs, so they are wrapped in a bare paragraph for sketch. The leading line
  // end is stripped first, or the first line would be empty; the italic run is then cut at its own
  // line end.
  expect(
    sketch([
      {
        kind: "Paragraph",
        depth: 0,
        quoteDepth: 0,
        runs: firstLineOf(blocksOfHtml("<br>a <i>b<br>c</i>", context).blocks),
      },
    ]),
  ).toEqual(["a {italic|b}"]);
});

test("a link to a room or a message is none to the web", () => {
  const body = `${PERMALINK_PREFIX}#garden:example.org and ${PERMALINK_PREFIX}!r:example.org/$e, www.example.org`;
  expect(messageText({ body }, nameOf).link).toBe("http://www.example.org");
});

test("an older client's quoted answer is no part of a reply", () => {
  // Both conditions are needed: the relation makes it a reply, and the body opens with "> <@". Two
  // quoted lines and the empty one after them are dropped, which leaves "hi".
  const content = {
    body: "> <@ann:example.org> hello\n> there\n\nhi",
    "m.relates_to": { "m.in_reply_to": { event_id: "$a" } },
  };
  expect(messageText(content, nameOf).body).toBe("hi");
});

describe("a long message", () => {
  const beginning = (content: Record<string, unknown>, room: number) => messageText(content, nameOf, { room });
  const html = (formatted_body: string) => ({ body: "", format: "org.matrix.custom.html", formatted_body });

  // Only the first text is longer than 400 characters, so room is no plain count of them: line
  // ends, blocks and changes of style use it up as well. The second case must not split a
  // character that takes two code units.
  test.each([
    ["ends between two words", { body: "word ".repeat(90) }, `${"word ".repeat(61)}word`],
    ["ends with a whole character", { body: "🜁".repeat(180) }, "🜁".repeat(155)],
    ["ends sooner with many lines", { body: "a\n".repeat(60) }, "a\na\na\na"],
    ["begins where there is something to read", { body: `\n \n${"a\n".repeat(60)}` }, "a\na\na\na"],
    ["ends in the middle of its blocks", html("<p>one</p>".repeat(60)), "one\none\none\none"],
    ["ends sooner with many marks", html("<b>a</b>b".repeat(60)), "abababab"],
  ])("%s", (_, content, text) => {
    expect(beginning(content, 400)).toMatchObject({ body: text, isCut: true });
    expect(beginning(content, 10_000).isCut).toBe(false);
  });

  test("that is longer than any event can be is read without its formatting", () => {
    // Body comes after the spread, because html() sets an empty one. With over 65,536 characters
    // of HTML the formatting is never parsed and this text stands in.
    const content = { ...html(`<b>${"a".repeat(70_000)}</b>`), body: "plain" };
    expect(sketch(beginning(content, 100).blocks)).toEqual(["plain"]);
  });
});

test("marks piled up on a character are drawn as far as a script needs them", () => {
  const syllable = "ཧྐྵྨླྺྼྻྂ";
  // The room is finite so that drawable runs at all, and large enough for the whole text. Dropping
  // surplus accents, 500 down to 9, does not count as a cut.
  const { blocks, isCut } = messageText({ body: `e${"\u0301".repeat(500)} ${syllable}` }, nameOf, { room: 1000 });
  expect(sketch(blocks)).toEqual([`e${"\u0301".repeat(9)} ${syllable}`]);
  expect(isCut).toBe(false);
});

test("a topic or a poll's question turns nothing round that stands behind it", () => {
  // The turning marks go, but the Hebrew letters keep their order and place.
  expect(drawableText("all about \u202eboats\u2067 \u05d3\u05e0\u05d4")).toBe("all about boats \u05d3\u05e0\u05d4");
});
