/*
 * Opens the Accessibility settings of the built page and works their sliders, switches and radios
 * as a reader would. A scripted core, made anew for every test, records each look that is written,
 * and the tests compare that record with what the page shows. Refusals and stored values are
 * scripted before the page opens, because it reads its settings from there. Drawings are noted
 * from the start, so that needless ones can be found.
 */
import type { Locator, Page } from "playwright-core";
import sharp from "sharp";
import { beforeEach, expect, it, vi } from "vitest";
import { defaultLookSettings } from "../../../shared/look/look-settings.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { drawnSince, notesDrawings, subjectsOf } from "../../../testing/drawings.ts";
import type { ScriptedCore } from "../../../testing/scripted-core.ts";
import { livelyAccount } from "../../../testing/stories.ts";

const openPage = builtPages();
const LOOK = defaultLookSettings();

let core: ScriptedCore;
beforeEach(() => {
  // By default a changed switch is accepted; the test of a refusal replaces this answer before it
  // opens the page.
  core = livelyAccount().answers("setSettingFlag", undefined);
});

const settings = (page: Page) => page.getByRole("dialog", { name: "Settings", exact: true });
const slider = (page: Page, name: string) => settings(page).getByRole("slider", { name });
const toggle = (page: Page, name: string) => settings(page).getByRole("switch", { name, exact: true });
const preview = (page: Page) => settings(page).locator("ol[inert]");
/**
 * Each entry is a whole look, not just the value that changed, in the order of writing.
 */
const written = () => core.choicesOf("lookSettings");

async function openAccessibility(): Promise<Page> {
  const page = await openPage(core, { prepare: notesDrawings });
  // The shortcut is pressed only once the app is drawn, since before that nothing might be
  // listening for it.
  await page.getByRole("region", { name: "User panel" }).waitFor();
  await page.keyboard.press("Control+,");
  await settings(page).getByRole("navigation").getByRole("button", { name: "Accessibility" }).click();
  return page;
}

/** Moves the pointer over the marks with the given numbers. */
async function moveOver(page: Page, thumb: Locator, marks: readonly number[]): Promise<void> {
  // The thumb's parent is the track. A mark's share of its width follows from the slider's range:
  // on a scale from 12 to 24, mark 18 would lie at 0.5.
  const box = await thumb.locator("..").boundingBox();
  const [first = 0, last = 0] = await Promise.all(
    ["aria-valuemin", "aria-valuemax"].map(async (name) => Number(await thumb.getAttribute(name))),
  );
  for (const mark of marks) {
    const share = (mark - first) / (last - first);
    // Each mark is passed twice, one pixel to its right and well below the track, then one pixel
    // to its left. The slider has to round to the nearest mark and keep following a pointer that
    // has left it.
    await page.mouse.move((box?.x ?? 0) + share * (box?.width ?? 0) + 1, (box?.y ?? 0) + 90);
    await page.mouse.move((box?.x ?? 0) + share * (box?.width ?? 0) - 1, box?.y ?? 0);
  }
}

/** Presses the thumb and moves it over marks, without letting go. */
async function drag(page: Page, thumb: Locator, marks: readonly number[]): Promise<void> {
  // The caller has to end the drag, by letting go or by `pointercancel`.
  await thumb.hover();
  await page.mouse.down();
  await moveOver(page, thumb, marks);
}

it("writes the text size at every mark that a drag reaches, and the zoom once it ends", async () => {
  const page = await openAccessibility();
  const text = slider(page, "Text size in chat");
  await drag(page, text, [18, 20, 24]);
  await page.mouse.up();
  // Two moves at each mark, but one write: a mark is written when it is reached, not at every
  // move.
  await vi.waitFor(() => expect(written().map(({ fontSize }) => fontSize)).toEqual([18, 20, 24]));
  const size = () =>
    preview(page)
      .getByText("what happened to all the beans")
      .evaluate((words) => getComputedStyle(words).fontSize);
  await vi.waitFor(async () => expect(await size()).toBe("24px"));

  const zoom = slider(page, "Zoom level");
  await drag(page, zoom, [110, 125, 150]);
  // The zoom already shows 150 while the three writes are still those of the text size.
  expect([await zoom.getAttribute("aria-valuetext"), written()]).toMatchObject(["150", { length: 3 }]);
  // Reading the drawings here sets aside those made so far, so the next reading covers only the
  // move within the same mark.
  await drawnSince(page);
  await moveOver(page, zoom, [150]);
  expect(subjectsOf(await drawnSince(page), "marks"), "the pointer stayed at its mark").toEqual([]);
  await page.mouse.up();
  // Letting go writes the zoom once, together with the text size chosen before it.
  await vi.waitFor(() => expect(written().at(-1)).toEqual({ ...LOOK, fontSize: 24, zoom: 150 }));
  expect(written()).toHaveLength(4);

  await drag(page, zoom, [50]);
  // A cancelled drag is given up: the zoom goes back from 50 to 150, and the mouse button released
  // afterwards writes nothing.
  await zoom.dispatchEvent("pointercancel");
  await page.mouse.up();
  expect([await zoom.getAttribute("aria-valuetext"), written()]).toMatchObject(["150", { length: 4 }]);
});

