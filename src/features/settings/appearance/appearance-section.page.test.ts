/*
 * Drives the Appearance settings in a real page against a scripted core and a stub bridge. A test
 * first scripts what the core holds or refuses, then opens the page, acts as a reader would, and
 * checks both what is drawn and what was sent. The core and bridge are shared variables renewed
 * before each test, and the helpers read them when called.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, it, vi } from "vitest";
import { defaultLookSettings } from "../../../shared/look/look-settings.ts";
import { tokenValues } from "../../../shared/look/token-values.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { drawnSince, notesDrawings, subjectsOf } from "../../../testing/drawings.ts";
import type { ScriptedCore } from "../../../testing/scripted-core.ts";
import { livelyAccount } from "../../../testing/stories.ts";
import { StubBridge } from "../../../testing/stub-bridge.ts";

const openPage = builtPages();
const LOOK = defaultLookSettings();

let core: ScriptedCore;
let bridge: StubBridge;
// Fresh doubles keep the counts of writes and calls from carrying over between tests.
beforeEach(() => {
  bridge = new StubBridge();
  core = livelyAccount().answers("setSettingFlag", undefined);
});

const settings = (page: Page) => page.getByRole("dialog", { name: "Settings", exact: true });
/**
 * The exact match matters: by default a name also matches as a part of a longer one, in any case.
 */
const button = (page: Page, name: string) => settings(page).getByRole("button", { name, exact: true });
const deviceSwitch = (page: Page) => settings(page).getByRole("switch", { name: "Same as Device Theme" });
const hex = (page: Page) => settings(page).getByRole("textbox", { name: "Accent colour as hex" });
/**
 * Waiting is the assertion here: the test fails if the exact text never becomes visible.
 */
const toast = (page: Page, text: string) => page.getByText(text, { exact: true }).waitFor();
const written = () => core.choicesOf("lookSettings");
/**
 * Lists the pressed swatches of all groups in document order, so theme, accent and icon come in
 * one array. It takes the page as it is and does not wait for a change.
 */
const chosen = (page: Page) =>
  settings(page)
    .locator("[data-swatch][aria-pressed=true]")
    .evaluateAll((all) => all.map((swatch) => swatch.getAttribute("aria-label")));

/**
 * Waits for the user panel before pressing the shortcut, so that the key isn't pressed before the
 * app is drawn. Anything scripted on the core for the start must be set before this call.
 */
async function openAppearance(options = {}): Promise<Page> {
  const page = await openPage(core, { bridge, ...options });
  await page.getByRole("region", { name: "User panel" }).waitFor();
  await page.keyboard.press("Control+,");
  await settings(page).getByRole("navigation").getByRole("button", { name: "Appearance" }).click();
  return page;
}

/** What the settings that make a theme are set to, in order. */
const themeWrites = (): readonly unknown[] => core.sent("setSetting").map(([, value]) => value);

it("follows the device until the reader picks a theme, and shows each choice at once", async () => {
  core.keeps("deviceDarkTheme", "Ash");
  const page = await openAppearance();
  const theme = () => page.evaluate(() => ({ ...document.documentElement.dataset }));
  expect(await chosen(page)).toEqual(["Indigo", "Default"]);
  await deviceSwitch(page).click();
  expect([await theme(), await chosen(page)]).toMatchObject([{ theme: "ash" }, ["Ash", "Indigo", "Default"]]);
  await button(page, "Light").click();
  expect([await theme(), await deviceSwitch(page).getAttribute("aria-checked")]).toMatchObject([
    { theme: "light" },
    "false",
  ]);
  await button(page, "Ember Violet").click();
  // Polled, as the page may take the new theme a moment after the click.
  await vi.waitFor(async () => expect(await theme()).toMatchObject({ theme: "dark", colourTheme: "EMBER_VIOLET" }));
  expect(await chosen(page)).toEqual(["Ember Violet", "Indigo", "Default"]);
  for (const name of ["Ash", "Dark", "Onyx"] as const) {
    const face = await button(page, name)
      .locator("[style]")
      .first()
      .evaluate((element) => element.getAttribute("style"));
    // The cast merely satisfies the parameter's type; the value is the lower-case name of the
    // theme in turn.
    const ground = tokenValues(name.toLowerCase() as "ash").get("--brush-content")?.drawn ?? "";
    // Skips the # and reads three pairs of hex digits: "#1A2B3C" gives "26, 43, 60". A missing
    // token gives "NaN, NaN, NaN" and not an empty string, which any style would contain.
    const rgb = [1, 3, 5].map((at) => Number.parseInt(ground.slice(at, at + 2), 16)).join(", ");
    expect(face, name).toContain(rgb);
  }
  // Holds the values of all setting writes without their names. One click may write more than one:
  // the pick of Ember Violet ends the list with the colour theme and then its "Dark" base.
  await vi.waitFor(() =>
    expect(themeWrites()).toEqual(["None", "Ash", "Ash", "None", "Light", "EMBER_VIOLET", "Dark"]),
  );
});

