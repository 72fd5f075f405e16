/*
 * Drives the message field in a real browser page, with key presses, clicks and clipboard events,
 * and compares what the field then holds as markdown. The page around the field prints its state
 * under labels, such as the markdown, the number of reported changes and the messages sent, and
 * has buttons that act on the field from outside. Each test begins with openField, which focuses
 * the field and returns the helpers. Keys go to whatever has the focus, so a test that types right
 * after a click on a button also relies on the focus being in the field.
 */
import type { Page } from "playwright-core";
import { describe, expect, test } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const open = startGallery();

const ADA = "[Ada Lovelace](https://matrix.to/#/@ada-lovelace:talvero.test)";

/** The page of the message field, and what a test does on it. */
async function openField() {
  const page = await open("editor");
  const field = page.getByRole("textbox", { name: "Message #general" });
  const told = (name: string) => page.getByLabel(name, { exact: true }).textContent();
  const keys = async (...presses: readonly string[]) => {
    for (const press of presses) await page.keyboard.press(press);
    // The editor learns of a moved caret with the page's next event.
    await page.evaluate(() => new Promise(requestAnimationFrame));
  };
  // Filling the box and pressing the button take the focus away, so the field gets it back here.
  // The caret ends at the start of the text; a test that needs it at the end must press
  // Control+End itself.
  const put = async (markdown: string) => {
    await page.getByLabel("Text to put").fill(markdown);
    await page.getByRole("button", { name: "Put" }).click();
    await field.focus();
    // The editor settles its caret 20 ms after it got the focus: a later timer of the page comes after that.
    await page.evaluate(() => new Promise((settled) => setTimeout(settled, 50)));
    await keys("Control+Home");
  };
  await field.click();
  return {
    page,
    field,
    keys,
    put,
    type: (text: string) => page.keyboard.type(text),
    markdown: () => told("Markdown"),
    changes: async () => Number(await told("Changes")),
    sent: async () => JSON.parse((await told("Sent")) ?? "") as string[],
    blank: () => told("Blank"),
    card: page.getByRole("region", { name: "Completions" }),
    bar: page.getByRole("toolbar", { name: "Formatting" }),
  };
}

const hasCard = (page: Page) => page.getByRole("region", { name: "Completions" }).waitFor();

/** Pastes as the clipboard would, with a rich form beside the text. */
const paste = (page: Page, text: string, rich = "<h1>rich</h1>") =>
  page.evaluate(
    ([plain, html]) => {
      // A browser inserts nothing for a paste event made by script, so whatever arrives was put
      // there by the editor's own handler. The rich form says something else than the plain text,
      // which shows at once if the wrong one is read.
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/plain", plain);
      clipboardData.setData("text/html", html);
      document.activeElement?.dispatchEvent(
        new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
      );
    },
    [text, rich] as const,
  );

const copied = (page: Page) =>
  page.evaluate(() => {
    // The editor's copy handler fills this object during the dispatch, so it can be read right
    // after. The field also remembers the document behind the copied text, and a later paste of
    // exactly that text restores it.
    const clipboardData = new DataTransfer();
    document.activeElement?.dispatchEvent(
      new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }),
    );
    return clipboardData.getData("text/plain");
  });

