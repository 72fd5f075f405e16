/*
 * Checks, in a real page, the change from the plain message box to the rich editor. Each test
 * holds back the editor's script, types into the box that is there already, and then mostly lets
 * the script through to see what became of text, caret and focus. The script stays held until
 * `bringEditor` is called, so what comes before that call runs without the editor.
 */
import type { Page, Route } from "playwright-core";
import { expect, test } from "vitest";
import { builtPages } from "../../../testing/built-page.ts";
import type { ScriptedCore } from "../../../testing/scripted-core.ts";
import { livelyAccount, rooms } from "../../../testing/stories.ts";
import { settled } from "../../../testing/test-browser.ts";

const openPage = builtPages();

/** Opens a room whose box has no editor until the returned function lets its script through. */
async function openWithoutEditor(core: ScriptedCore) {
  const { promise: asked, resolve } = Promise.withResolvers<Route>();
  // The handler only hands over the route, which leaves the request hanging. A promise resolves
  // once, so just the first request can be let through later.
  const prepare = (page: Page) => page.route(/\/rich-text-editor-.*\.js$/, resolve);
  const page = await openPage(core, { prepare });
  const box = page.getByRole("textbox", { name: /^Message/ });
  // Keys go to whatever has the focus, so typing must wait for the box to have it.
  await box.and(page.locator(":focus")).waitFor();
  const bringEditor = async (): Promise<void> => {
    await (await asked).fallback();
    await page.locator(".ProseMirror").waitFor();
  };
  return { page, box, bringEditor };
}

test("the editor takes over what was written before it came, with the caret, and moves nothing", async () => {
  const { page, box, bringEditor } = await openWithoutEditor(livelyAccount());
  await page.keyboard.type("one");
  await page.keyboard.press("Shift+Enter");
  await page.keyboard.type("two 👍or");
  // Four presses pass "r", "o", the emoji and the space, so the caret ends right behind "two". The
  // emoji is one step, though two units of the string.
  for (let press = 0; press < 4; press += 1) await page.keyboard.press("ArrowLeft");
  const before = await box.boundingBox();
  await bringEditor();
  expect(await box.boundingBox()).toEqual(before);
  await page.keyboard.type("!");
  expect(await box.locator("p").allInnerTexts()).toEqual(["one", "two! 👍or"]);
  expect(await box.and(page.locator(":focus")).count()).toBe(1);
});

// The keys select "two", select everything, or go to the start of the line; "new" replaces the
// selection or goes in at the caret.
test.each([
  ["Shift+Control+ArrowLeft", "one new"],
  ["Control+a", "new"],
  ["Home", "newone two"],
])("what is typed after the editor has come stands where %s led before", async (keys, expected) => {
  const { page, box, bringEditor } = await openWithoutEditor(livelyAccount());
  await page.keyboard.type("one two");
  await page.keyboard.press(keys);
  await bringEditor();
  await settled(page);
  await page.keyboard.type("new");
  expect(await box.innerText()).toBe(expected);
});

test("a message can be sent before the editor has come", async () => {
  const core = livelyAccount().answers("sendMarkdown", { kind: "Sent" });
  const { page, box, bringEditor } = await openWithoutEditor(core);
  await page.keyboard.type("hello");
  await expect
    .poll(async () => {
      // Each try presses Enter again, yet the list must hold "hello" just once.
      await page.keyboard.press("Enter");
      return core.sent("sendMarkdown").map(([, markdown]) => markdown);
    })
    .toEqual(["hello"]);
  // The single stars stay signs and are sent escaped, while the double ones become a format.
  await page.keyboard.type("5*6*7 (**and**)");
  await bringEditor();
  expect(await box.innerText()).toBe("5*6*7 (and)");
  await page.keyboard.press("Enter");
  await expect.poll(() => core.sent("sendMarkdown").at(-1)?.[1]).toBe("5\\*6\\*7 (**and**)");
});

test("the editor comes also into a box that takes nothing any more", async () => {
  const core = livelyAccount();
  const { page, box, bringEditor } = await openWithoutEditor(core);
  await page.keyboard.type("one");
  core.ends("timeline", { kind: "Failed", message: "gone" }, { roomId: rooms.seedlings.roomId });
  await page.locator('[role="group"][aria-disabled="true"]').waitFor();
  await bringEditor();
  await settled(page);
  expect(await box.innerText()).toBe("one");
});

test("a word that an input method is composing, and the next one at once, are finished before the editor comes", async () => {
  const { page, box, bringEditor } = await openWithoutEditor(livelyAccount());
  // Compositions are driven through the browser's own protocol, which Playwright offers for
  // Chromium only.
  const engine = await page.context().newCDPSession(page);
  await engine.send("Input.imeSetComposition", { text: "にほ", selectionStart: 2, selectionEnd: 2 });
  const script = page.waitForResponse(/\/rich-text-editor-.*\.js$/);
  // Not awaited yet: it ends only when the editor is there, which the open composition has to
  // prevent.
  const isThere = bringEditor();
  await (await script).finished();
  await settled(page);
  await engine.send("Input.imeSetComposition", { text: "にほん", selectionStart: 3, selectionEnd: 3 });
  await engine.send("Input.insertText", { text: "日本" });
  // The second word begins right after the first is finished, leaving the editor no gap to come
  // in.
  await engine.send("Input.imeSetComposition", { text: "ご", selectionStart: 1, selectionEnd: 1 });
  expect(await page.locator(".ProseMirror").count()).toBe(0);
  await engine.send("Input.insertText", { text: "語" });
  await isThere;
  expect((await box.innerText()).trim()).toBe("日本語");
});