it("goes back to the theme that the core holds when it refuses one", async () => {
  core.keeps("theme", "Light").refuses("setSetting", "InvalidSetting", "not today");
  const page = await openAppearance();
  await button(page, "Onyx").click();
  await toast(page, "The theme could not be changed: not today.");
  // The swatch is back on the held theme, and accent and icon are untouched by the refusal.
  expect(await chosen(page)).toEqual(["Light", "Indigo", "Default"]);
});

it("keeps a typed accent once it is a colour, and forgets what is none", async () => {
  const page = await openAppearance();
  await hex(page).fill("");
  // Types key by key, unlike fill, so the field meets every unfinished value. The two digits
  // beyond six are not kept.
  await hex(page).pressSequentially("#1abc9cff");
  await hex(page).blur();
  expect([await hex(page).inputValue(), await chosen(page)]).toEqual(["#1ABC9C", ["Teal", "Default"]]);
  // Home and ArrowRight put the caret behind the #, two Deletes take "1A", and the letters make
  // "#feBC9C". If the caret jumped to the end after "f", the "e" would land there instead.
  for (const key of ["Home", "ArrowRight", "Delete", "Delete", "f", "e"]) await hex(page).press(key);
  expect(await hex(page).inputValue(), "the caret stays where letters are changed").toBe("#feBC9C");
  // Leaves an unfinished value in the field; the swatch then replaces it, and the list of written
  // accents shows no trace of it.
  await hex(page).fill("#1");
  await button(page, "Orange").click();
  expect(await hex(page).inputValue()).toBe("#E67E22");
  await vi.waitFor(() => expect(written().map(({ accent }) => accent)).toEqual(["#1ABC9C", "#FEBC9C", "#E67E22"]));
});

/**
 * Answers like the bridge does for an opened file, with a single token in it: a group "radii", key
 * "Radius.Medium" and value 3 give {"tokens":{"radii":{"Radius.Medium":3}}}.
 */
const themeFile = (group: string, key: string, value: unknown) => ({
  outcome: "Opened" as const,
  text: JSON.stringify({ tokens: { [group]: { [key]: value } } }),
});