describe("writing", () => {
  test("turns typed marks into formats, and sends at Enter", async () => {
    const { type, keys, markdown, sent, changes } = await openField();
    await type("a **b** __u__ *i* ~~s~~ ||p q|| `c` a__b__");
    expect(await markdown()).toBe("a **b** <u>u</u> *i* ~~s~~ ||p q|| `c` a__b__");
    const before = await changes();
    await keys("Enter");
    expect(await sent()).toEqual(["a **b** <u>u</u> *i* ~~s~~ ||p q|| `c` a__b__"]);
    expect(await changes()).toBe(before);
  });

  test("reads signs as they are meant, whatever stands beside and between them", async () => {
    const { type, keys, markdown } = await openField();
    // Keys are typed letter by letter, values are the markdown expected afterwards. They differ
    // where marks can't be combined or signs need escaping: code inside a spoiler loses its code
    // mark, bold is interrupted around code, and 5*6*7 gets a backslash before each star.
    const typed = {
      '||the **b**|| x (**c**) ***d*** "*e*"': '||the **b**|| x (**c**) ***d*** "*e*"',
      "~~**a** b~~ c *d **e** f* g": "**~~a~~**~~ b~~ c *d **e** f* g",
      "||`a` b|| **run `npm i` now** *see `x`*": "||a b|| **run** `npm i` **now** *see* `x`",
      "```npm install``` `__init__` `f(*a, **k)` ``a`b`` c": "`npm install` `__init__` `f(*a, **k)` ``a`b`` c",
      '_first_name (__a__b) __init__(self) "__main__" *c*': '_first_name (__a__b) __init__(self) "__main__" *c*',
      "x=5*6*7; a/b_c_d; https://a.org/_b_/c_d_": "x=5\\*6\\*7; a/b_c_d; https://a.org/_b_/c_d_",
      "``` ls ```": "```\nls\n```\n",
      "\\\\server\\share ¯\\_(ツ)_/¯": "\\\\\\server\\share ¯\\_(ツ)_/¯",
    };
    const written: Record<string, string | null> = {};
    for (const text of Object.keys(typed)) {
      await type(text);
      written[text] = await markdown();
      // Empties the field for the next sample. The results are compared together after the loop,
      // so one failing sample doesn't hide the others.
      await keys("Control+a", "Delete");
    }
    expect(written).toEqual(typed);
  });

  test("keeps signs that stand apart from the words between them", async () => {
    const { page, type, markdown } = await openField();
    const signs = "5 * 3 * 2, a ** b **, _ c _";
    await type(signs);
    await paste(page, `; ${signs}`);
    // The replacement puts a backslash before the star it matched, so "5 * 3" is expected as "5 \*
    // 3". Underscores that stand apart are written without one. Typed and pasted signs must come
    // out alike.
    const kept = signs.replace(/[*]/g, "\\$&");
    expect(await markdown()).toBe(`${kept}; ${kept}`);
  });

  test("leaves pasted addresses whole, also between signs and as it copied them itself", async () => {
    const { page, keys, markdown } = await openField();
    const address = "https://a.org/web/*/http://b.org/*x*?c=~~1~~d";
    const written = `${address.replace(/[*~]/g, "\\$&")} **${address.replace(/[*~]/g, "\\$&")}**`;
    await paste(page, `${address} **${address}**`);
    expect(await markdown()).toBe(written);
    await keys("Control+a");
    // Everything is still selected, so the paste replaces it. The text equals the one copied last,
    // which makes the field insert the remembered document instead of reading the markdown again.
    await paste(page, await copied(page));
    expect(await markdown()).toBe(written);
  });

  test("starts lines with Shift and Enter: in the text, in a quote and out of it, in code", async () => {
    const { type, keys, markdown } = await openField();
    await type("one");
    await keys("Shift+Enter");
    await type("> two");
    await keys("Shift+Enter");
    await type("three");
    // The first press adds an empty line to the quote, the second lifts that line out of it. With
    // a single press the fence would be typed inside the quote.
    await keys("Shift+Enter", "Shift+Enter");
    await type("```js");
    await keys("Shift+Enter");
    await type("a*b");
    await keys("Shift+Enter");
    await type("c");
    expect(await markdown()).toBe("one\n> two\n> three\n```js\na*b\nc\n```");
  });

  test("makes code of what is typed between two fences", async () => {
    const { type, keys, markdown } = await openField();
    await type("see");
    await keys("Shift+Enter");
    await type("```c++");
    await keys("Shift+Enter");
    await type("a **b**");
    await keys("Shift+Enter");
    // The three backticks end the block as soon as they stand at the start of a line, and the
    // letters after them already fall into a new line of text.
    await type("```below");
    expect(await markdown()).toBe("see\n```c++\na **b**\n```\nbelow");
  });

  test("gives the engine a word of ten thousand letters in pieces, and the reader writes in it as in one", async () => {
    const { page, field, keys, type, markdown } = await openField();
    await paste(page, "w".repeat(10_000));
    expect(await field.locator("p").evaluate((line) => line.childNodes.length)).toBeGreaterThan(20);
    // Over the place where a piece ends, and back to it.
    for (let step = 0; step < 251; step += 1) await page.keyboard.press("ArrowLeft");
    // The caret went from 10,000 back to 9,749. One step right and Backspace remove a letter and
    // return it there with 250 letters behind; after "xy", Delete takes one of these, which leaves
    // 249.
    await keys("ArrowRight", "Backspace");
    await type("xy");
    await keys("Delete");
    expect(await markdown()).toBe(`${"w".repeat(9749)}xy${"w".repeat(249)}`);
  });

  test("leaves an input method its keys, and the page doesn't see them either", async () => {
    const { page, sent } = await openField();
    const seen = await page.evaluate(() => {
      const keys: string[] = [];
      window.addEventListener("keydown", ({ key }) => keys.push(key));
      for (const [key, isComposing] of [
        ["Enter", true],
        ["Escape", true],
        ["Escape", false],
      ] as const) {
        // The event is built by hand because isComposing has to be set on it. The same Escape is
        // sent with and without it, and the page may see just the second one.
        const press = new KeyboardEvent("keydown", { key, isComposing, bubbles: true, cancelable: true });
        document.activeElement?.dispatchEvent(press);
      }
      return keys;
    });
    expect(seen).toEqual(["Escape"]);
    expect(await sent()).toEqual([]);
  });

  test("formats nothing at keys that the window has shortcuts for, and lets them through", async () => {
    const { page, type, keys, markdown } = await openField();
    await type("word");
    await page.evaluate(() =>
      window.addEventListener("keydown", ({ key, ctrlKey }) => {
        if (ctrlKey && key.length === 1) document.title += key;
      }),
    );
    // The whole word is selected first, so a format applied by one of these keys would show in the
    // markdown. The page's listener collects the letters in its title, which proves that the field
    // refuses the formats without stopping the events.
    await keys("Control+a", "Control+i", "Control+e", "Control+Shift+s", "Control+Shift+b", "Control+Alt+c");
    expect(await page.title()).toContain("aiesbc");
    expect(await markdown()).toBe("word");
    await keys("Control+b");
    expect(await markdown()).toBe("**word**");
  });

  test("tells a blank field from an empty one", async () => {
    const { page, type, keys, blank } = await openField();
    const placeholder = page.getByText("Message #general", { exact: true });
    expect([await placeholder.count(), await blank()]).toEqual([1, "true"]);
    await type("  ");
    // Blank and placeholder follow different rules. Two spaces hide the placeholder but still
    // count as blank, whereas an empty quote shows the placeholder and isn't blank.
    expect([await placeholder.count(), await blank()]).toEqual([0, "true"]);
    await keys("Backspace", "Backspace");
    await type("> ");
    expect([await placeholder.count(), await blank()]).toEqual([1, "false"]);
  });

  test("takes no text while it is disabled", async () => {
    const { page, field, type, markdown } = await openField();
    await page.getByRole("button", { name: "Disable" }).click();
    await field.click({ force: true });
    await type("word");
    expect(await markdown()).toBe("");
  });
});

