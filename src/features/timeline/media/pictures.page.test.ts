/*
 * Runs the built page in a browser against a core with prepared answers, and checks how the
 * timeline draws pictures, mosaics and GIFs. Each test makes messages with withMedia, puts them
 * into a room with roomOf, opens the page and then looks at boxes, colours or the requests that
 * the core got. What comes later is waited for or polled, since pictures load and stills are
 * decoded in their own time.
 */
import type { Locator, Page } from "playwright-core";
import sharp from "sharp";
import { expect, test } from "vitest";
import type { MediaInfo, MessageItem } from "../../../shared/core-port/messages.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { colourGif, colourPicture } from "../../../testing/pictures.ts";
import { message, reaction } from "../../../testing/records.ts";
import { livelyAccount, people } from "../../../testing/stories.ts";

const open = builtPages();

/**
 * A picture that tells no size unless the test gives one, so it is drawn in the whole bound of 400
 * by 300.
 */
const withMedia = (media: Partial<MediaInfo>, more: Partial<MessageItem> = {}): MessageItem =>
  message(people.priya, "", { rich: [], media: { kind: "Image", filename: "roof.png", ...media }, ...more });
const roomOf = (...values: MessageItem[]) => livelyAccount().starts("timeline", [{ kind: "Reset", values }]);
/**
 * Both conditions must hold for the same element: it has the name, and its picture has come.
 */
const loaded = (page: Page, name: string) => page.getByRole("img", { name }).and(page.locator("[data-picture=Loaded]"));
/**
 * An element that isn't drawn has no box and gives two undefined values, which fail the comparison
 * with numbers.
 */
const sizeOf = async (element: Locator) => {
  const { width, height } = (await element.boundingBox()) ?? {};
  return [width, height];
};

/** The colour in the middle of what is drawn. */
async function colourOf(element: Locator): Promise<string> {
  const picture = sharp(await element.screenshot());
  const { width, height } = await picture.metadata();
  const middle = { left: Math.floor(width / 2), top: Math.floor(height / 2), width: 1, height: 1 };
  const [red = 0, green = 0, blue = 0] = await picture.extract(middle).raw().toBuffer();
  // Each part becomes 0 or 1, so that small shifts from scaling or from the GIF's palette don't
  // matter: red is 100, lime 010 and blue 001.
  return [red, green, blue].map((part) => (part > 127 ? "1" : "0")).join("");
}

test("a room with many pictures asks for those near the view alone, each in the size in which it is drawn", async () => {
  // Enough rows to reach far beyond the view. Each is 800 by 600, which fits the bound at half its
  // size.
  const many = Array.from({ length: 60 }, (_, index) =>
    withMedia({ filename: `${index}.png`, width: 800, height: 600 }),
  );
  const core = roomOf(...many).answers("timelinePicture", await colourPicture(400, 300, "#0f0"));
  const page = await open(core);
  // The last one is waited for, as the room opens at its end.
  await loaded(page, "59.png").waitFor();
  // Above the view, and there before its reader is.
  await loaded(page, "56.png").waitFor({ state: "attached" });
  const asked = core.sent("timelinePicture");
  expect(asked.map(([, itemId]) => itemId)).toContain(many.at(-1)?.itemId);
  expect(asked.length).toBeLessThan(12);
  // A set, so that a single request in another size would show as a second entry.
  expect(new Set(asked.map(([, , width, height]) => `${width}x${height}`))).toEqual(new Set(["400x300"]));
});

test("a picture's box has its size from the start, whatever the message says and whether or not it comes", async () => {
  const core = roomOf(
    withMedia({ filename: "none.png", width: 1000, height: 500 }),
    withMedia({ filename: "unsized.png" }),
    withMedia({ filename: "line.png", width: 100_000, height: 1 }),
    withMedia({ filename: "wave", kind: "Sticker", width: 512, height: 512 }),
    withMedia({ filename: "film.mp4", kind: "Video" }),
  ).refuses("timelinePicture", "NotFound");
  const page = await open(core);
  await page.getByRole("img", { name: "none.png" }).and(page.locator("[data-picture=Failed]")).waitFor();
  // The core refuses the pictures, so these sizes come from the messages alone. The line would be
  // less than a pixel high and is raised to 400 / 8 = 50; the sticker has a bound of its own, 160
  // by 160.
  const names = ["none.png", "unsized.png", "line.png", "wave"];
  expect(await Promise.all(names.map((name) => sizeOf(page.getByRole("img", { name }))))).toEqual([
    [400, 200],
    [400, 300],
    [400, 50],
    [160, 160],
  ]);
  // Where there is room for it, but not under a film's button.
  await expect.poll(() => page.getByText("This picture cannot be shown.").filter({ visible: true }).count()).toBe(3);
});