it("exports a look and takes it back from its file, but none that the app doesn't draw", async () => {
  // Zoom and saturation are set beside the accent to show below that a reset gives back the accent
  // but leaves these two.
  core.keeps("lookSettings", { ...LOOK, accent: "#E91E63", zoom: 110, saturation: 50 });
  const page = await openAppearance();
  await button(page, "Export").click();
  await toast(page, "Theme exported.");
  // Takes the first argument of the first call. The defaults turn a missing call into an empty
  // text, on which the parse below throws.
  const [[text = ""] = []] = bridge.called("saveThemeFile");
  expect(JSON.parse(text).tokens.colourRoles["Role.Accent"].dark).toBe("#E91E63");

  await button(page, "Reset").click();
  await vi.waitFor(() => expect(written()).toEqual([{ ...LOOK, zoom: 110, saturation: 50 }]));
  bridge.answers("openThemeFile", { outcome: "Opened", text });
  await button(page, "Import").click();
  await toast(page, "Theme imported.");
  expect(written().at(-1)).toMatchObject({ accent: "#E91E63", zoom: 110 });

  // Pairs a bad file with the reason the toast must give. 1e300 is still a finite number and
  // survives JSON, so it tests the range and not the type.
  const refusals = [
    [themeFile("colourRoles", "Role.Accent", "red"), "its accent is no #RRGGBB colour"],
    [themeFile("fontSizes", "FontSize.ChatBody", 300), "the chat text size is no number from 12 to 24"],
    [themeFile("radii", "Radius.Medium", 1e300), "the corner roundness is no number from 0 to 2"],
    [{ outcome: "TooLarge" }, "it is larger than 1 MB"],
  ] as const;
  for (const [file, reason] of refusals) {
    bridge.answers("openThemeFile", file);
    await button(page, "Import").click();
    await toast(page, `The theme file was not imported: ${reason}.`);
  }
  // Still just the reset and the good import: none of the four refused files wrote anything.
  expect(written()).toHaveLength(2);
  // The bridge's own reasons, "gone" and "full", must not show: the toasts are matched exactly and
  // hold fixed sentences.
  bridge
    .answers("openThemeFile", { outcome: "Failed", reason: "gone" })
    .answers("saveThemeFile", { outcome: "Failed", reason: "full" });
  await button(page, "Import").click();
  await toast(page, "The theme file could not be read.");
  await button(page, "Export").click();
  await toast(page, "The theme could not be exported.");
});

it("chooses where spoilers show, where a search looks and where rooms stand", async () => {
  const page = await openAppearance();
  const picker = settings(page).getByRole("combobox", { name: "Show spoiler content" });
  await picker.click();
  await page.getByRole("option", { name: "In rooms I moderate" }).click();
  expect(await picker.textContent()).toBe("In rooms I moderate");
  expect(await core.asked("setSetting")).toEqual(["spoilerDisplay", "Moderated"]);
  // A "Store" refusal is told as a failure to save for the next start, while "InvalidSetting"
  // below is told as a change that did not happen, with the core's reason.
  core.refuses("setSetting", "Store");
  const search = settings(page).getByRole("radiogroup", { name: "By default, searching" });
  await search.getByText("Searches only in the selected DM or channel").click();
  await toast(page, "The search setting could not be saved for the next start.");
  expect(await search.getByRole("radio").first().isChecked()).toBe(true);
  core.refuses("setSetting", "InvalidSetting", "not now");
  const rooms = settings(page).getByRole("radiogroup", { name: "Show rooms that are in no space as" });
  await rooms.getByText("Among Direct Messages").click();
  await toast(page, "The Rooms Outside Spaces setting could not be changed: not now.");
  expect(await rooms.getByRole("radio").first().isChecked()).toBe(true);
});

it("asks for one sheet for a new look and draws no message anew, but those whose parts a switch hides", async () => {
  const page = await openAppearance({ prepare: notesDrawings });
  // Counts drawings of messages since the last look, so reading it also starts a new count.
  const messages = async (): Promise<number> => subjectsOf(await drawnSince(page), "item", "mosaic").length;
  const sheets = core.sent("lookSheet").length;
  // Proves that the counter sees messages at all; without this, the zeros below would mean
  // nothing. The poll then waits until the page has settled.
  expect(await messages()).toBeGreaterThan(0);
  await expect.poll(messages).toBe(0);
  await button(page, "Magenta").click();
  await vi.waitFor(() => expect(core.sent("lookSheet")).toHaveLength(sheets + 1));
  // One click on an accent makes one write and one sheet request, and no message is drawn again.
  expect([await messages(), written().length, core.sent("lookSheet").length]).toEqual([0, 1, sheets + 1]);
  // The opposite case: hiding reactions changes what a message consists of, so messages must be
  // drawn anew.
  await settings(page).getByRole("switch", { name: "Show emoji reactions on messages" }).click();
  expect(await messages()).toBeGreaterThan(0);
});