describe("a text that the owner puts in", () => {
  test("reports no change, and undoing brings back nothing that stood there before", async () => {
    const { type, keys, put, field, markdown, changes, blank } = await openField();
    await type("typed and cut");
    await keys("Control+a", "Delete");
    const before = await changes();
    // The field is empty already, but its undo history still holds the typed words. Putting an
    // empty text must clear that history too, or Control+z would bring them back.
    await put("");
    await keys("Control+z", "Control+z");
    expect([await field.textContent(), await changes(), await blank()]).toEqual(["", before, "true"]);
    await put("> draft\n**b**");
    await keys("Control+End");
    await type("!");
    expect(await markdown()).toBe("> draft\n**b!**");
    // The first undo takes away the "!", the second finds nothing left. If the put text were a
    // step in the history, the draft would vanish here.
    await keys("Control+z", "Control+z");
    expect(await markdown()).toBe("> draft\n**b**");
  });
});

describe("the clipboard", () => {
  test.each([
    ["joins a line to the one at the caret", "a|c", "**b**", "a**b**c"],
    ["joins the first and last of several lines", "a|c", "1\n> q\n2", "a1\n> q\n2c"],
    ["keeps a code block whole", "a|c", "```js\nx\ny\n```", "a\n```js\nx\ny\n```\nc"],
    ["leaves no empty line behind a block", "> a|\n> c", "```\nx\n```", "> a\n```\nx\n```\n> c"],
    ["keeps a pasted empty line", "a|", "b\n", "ab\n"],
  ])("%s", async (_, text, pasted, expected) => {
    const { page, put, keys, markdown } = await openField();
    await put(text.replace("|", ""));
    // The caret goes behind the first letter whatever the sample says, so the bar in a sample has
    // to stand right there.
    await keys("Control+Home", "ArrowRight");
    await paste(page, pasted);
    expect(await markdown()).toBe(expected);
  });

  test("gives a quote only what the message can keep there", async () => {
    const { page, type, markdown } = await openField();
    await type("> q");
    // The first pasted line joins "q" in its quote. A quote can hold nothing but paragraphs, so
    // the code block splits away from it and "s" ends up in a quote of its own.
    await paste(page, "r\n```\nx\n```\n> s");
    expect(await markdown()).toBe("> qr\n```\nx\n```\n> s");
  });

  test("is markdown, but raw text within a code block, both ways", async () => {
    const { page, type, keys, put, markdown } = await openField();
    await type("**word** ls *");
    await keys("Control+a");
    expect(await copied(page)).toBe("**word** ls *");
    await put("```\nab\n```");
    await keys("Control+End");
    // In a code block the stars and the backslash stay as they are, and just the line ending is
    // changed, from CR LF to LF.
    await paste(page, "**x**\r\n\\*y");
    expect(await markdown()).toBe("```\nab**x**\n\\*y\n```");
    await keys("Shift+Home");
    expect(await copied(page)).toBe("\\*y");
  });

  test("keeps the words of a mention that comes without its person, and what it copied itself as it was", async () => {
    const { page, put, keys, markdown } = await openField();
    // The plain text is empty here, so the words come from the rich form. The span names no
    // person, and thus its words stay as ordinary text instead of becoming a pill.
    await paste(page, "", 'hi <span data-pill="Member">@Ann</span>!');
    expect(await markdown()).toBe("hi @Ann!");
    const written = `2\\*3 \\\\\\* **b** ||p ${ADA}|| \`x*y\` z`;
    await put(written);
    await keys("Control+a");
    await paste(page, await copied(page));
    await keys("!");
    expect(await markdown()).toBe(`${written}!`);
    await put("```\na*b*c\n```");
    await keys("Control+End", "Shift+Home");
    // Text copied from code is remembered as plain lines. Pasted outside of code, a*b*c therefore
    // keeps its stars as signs, written with backslashes, and doesn't turn into italics.
    const code = await copied(page);
    await put("");
    await paste(page, code);
    expect(await markdown(), "out of a code block").toBe("a\\*b\\*c");
    await keys("Control+a");
    const text = await copied(page);
    await put("```\n```");
    // The other way round, the words of the remembered document go in, not its markdown, so no
    // backslash reaches the code.
    await paste(page, text);
    expect(await markdown(), "into one").toBe("```\na*b*c\n```");
  });

  test("is a step of its own to undo, however fast the reader types on", async () => {
    const { page, type, keys, markdown } = await openField();
    await paste(page, "pasted");
    await type(" and typed");
    // Steps made in quick succession are normally undone together. The paste closes the undo group
    // before and after itself, so one undo removes " and typed" and leaves the pasted word.
    await keys("Control+z");
    expect(await markdown()).toBe("pasted");
  });

  test("and a dropped text take the same road", async () => {
    const { field, type, markdown } = await openField();
    await type("a");
    await field.evaluate((element) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.setData("text/plain", "**b**");
      dataTransfer.setData("text/html", "<i>b</i>");
      const { right, top } = element.getBoundingClientRect();
      // A drop lands at the pointer's place, not at the caret. This point lies near the right edge
      // on the first line, so the text falls behind the "a".
      const place = { clientX: right - 4, clientY: top + 8, bubbles: true, cancelable: true };
      element.dispatchEvent(new DragEvent("drop", { dataTransfer, ...place }));
    });
    expect(await markdown()).toBe("a**b**");
  });
});