test("pictures sent one after another are one mosaic, in which each keeps its reactions and its menu", async () => {
  // The first begins the run and the others join it. All three can be edited and deleted, so that
  // their menus have those entries.
  const pictures = ["a", "b", "c"].map((name, index) =>
    withMedia({ filename: `${name}.png` }, { joinsMosaic: index > 0, canEdit: true, canDelete: true, isOwn: true }),
  );
  // The reaction is on a picture that has no row of its own, so the click below shows that a tile
  // acts for its own message.
  pictures[1] = { ...(pictures[1] as MessageItem), reactions: [reaction("👍", [people.jonas])] };
  const core = roomOf(...pictures)
    .answers("timelinePicture", await colourPicture(40, 30, "#0f0"))
    .answers("react", true)
    .answers("editTextOf", "");
  // Wide enough for the mosaic to be drawn in its full 550 pixels.
  const page = await open(core, { width: 1500 });
  const mosaic = page.getByRole("group", { name: "Pictures" });
  await loaded(page, "c.png").waitFor();
  // The third cell begins at 177 and is 173 high, which makes 350.
  expect(await sizeOf(mosaic)).toEqual([550, 350]);
  expect(await sizeOf(mosaic.getByRole("img", { name: "a.png" }))).toEqual([364, 350]);
  await mosaic.getByRole("button", { name: /^👍 1/ }).click();
  expect((await core.asked("react"))[1]).toBe(pictures[1]?.itemId);

  await page.getByRole("textbox", { name: /^Message/ }).press("Shift+Tab");
  const menuButton = mosaic.getByRole("button", { name: "More: c.png" });
  await expect
    .poll(async () => {
      // One step for each poll, so the number of stops before the button doesn't matter.
      await page.keyboard.press("Tab");
      return menuButton.evaluate((one) => one === document.activeElement);
    })
    .toBe(true);
  await page.keyboard.press("Enter");
  // The menu is closed again before the next one is opened with the pointer.
  await page.getByRole("menu", { name: "Message" }).press("Escape");

  // Its edit box stands with the picture, which leaves the others for it.
  await mosaic.getByRole("img", { name: "b.png" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Edit Message" }).click();
  await page
    .locator("li", { has: page.locator("[data-edit-box]") })
    .getByRole("img", { name: "c.png" })
    .waitFor();
  // Without the second picture the first has nobody to join it. It is drawn alone, in 400 by 300
  // instead of the mosaic's 364 by 350.
  expect(await page.getByRole("img", { name: "a.png" }).boundingBox()).toMatchObject({ width: 400, height: 300 });
});

test("a mosaic's pictures are sharp, and its toolbar acts on the one under the pointer", async () => {
  // Five pictures make a row of three and a row of two, each row 180 pixels high.
  const pictures = ["a", "b", "c", "d", "e"].map((name, index) =>
    withMedia({ filename: `${name}.png`, width: 1600, height: 900 }, { joinsMosaic: index > 0, canDelete: true }),
  );
  const core = roomOf(...pictures).answers("timelinePicture", await colourPicture(40, 30, "#0f0"));
  const page = await open(core, { width: 1500 });
  const mosaic = page.getByRole("group", { name: "Pictures" });
  await loaded(page, "e.png").waitFor();
  // The first cell is about 181 by 180. A picture of 1600 by 900 covers it when it is scaled by
  // 0.2, to 320 by 180.
  const asked = core.sent("timelinePicture").map(([, itemId, ...size]) => [itemId, size]);
  // As high as its box, which cuts its sides away.
  expect(asked).toContainEqual([pictures[0]?.itemId, [320, 180]]);

  const toolbar = page.getByRole("toolbar", { name: "Message actions" });
  // These three have their toolbar in the middle, at the end and at the start: their cells begin
  // about 185, 369 and 0 pixels from the left.
  for (const name of ["b", "c", "d"]) {
    await mosaic.getByRole("img", { name: `${name}.png` }).hover({ position: { x: 90, y: 150 } });
    await expect.poll(() => toolbar.count()).toBe(1);
    // On the way to it the pointer leaves the picture for no other.
    await toolbar.getByRole("button", { name: "More" }).click();
    await page.getByRole("menuitem", { name: "Delete Message" }).click();
    const question = page.getByRole("dialog", { name: "Delete Message" });
    // The question shows the picture that it is about, which tells whether the toolbar acted on
    // the right message.
    await question.getByRole("img", { name: `${name}.png` }).waitFor();
    // Nothing is deleted, so the next round finds the same mosaic.
    await question.getByRole("button", { name: "Cancel" }).click();
  }
});

test("with uploaded pictures off, pictures and films are files, and stickers stay", async () => {
  // File cards are found as groups with the file's name, while the sticker is still an image.
  const core = roomOf(
    withMedia({ filename: "roof.png" }),
    withMedia({ filename: "roof.mp4", kind: "Video" }),
    withMedia({ filename: "wave", kind: "Sticker" }),
  ).answers("settingFlag", (flag) => flag !== "UploadedMedia");
  const page = await open(core);
  await page.getByRole("group", { name: "roof.mp4" }).waitFor();
  await page.getByRole("group", { name: "roof.png" }).waitFor();
  await page.getByRole("img", { name: "wave" }).waitFor();
});

const GIF = { filename: "lamp.gif", mimetype: "image/gif", width: 120, height: 120 };

async function setFocus(page: Page, hasFocus: boolean): Promise<void> {
  // Both the answer of hasFocus and the event are needed: code that asks and code that listens
  // must learn the same.
  await page.evaluate((has) => {
    document.hasFocus = () => has;
    window.dispatchEvent(new Event(has ? "focus" : "blur"));
  }, hasFocus);
}

test("a GIF stops at the picture that it shows when the window loses the focus, and goes on afterwards", async () => {
  // Blue comes after 600 ms and stays for a minute, so the GIF can't move on while the test
  // compares. The first picture is red, so a still that is blue can't be the first one.
  const core = roomOf(withMedia(GIF)).answers(
    "timelinePicture",
    await colourGif(120, { red: 300, lime: 300, blue: 60_000 }),
  );
  const page = await open(core);
  const gif = loaded(page, GIF.filename);
  await expect.poll(() => colourOf(gif)).toBe("001");
  await setFocus(page, false);
  await gif.locator("[data-shows=Frame]").waitFor();
  await gif.getByText("GIF").waitFor();
  // The still has taken the place of the moving picture by now, and must have its colour.
  expect(await colourOf(gif)).toBe("001");
  await setFocus(page, true);
  await gif.locator("[data-shows=Image]").waitFor();
  expect(await gif.getByText("GIF").count()).toBe(0);
});

test("a GIF that is to move under the pointer alone rests on its first picture", async () => {
  // With the setting off, a GIF moves only while it is pointed at, even in an active window.
  const core = roomOf(withMedia(GIF))
    .answers("timelinePicture", await colourGif(120, { red: 300, blue: 300 }))
    .answers("settingFlag", (flag) => flag !== "GifsWhenFocused");
  const page = await open(core);
  const gif = loaded(page, GIF.filename);
  await gif.locator("[data-shows=Frame]").waitFor();
  expect(await colourOf(gif)).toBe("100");
  await gif.hover();
  // Polled, because the canvas with the red still stays until the moving picture has loaded and
  // come to blue.
  await expect.poll(() => colourOf(gif)).not.toBe("100");
  // Away from the GIF, which then goes back to its first picture and not to the one that it had
  // reached.
  await page.mouse.move(5, 5);
  await expect.poll(() => colourOf(gif)).toBe("100");
});