it("steps by the keys along a slider, and leaves those that scroll the pane", async () => {
  // 84 lies between two marks. The slider shows the nearest, 80%, and the first step leads from
  // there to 90.
  core.keeps("lookSettings", { ...LOOK, saturation: 84 });
  const page = await openAccessibility();
  const saturation = slider(page, "Saturation");
  await saturation.focus();
  expect(await saturation.getAttribute("aria-valuetext")).toBe("80%");
  for (const key of ["ArrowRight", "PageUp", "ArrowRight", "ArrowUp", "End", "PageDown"])
    await page.keyboard.press(key);
  // Three of the six keys write nothing.
  await vi.waitFor(() => expect(written().map((look) => look.saturation)).toEqual([90, 100, 90]));
  await settings(page).getByRole("button", { name: "Next mark" }).last().dispatchEvent("click");
  await vi.waitFor(() => expect(written().at(-1)?.saturation).toBe(100));
});

it("shows made-up messages as they will look, which take no input", async () => {
  const page = await openAccessibility();
  await preview(page).getByText("https://").waitFor();
  const rows = () => preview(page).locator("li").allInnerTexts();
  const before = await rows();
  expect(before[0]).toMatch(/Mara Lind\s+Today at .*\s+what happened to all the beans\s+🫘\s+3\s+👀\s+1$/);
  await settings(page).getByRole("radio", { name: "Compact" }).last().check({ force: true });
  await vi.waitFor(async () => expect(await preview(page).getAttribute("data-display")).toBe("Compact"));
  // The words of the row change too, not only the attribute on the list.
  expect((await rows())[0]).not.toBe(before[0]);
  await vi.waitFor(() => expect(written()).toEqual([{ ...LOOK, messageDisplay: "Compact" }]));
});

it("takes no press for what has not been read", async () => {
  // Both reads fail before anything is shown. The switch is then drawn as off and disabled, and
  // the sliders, which need their marks, are not drawn at all.
  core.refuses("settingFlag", "Failed").refuses("lookMarks", "Failed");
  const page = await openAccessibility();
  await settings(page).getByRole("radio").first().waitFor();
  const motion = toggle(page, "Sync with computer setting");
  expect([await motion.isDisabled(), await motion.getAttribute("aria-checked")]).toEqual([true, "false"]);
  expect(await settings(page).getByRole("slider").count()).toBe(0);
});

it("puts a refused switch back and tells why", async () => {
  core.refuses("setSettingFlag", "InvalidSetting", "no such thing");
  const page = await openAccessibility();
  const motion = toggle(page, "Sync with computer setting");
  await motion.click();
  await page.getByText("The Accessibility setting could not be changed: no such thing.", { exact: true }).waitFor();
  // The switch was on before the press, so "true" means that it has gone back.
  expect(await motion.getAttribute("aria-checked")).toBe("true");
});

it("leads to the settings of the app's look", async () => {
  const page = await openAccessibility();
  await settings(page).getByRole("button", { name: "Appearance" }).last().click();
  await settings(page).getByRole("heading", { level: 1, name: "Appearance" }).waitFor();
});

it("keeps what the keyboard reaches clear of the preview", async () => {
  const page = await openAccessibility();
  await slider(page, "Saturation").focus();
  const name = () => page.evaluate(() => document.activeElement?.getAttribute("aria-label"));
  const isCovered = () =>
    page.evaluate(() => {
      const { x = 0, y = 0, width = 0, height = 0 } = document.activeElement?.getBoundingClientRect() ?? {};
      // Looks up what lies at the middle of the focused element. A point outside the window finds
      // no element, and `undefined !== null` then counts as covered, so a stop that was not
      // scrolled into view fails as well.
      return document.elementFromPoint(x + width / 2, y + height / 2)?.closest("[inert]") !== null;
    });
  // Walks backwards from the saturation to the text size and checks every stop on the way, the
  // last one included.
  while ((await name()) !== "Text size in chat") {
    await page.keyboard.press("Shift+Tab");
    expect(await isCovered(), (await name()) ?? "").toBe(false);
  }
});

it("tells switches, sliders and what is chosen apart from their ground under the system's forced colours", async () => {
  // Only this flag is on, which gives one switch of each state to compare.
  core.answers("settingFlag", (flag) => flag === "SyncContrast");
  const page = await openAccessibility();
  await page.emulateMedia({ forcedColors: "active" });
  const fill = (element: Locator) => element.evaluate((drawn) => getComputedStyle(drawn).backgroundColor);
  const [on, off] = [toggle(page, "Sync contrast settings"), toggle(page, "Show on/off indicators")];
  await vi.waitFor(async () => expect(await fill(on)).not.toBe(await fill(off)));
  const tick = settings(page).locator("[data-slider-marks] > span").first();
  expect(await fill(tick)).not.toBe(await fill(off));
  /** The colour in the middle of a choice's ring. */
  const middle = async (choice: string) => {
    const ring = settings(page).locator(`[data-radio-ring=${choice}]`).first();
    // One pixel is compared, because the edges of two rings could differ even where their middles
    // look alike.
    return sharp(await ring.screenshot())
      .extract({ left: 11, top: 11, width: 1, height: 1 })
      .raw()
      .toBuffer();
  };
  expect(await middle("Chosen")).not.toEqual(await middle("Unchosen"));
});