describe("the completion card", () => {
  test("puts the lit row in place of what was typed, and names it while the focus stays", async () => {
    const { page, field, type, keys, markdown, sent, card } = await openField();
    await type("hi @a");
    await hasCard(page);
    const lit = () =>
      field.evaluate((element) => {
        // The focus never leaves the field, which names the lit row by its id. Without a card the
        // attribute is missing, no element has an empty id, and the result is undefined.
        const row = document.getElementById(element.getAttribute("aria-activedescendant") ?? "");
        return row?.textContent;
      });
    expect(await lit()).toContain("Ada Lovelace");
    await keys("ArrowDown");
    expect(await lit()).toContain("Annie Jump Cannon");
    await keys("ArrowUp", "Enter");
    expect(await markdown()).toBe(`hi ${ADA} `);
    await keys("Control+z");
    expect(await markdown(), "only the pick is undone").toBe("hi @a");
    await hasCard(page);
    await keys("Enter");
    await type("#gard");
    await hasCard(page);
    await card.getByRole("button", { name: "gardening" }).click();
    await type("!");
    expect(await markdown()).toBe(`hi ${ADA} [gardening](https://matrix.to/#/!gardening:talvero.test) !`);
    expect(await lit()).toBeUndefined();
    expect(await sent()).toEqual([]);
  });

  test("goes on from a command to its person", async () => {
    const { page, type, keys, markdown, sent, card } = await openField();
    await type("/ki");
    await hasCard(page);
    await page.keyboard.down("Enter");
    await card.getByText("Grace Hopper").waitFor();
    expect(await markdown()).toBe("/kick ");
    // A second down without an up in between arrives as a repeat of the held key. By now the card
    // lists people, and a repeat that acted would pick one of them unasked.
    await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    expect(await markdown(), "a held key picks once").toBe("/kick ");
    await keys("Tab");
    expect(await markdown()).toBe(`/kick ${ADA} `);
    await page.keyboard.down("Enter");
    await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    expect(await sent(), "and sends once").toEqual([`/kick ${ADA} `]);
  });

  test("makes an early Enter wait for its rows, and never sends it", async () => {
    const { page, type, keys, markdown, sent } = await openField();
    await type("@a");
    await hasCard(page);
    await page.evaluate(() => {
      const gate = window as unknown as { completionsHeld?: Promise<void>; letGo: () => void };
      // Holds back the rows asked for from now on until letGo is called. The card goes on showing
      // the rows of "a", in which Ada is lit, so a pick from them would insert the wrong person.
      gate.completionsHeld = new Promise((resolve) => {
        gate.letGo = resolve;
      });
    });
    await type("nn");
    await keys("Enter");
    expect(await markdown()).toBe("@ann");
    await page.evaluate(() => (window as unknown as { letGo: () => void }).letGo());
    await page.getByText("@Annie Jump Cannon").waitFor();
    expect(await markdown()).toContain("[Annie Jump Cannon]");
    expect(await sent()).toEqual([]);
  });

  test("is closed by the first Escape; the second one reaches the page", async () => {
    const { page, type, keys, card } = await openField();
    await page.evaluate(() =>
      window.addEventListener("keydown", ({ key }) => {
        document.title = key;
      }),
    );
    await type("@");
    await hasCard(page);
    await page.keyboard.down("Escape");
    // Still the same held Escape. The title stays "@", the last key that the page saw, so neither
    // the press that closed the card nor its repeat got through.
    await page.keyboard.down("Escape");
    await page.keyboard.up("Escape");
    expect([await card.count(), await page.title()]).toEqual([0, "@"]);
    // Typing on in the closed stretch must not open the card again. It also sets the title to "a",
    // so that the "Escape" expected below has to come from the new press.
    await type("a");
    expect(await card.count()).toBe(0);
    await keys("Escape");
    expect(await page.title()).toBe("Escape");
  });

  test("counts a pill as one letter, which a single key takes away", async () => {
    const { page, type, keys, markdown } = await openField();
    await page.getByRole("button", { name: "Mention" }).click();
    await type("@gra");
    await hasCard(page);
    await keys("Enter");
    expect(await markdown()).toMatch(/^\[Ada Lovelace\]\(\S+\) \[Grace Hopper\]\(\S+\) $/);
    // One press removes the space that the pick added, the other the whole pill. Were a pill
    // several letters long, part of Grace's name would remain.
    await keys("Backspace", "Backspace");
    expect(await markdown()).toMatch(/^\[Ada Lovelace\]\(\S+\) $/);
  });
});

describe("the formatting bar", () => {
  test("formats the selected text, and the selection and the focus stay", async () => {
    const { type, keys, markdown, bar } = await openField();
    await type("one two");
    expect(await bar.count()).toBe(0);
    await keys("Control+Shift+ArrowLeft");
    // Bold is switched on and off again around Spoiler, so just the spoiler and the strike remain.
    // Four clicks in a row work on "two" only if every click leaves the selection alone.
    for (const format of ["Bold", "Spoiler", "Bold", "Strikethrough"]) {
      await bar.getByRole("button", { name: format }).click();
    }
    expect(await markdown()).toBe("one ~~||two||~~");
    await type("2");
    expect(await bar.count()).toBe(0);
    expect(await markdown()).toContain("one ");
  });

  test("makes inline code of a word, and one code block of several lines", async () => {
    const { put, keys, markdown, bar } = await openField();
    const code = bar.getByRole("button", { name: "Code" });
    await put("word");
    await keys("Control+a");
    await code.click();
    expect(await markdown()).toBe("`word`");
    await put(`a **b**\n${ADA}!`);
    await keys("Control+a");
    await code.click();
    expect(await markdown()).toBe("```\na b\n@Ada Lovelace!\n```");
    // The way back gives lines of plain text: the bold and the mention were turned into bare words
    // when the block was made, and don't return.
    await code.click();
    expect(await markdown()).toBe("a b\n@Ada Lovelace!");
  });

  test.each([
    ["a `b` **c**", "||a b **c**||"],
    ["```js\na\nb\n```", "||a||\n||b||"],
  ])("covers code with the rest, and lets no code uncover it: %j", async (text, covered) => {
    const { put, keys, markdown, bar } = await openField();
    await put(text);
    await keys("Control+a");
    await bar.getByRole("button", { name: "Spoiler" }).click();
    const written = await markdown();
    // Covered text can't become code, so this click has to leave the markdown exactly as it was
    // after the first one.
    await bar.getByRole("button", { name: "Code" }).click();
    expect([written, await markdown()]).toEqual([covered, covered]);
  });

  test("keeps covered words covered that come into code", async () => {
    const { page, put, keys, type, markdown } = await openField();
    await put("||a||");
    await keys("Home");
    await type("``` ");
    expect(await markdown(), "a fence before them").toBe("||a||");
    await put("```\nb\nc\n```\n||a||");
    // Backspace at the start of the covered line joins it to the code block above. Code can't hold
    // a spoiler, so the block turns into ordinary lines and the cover stays.
    await keys("Control+End", "Home", "Backspace");
    await type("!");
    expect(await markdown(), "a line joined to it").toBe("b\nc!||a||");
    await keys("End", "Shift+ArrowLeft");
    const spoiler = await copied(page);
    await put("```\nb\n```");
    await keys("Control+Home");
    // The caret is in code, where a paste normally goes in as raw text. The remembered document
    // holds a spoiler, so it is inserted as a document and the block gives way.
    await paste(page, spoiler);
    expect(await markdown(), "a paste").toBe("||a||b");
  });

  test("ends code by Backspace at its start, line by line", async () => {
    const { put, keys, type, markdown } = await openField();
    await put("```js\na\nb\n```");
    // The caret stands before "a", the first letter of the code. A single Backspace there turns
    // the whole block into lines and deletes no letter, as the "!" typed next shows.
    await keys("Control+Home", "Backspace");
    await type("!");
    expect(await markdown()).toBe("!a\nb");
  });

  test("takes lines out of their quote before they become code", async () => {
    const { put, keys, markdown, bar } = await openField();
    await put("> 1\n> 2\n> 3\n> 4");
    await keys("Control+End", "ArrowUp", "Shift+ArrowUp");
    await bar.getByRole("button", { name: "Code" }).click();
    expect(await markdown()).toBe("> 1\n```\n2\n3\n```\n> 4");
  });

  test("quotes the lines that are not quoted yet with those that are", async () => {
    const { put, keys, markdown, bar } = await openField();
    await put("> 1\n> 2\n3\n4");
    await keys("Control+Home", "ArrowDown", "Shift+ArrowDown", "Shift+End");
    await bar.getByRole("button", { name: "Quote" }).click();
    expect(await markdown()).toBe("> 1\n> 2\n> 3\n4");
  });

  test("quotes lines and takes the quote off", async () => {
    const { put, keys, markdown, bar } = await openField();
    await put("1\n2");
    await keys("Control+a");
    await bar.getByRole("button", { name: "Quote" }).click();
    expect(await markdown()).toBe("> 1\n> 2");
    await bar.getByRole("button", { name: "Quote" }).click();
    expect(await markdown()).toBe("1\n2");
  });
});

test("the reader's setting draws emoji and mentions as they will be sent, or plainly", async () => {
  const { page, field, put, changes } = await openField();
  await put(`😄 ${ADA} \`😄\``);
  const before = await changes();
  const look = () =>
    field.evaluate((element) => [
      element.querySelectorAll("[data-emoji]").length,
      element.querySelectorAll("[data-plain]").length,
    ]);
  // Two emoji are in the text but one is marked, as the other stands in inline code. With the
  // preview off the emoji mark goes and the pill is marked as plain instead.
  expect(await look()).toEqual([1, 0]);
  const scrolls = await field.evaluate((element) => {
    const area = element.closest("[data-bar]");
    // A missing area counts as scrolling, so the test fails rather than passing without having
    // measured anything.
    return !area || area.scrollHeight > area.clientHeight;
  });
  expect(scrolls, "an emoji keeps to its line").toBe(false);
  await page.getByRole("button", { name: "Preview" }).click();
  expect(await look()).toEqual([0, 1]);
  // Switching the preview redraws the field but leaves the document alone, so the owner must hear
  // of no change.
  expect(await changes()).toBe(before);
});
