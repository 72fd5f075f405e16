/*
 * Drives the settings dialog of the built app in a browser page, with a scripted core and a stub
 * bridge behind it. Each test first says what these two answer, then acts as the reader would, by
 * mouse or keyboard, and looks at what the page shows and what the core was sent. An answer has to
 * be set before the step that asks for it. `holds` keeps a request open until the test answers or
 * refuses it, by which late and overtaken answers are played through.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, it, vi } from "vitest";
import { LEAST_SIZE } from "../../composition/main/window-zoom.ts";
import { builtPages } from "../../testing/built-page.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { livelyAccount, people, reconnect, rooms } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";
import { settled } from "../../testing/test-browser.ts";
import { APP_SETTINGS, bySection, SECTION_SUBSECTIONS, USER_SETTINGS } from "./navigation/sections.ts";

const openPage = builtPages();
const NOW = Date.UTC(2026, 5, 1);

/**
 * Both are made anew before each test, so that no answer set in one test reaches the next.
 */
let core: ScriptedCore;
let bridge: StubBridge;
beforeEach(() => {
  core = livelyAccount().starts("ignored", []);
  bridge = new StubBridge();
});

const settings = (page: Page) => page.getByRole("dialog", { name: "Settings", exact: true });
const navigation = (page: Page) => settings(page).getByRole("navigation");
const entry = (page: Page, name: string) => navigation(page).getByRole("button", { name, exact: true });
/**
 * `exact` also minds the case: the account's button is "Sign Out", while the one in the question
 * it opens is "Sign out".
 */
const button = (page: Page, name: string) => settings(page).getByRole("button", { name, exact: true });
const search = (page: Page) => settings(page).getByRole("textbox", { name: "Search settings" });
/**
 * Looks in the whole page and not just in the dialog, as some messages come after the settings
 * have closed.
 */
const toast = (page: Page, text: string) => page.getByText(text, { exact: true }).waitFor();
const toggle = (page: Page, name: string) => settings(page).getByRole("switch", { name, exact: true });
/**
 * Reads the switch once, without waiting for a value. Where the change comes late, the callers
 * repeat it in `vi.waitFor`.
 */
const isOn = async (page: Page, name: string): Promise<boolean> =>
  (await toggle(page, name).getAttribute("aria-checked")) === "true";

/**
 * Opens the settings by their shortcut, and then the section whose navigation entry has this name.
 * Without a name the dialog stays at My Account. The options are spread last, so they can set the
 * window's size or replace the bridge.
 */
async function openSettings(section?: string, options = {}): Promise<Page> {
  const page = await openPage(core, { bridge, ...options });
  // The shortcut is pressed only once the app behind the dialog has been drawn.
  await page.getByRole("region", { name: "User panel" }).waitFor();
  await page.keyboard.press("Control+,");
  await settings(page).waitFor();
  if (section) await entry(page, section).click();
  return page;
}

/** How far the marked element stands under the top of the pane. */
const standsAt = (page: Page, mark: string) =>
  page.evaluate((selector) => {
    const element = document.querySelector(selector);
    const pane = element?.closest("[data-bar]");
    // Rounded, so that parts of a pixel don't make two equal places differ. A mark that is not in
    // the page gives 0, as both tops then count as 0.
    return Math.round((element?.getBoundingClientRect().top ?? 0) - (pane?.getBoundingClientRect().top ?? 0));
  }, mark);

it("finds a setting by a part of its name, and lands on it also when it comes late", async () => {
  const page = await openSettings("System");
  // A section opens unscrolled, so this is where its first heading rests under the top of the
  // pane. Landings and chosen headings are expected at the same distance.
  const restLine = await standsAt(page, "[data-subsection=general]");
  await search(page).fill("LOG");
  // Capitals in the search find words in small letters, and a group without a match loses its
  // heading too.
  expect(await navigation(page).getByRole("heading").allTextContents()).toEqual(["APP SETTINGS"]);
  expect(await settings(page).getByRole("heading", { level: 1 }).textContent(), "stays on show").toBe("System");
  await entry(page, "System").click();
  await vi.waitFor(async () => expect(await standsAt(page, "[data-setting-row=verbose-logging]")).toBe(restLine));
  // What comes late above it moves it, until the reader has scrolled.
  const grow = (height: number) =>
    page.evaluate((to) => {
      // The heading stands above the found row, so its padding pushes the row down just as content
      // that arrives late would.
      const heading = document.querySelector<HTMLElement>("[data-subsection=default-keybinds]");
      if (heading) heading.style.paddingTop = `${to}px`;
    }, height);
  // Growing, shrinking and growing again: each change resizes the content, upon which `measure`
  // lands once more because the pane is still on its landing.
  for (const height of [700, 0, 700]) {
    await grow(height);
    // The row may stand there before the page has seen the change, and the next one would come together with this.
    await settled(page);
    await expect.poll(() => standsAt(page, "[data-setting-row=verbose-logging]")).toBe(restLine);
  }
  // Scrolling up by 40 moves the row 40 down and takes the pane off its landing. `follow` then
  // hands the holding of the view back to the browser's scroll anchoring.
  await page.evaluate(() => document.querySelector("[data-subsection]")?.closest("[data-bar]")?.scrollBy(0, -40));
  await settled(page);
  await grow(0);
  await settled(page);
  // The content above has lost 700 pixels, yet the row still stands 40 under its line: the pane
  // was neither landed again nor left to jump.
  expect(await standsAt(page, "[data-setting-row=verbose-logging]")).toBe(restLine + 40);

  // Escape in a filled search only empties it, which brings both groups back. The dialog closes
  // with the next one.
  await search(page).focus();
  await page.keyboard.press("Escape");
  expect(await search(page).inputValue()).toBe("");
  expect(await navigation(page).getByRole("heading").allTextContents()).toEqual(["USER SETTINGS", "APP SETTINGS"]);
  await page.keyboard.press("Escape");
  await settings(page).waitFor({ state: "detached" });
});

it("draws every heading and setting that its navigation and search lead to, in their order", async () => {
  core.answers("devices", []);
  const page = await openSettings();
  // Gives the attribute's values in document order. The name is passed along as an argument,
  // because the callback runs in the page and can't see the variables out here.
  const marks = (attribute: string) =>
    settings(page)
      .locator(`[${attribute}]`)
      .evaluateAll((all, name) => all.map((one) => one.getAttribute(name)), attribute);
  // The expected anchors come from the same words that the search uses, so a row that is
  // searchable but not drawn fails here.
  const rows = bySection((words) => Object.values(words.rows).map(({ anchor }) => anchor));
  for (const { section, title } of [...USER_SETTINGS, ...APP_SETTINGS]) {
    await entry(page, title).click();
    // Rows may come only after the core has answered, hence the wait. The lists are compared
    // whole: a missing, additional or misplaced row fails as well.
    await vi.waitFor(async () => expect(await marks("data-setting-row"), title).toEqual(rows[section]));
    expect(await marks("data-subsection")).toEqual(SECTION_SUBSECTIONS[section].map(({ id }) => id));
  }
});

it("follows the reader through a section's headings, and brings even the last one to the top", async () => {
  // In the smallest window the most scrolling is needed, and the last heading is the hardest to
  // bring to the top.
  const page = await openSettings("System", LEAST_SIZE);
  const current = () => navigation(page).locator("[aria-current=page]").allTextContents();
  const restLine = await standsAt(page, "[data-subsection=general]");
  // Two entries are marked at once: the section, and under it the subsection that the reader is
  // in.
  expect(await current()).toEqual(["System", "General"]);
  await entry(page, "Advanced").click();
  // The last heading has to reach the very line on which the first one rests, which takes the
  // empty room that the hook adds under the section.
  expect(await standsAt(page, "[data-subsection=advanced]")).toBe(restLine);
  expect(await current()).toEqual(["System", "Advanced"]);
  // The wheel turns what lies under the pointer, so the pointer has to be over the pane first.
  await settings(page).getByText("LOG FOLDER").hover();
  await page.mouse.wheel(0, -200);
  // The wheel call does not wait for the scrolling, so the marked entry is polled until `follow`
  // has seen the new place.
  await vi.waitFor(async () => expect(await current()).toEqual(["System", "Default Keybinds"]));
  await entry(page, "My Account").click();
  expect(await current()).toEqual(["My Account", "Account Status"]);
  // Another section starts from its top, however far the one before was scrolled.
  expect(await standsAt(page, "[data-subsection=account-status]")).toBe(restLine);
});

it("puts the keyboard at what was found or chosen by it: one Tab leads to its switch", async () => {
  const page = await openSettings();
  await search(page).fill("verbose");
  // The dialog still shows My Account here, so Enter changes the section and lands in it at once.
  await entry(page, "System").focus();
  await page.keyboard.press("Enter");
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  // The focus goes to the found row's text and not to its switch, which leaves the switch one Tab
  // away.
  await vi.waitFor(async () => expect(await focused()).toContain("Verbose logging"));
  await page.keyboard.press("Tab");
  const verbose = settings(page).getByRole("switch", { name: "Verbose logging" });
  await expect.poll(() => verbose.evaluate((one) => one === document.activeElement)).toBe(true);

  // With the search empty the subsections are listed again. Choosing one takes the other way to
  // the focus, `choose` instead of a landing, and has to end at the same switch.
  await search(page).fill("");
  await entry(page, "Advanced").focus();
  await page.keyboard.press("Enter");
  await page.keyboard.press("Tab");
  await expect.poll(() => verbose.evaluate((one) => one === document.activeElement)).toBe(true);
});

it("a typed letter draws the navigation alone, and a scroll measures the headings once", async () => {
  const page = await openSettings("System");
  await settings(page).getByText("Edit Message").waitFor();
  // What the section asks the core for redraws it as it comes.
  await settings(page).getByRole("button", { name: "Copy debug information" }).waitFor();
  // Late answers would redraw the pane and be counted as if the typing had caused them, so
  // counting starts only when the page is quiet.
  await settled(page);
  // A handle leaves the counters living in the page, where they go on counting. Each `jsonValue`
  // below reads how they stand at that moment.
  const changes = await page.evaluateHandle(() => {
    const counted = { drawn: 0, measured: 0 };
    const pane = document.querySelector("[data-subsection]")?.closest("[data-bar]");
    if (pane)
      new MutationObserver((list) => (counted.drawn += list.length)).observe(pane, {
        subtree: true,
        childList: true,
        attributes: true,
        characterData: true,
      });
    const measure = Element.prototype.getBoundingClientRect;
    // A plain function and no arrow, because the element asked is in `this`. One heading is enough
    // for the count, since a measurement of the headings asks each of them.
    Element.prototype.getBoundingClientRect = function () {
      if (this.matches("[data-subsection=advanced]")) counted.measured += 1;
      return measure.call(this);
    };
    return counted;
  });
  await search(page).pressSequentially("sys");
  // Three letters change the navigation, but neither a node of the pane nor a measured place.
  expect(await changes.jsonValue()).toEqual({ drawn: 0, measured: 0 });
  await page.evaluate(() => document.querySelector("[data-subsection]")?.closest("[data-bar]")?.scrollBy(0, 30));
  // A scroll runs `follow`, which reads the places of the headings a single time.
  await vi.waitFor(async () => expect((await changes.jsonValue()).measured).toBe(1));
});

it("copies the debug information from the versions, and opens a report with it", async () => {
  core.refuses("openReportConversation", "Network", "no connection");
  const page = await openSettings("System");
  await entry(page, "Talvero 0.1.0 Core 0.1.0 Linux").click();
  await toast(page, "Debug information copied to the clipboard.");
  // From here on the bridge reports failure for both, and each has a message of its own.
  bridge.answers("copyDebugInformation", false).answers("openLogFolder", false);
  await button(page, "Show").click();
  await toast(page, "The log folder could not be opened.");
  // While the opening is held, the failed copy has to be told already. The refusal comes
  // afterwards and is told by itself, with the core's reason at the end.
  const opening = core.holds("openReportConversation");
  await button(page, "Copy debug information").click();
  await toast(page, "The clipboard is in use by another program. Try again.");
  (await opening).refuse("Network", "no connection");
  await toast(page, "The conversation with Talvero Feedback could not be opened: no connection.");
});

it("promises and does no more than to copy where nobody takes reports", async () => {
  core.answers("takesReports", false);
  const page = await openSettings("System");
  await page.getByText("last 200 lines of today's logs. Nothing is sent.").waitFor();
  await button(page, "Copy debug information").click();
  await toast(page, "Debug information copied to the clipboard.");
  // Nothing marks a request that is not made, so the page gets a moment in which it could still
  // have sent one.
  await page.waitForTimeout(100);
  expect(core.sent("openReportConversation")).toEqual([]);
});

it("leaves a reader who has gone on in the settings there when the report opens late", async () => {
  core.answers("devices", DEVICES);
  const page = await openSettings("System");
  // Held, so that the reader can move on to another section and begin to type before the
  // conversation opens.
  const opening = core.holds("openReportConversation");
  await button(page, "Copy debug information").click();
  const { answer } = await opening;
  await entry(page, "Devices").click();
  await button(page, "Rename").first().click();
  await page.keyboard.type("Des");
  answer(rooms.committee.roomId);
  // The report's command has appeared behind the settings, so the late answer has arrived when the
  // last letter is typed.
  await page.getByText("!new-issue").waitFor();
  await page.keyboard.type("k");
  // "Des" from before the answer and "k" from after it are in one field: the report has taken
  // neither the focus nor the dialog.
  expect(await page.getByRole("textbox", { name: "Device Name" }).inputValue()).toBe("Desk");
});

it("leaves a report that is half written as it stands, and loses no other words of its conversation", async () => {
  core.answers("openReportConversation", rooms.seedlings.roomId);
  const page = await openPage(core, { bridge });
  const box = page.getByRole("textbox", { name: "Message #seedlings" });
  const report = async (): Promise<void> => {
    // Counted before the press, so that the wait below is for this report's own request and not
    // for that of an earlier one.
    const asked = core.sent("openReportConversation").length;
    await page.keyboard.press("Control+,");
    await entry(page, "System").click();
    await button(page, "Copy debug information").click();
    await core.asked("openReportConversation", asked + 1);
    await settings(page).waitFor({ state: "detached" });
  };
  await box.click();
  await page.keyboard.type("Hello");
  await report();
  await box.getByText("!new-issue").waitFor();
  // The words that stood there are kept, and the report begins on a line of its own.
  expect(core.sent("keepDraft").at(-1)?.[1]).toBe("Hello\n!new-issue ");
  await box.and(page.locator(":focus")).waitFor();
  await page.keyboard.type("the list jumps");
  await report();
  // Both reports attach their debug information, though the second one finds a report already
  // begun.
  await expect.poll(() => page.getByRole("listitem", { name: /debug information/ }).count()).toBe(2);
  // The second report adds no further "!new-issue" to the one that is being written.
  expect(await box.innerText()).toBe("!new-issue the list jumps");
});

it("signs out and stops ignoring only after a yes", async () => {
  const { kofi, lea } = people;
  // Without the person's card the app has no name to show, so the questions and messages below use
  // the user id.
  core.starts("ignored", [kofi.userId, lea.userId]).refuses("personCard", "Network").refuses("unignore", "Network");
  const page = await openSettings();
  await button(page, "Sign Out").click();
  // Set after the question was asked for, but before the yes, which is when the sign-out is sent.
  core.refuses("signOut", "Network");
  await page.getByRole("dialog", { name: "Sign out" }).getByRole("button", { name: "Sign out" }).click();
  await settings(page).getByRole("alert").getByText("The sign-out failed. The log holds the details.").waitFor();
  await button(page, "Sign Out").click();
  await page.getByRole("dialog", { name: "Sign out" }).waitFor();
  await page.keyboard.press("Escape");
  // Asking again has cleared the message of the failed attempt, though this question was left
  // without an answer.
  expect(await settings(page).getByRole("alert").count()).toBe(0);

  const rows = settings(page).getByRole("list", { name: "Ignored Users" }).getByRole("listitem");
  await rows.last().getByRole("button", { name: "Unignore" }).click();
  await page
    .getByRole("dialog", { name: `Unignore '${lea.userId}'` })
    .getByRole("button", { name: "Unignore" })
    .click();
  await toast(page, `${lea.userId} could not be unignored.`);
  // One request in all: the button in the list only asks, and the yes alone sends it.
  expect(core.sent("unignore")).toEqual([[lea.userId]]);
  // The list follows what the core feeds, and with nobody left it gives way to a sentence.
  core.feeds("ignored", []);
  await settings(page).getByText("You are not ignoring anyone.").waitFor();
});

it("puts no question about the sign-out under the hands of a reader who has gone on", async () => {
  const page = await openSettings();
  // One for each visit to the settings, so that the first can be answered after the reader has
  // left and the second while they wait.
  const [first, second] = [core.holds("hasUnsent"), core.holds("hasUnsent")];
  await button(page, "Sign Out").click();
  const { answer } = await first;
  await page.keyboard.press("Escape");
  const box = page.getByRole("textbox", { name: "Message #seedlings" });
  await box.click();
  await page.keyboard.type("half a sen");
  answer(false);
  // Time for a question to come up, if one wrongly did. It would take the focus and with it the
  // letters typed next.
  await page.waitForTimeout(200);
  await page.keyboard.type("tence");
  expect(await box.innerText()).toBe("half a sentence");

  await page.keyboard.press("Control+,");
  await button(page, "Sign Out").click();
  // The request is on its way and still unanswered when the button is pressed a second time.
  const asked = await second;
  // Whoever presses once more still waits for it.
  await button(page, "Sign Out").click();
  asked.answer(false);
  // The answer still brings the question: the second press has not made the first one count as
  // given up.
  await page.getByRole("dialog", { name: "Sign out" }).waitFor();
});

it("shows notifications on or off as the core has kept it", async () => {
  // The reading is held, which shows the row as it is before its value is known: off, and not to
  // be pressed.
  const reading = core.holds("setting", "desktopNotifications");
  const page = await openSettings("Notifications");
  const name = "Show desktop notifications";
  expect([await isOn(page, name), await toggle(page, name).isDisabled()]).toEqual([false, true]);
  (await reading).answer(true);
  await vi.waitFor(async () => expect(await isOn(page, name)).toBe(true));
  const writing = core.holds("setSetting", "desktopNotifications");
  await toggle(page, name).click();
  const { refuse } = await writing;
  // The write is still open, and the switch shows the old value: this row moves only when the core
  // has kept the change.
  expect(await isOn(page, name)).toBe(true);
  refuse("Store");
  await settings(page).getByRole("alert").getByText("The setting could not be kept.").waitFor();
  core.answers("setSetting", undefined);
  await toggle(page, name).click();
  await vi.waitFor(async () => expect(await isOn(page, name)).toBe(false));
  // The new press has cleared what was said of the one before.
  expect(await settings(page).getByRole("alert").count()).toBe(0);

  // Pressed again before the first press has failed.
  const failing = core.holds("setSetting", "desktopNotifications");
  await toggle(page, name).click();
  const first = await failing;
  // The switch has not moved yet, so this press asks for on, just as the first did.
  await toggle(page, name).click();
  first.refuse("Store");
  await vi.waitFor(async () => expect(await isOn(page, name)).toBe(true));
  // The first write fails after a later one has begun, and `useKeptOrTold` tells of a failure only
  // when it belongs to the latest write.
  expect(await settings(page).getByRole("alert").count()).toBe(0);
});

it("keeps a new recovery key that is made while the reader has left the settings", async () => {
  core.answers("recoveryKeySaved", undefined);
  const page = await openSettings("Encryption");
  const making = core.holds("changeRecoveryKey");
  await button(page, "Change recovery key").click();
  await page.getByRole("button", { name: "Change key" }).click();
  const { answer } = await making;
  await settings(page).getByText("One moment...").waitFor();
  await entry(page, "Devices").click();
  await entry(page, "Encryption").click();
  // The section was drawn anew on the way back, and still knows that a key is being made.
  // Otherwise a second one could be asked for.
  expect(await button(page, "Change recovery key").isDisabled()).toBe(true);
  await page.keyboard.press("Escape");
  await settings(page).waitFor({ state: "detached" });
  // The key arrives with the settings closed, and has to be shown all the same, as the reader must
  // save it.
  answer("EsTc 1234");
  const key = page.getByRole("textbox", { name: "Recovery key", exact: true });
  await key.waitFor();
  expect(await key.inputValue()).toBe("EsTc 1234");
  await page.getByRole("button", { name: "I have saved it" }).click();

  await page.keyboard.press("Control+,");
  await entry(page, "Encryption").click();
  const failing = core.holds("changeRecoveryKey");
  await button(page, "Change recovery key").click();
  await page.getByRole("button", { name: "Change key" }).click();
  const { refuse } = await failing;
  // The reader is in another section when the change fails, so a message inside the Encryption
  // section would not be seen. It comes as a toast.
  await entry(page, "Devices").click();
  refuse("Network");
  await toast(page, "Changing the recovery key failed. The log holds the details.");
});

it("goes on by the keyboard where a new recovery key was asked for", async () => {
  core.answers("changeRecoveryKey", "EsTc 1234").answers("recoveryKeySaved", undefined);
  const page = await openSettings("Encryption");
  await button(page, "Change recovery key").press("Enter");
  // Pressed without naming a button: the question has to open with the focus where Enter says yes.
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "I have saved it" }).press("Enter");
  // When the last dialog has closed, the focus is back on the button from which it all began.
  await button(page, "Change recovery key").and(page.locator(":focus")).waitFor();
});

it("leads from the keys to the notices that tell of a verification", async () => {
  core.starts("recoveryStatus", "Incomplete").starts("encryptionNotice", { verification: { kind: "Unverified" } });
  const page = await openSettings("Encryption");
  await button(page, "Verify with another device").click();
  // The notice stands outside the settings, so these close for the reader to see it.
  await settings(page).waitFor({ state: "detached" });
  await page.getByText("Request sent. Accept it on your other device.").waitFor();
});

/**
 * The phone has a blank name, so its id stands in for it, and the reader's own device is
 * deliberately not the first. The list may stand below tests that use it, because their bodies run
 * after the whole module has been read.
 */
const DEVICES = [
  { id: "PHONE", name: "  ", isVerified: false, isThisDevice: false, lastSeenMs: NOW },
  { id: "HERE", name: "Talvero", isVerified: true, isThisDevice: true },
  { id: "TABLET", name: "Tablet", isVerified: true, isThisDevice: false },
];

it("lists the reader's devices, this one first, and renames them", async () => {
  const reading = core.holds("devices");
  const page = await openSettings("Devices");
  await settings(page).getByText("Loading your devices...").waitFor();
  const first = await reading;
  core.answers("devices", DEVICES);
  // Coming back to the window reads the devices again, while the first reading is still open.
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  const rows = settings(page).getByRole("list", { name: "Devices" }).getByRole("listitem");
  await rows.first().waitFor();
  // The older reading answers last, with an empty list. Taking it would wipe out the three devices
  // that are shown.
  first.answer([]);
  const names = () => rows.evaluateAll((all) => all.map((row) => row.getAttribute("aria-label")));
  expect(await names(), "the newest reading counts").toEqual(["Talvero", "PHONE", "Tablet"]);
  // The device in use has no such button here. The reader leaves it by the sign-out of the
  // account.
  expect(await rows.first().getByRole("button", { name: "Sign out" }).count()).toBe(0);

  await rows.nth(1).getByRole("button", { name: "Rename" }).click();
  const field = page.getByRole("textbox", { name: "Device Name" });
  const save = page.getByRole("button", { name: "Save" });
  expect(await save.isDisabled()).toBe(true);
  await field.fill(" Old phone ");
  core.refuses("renameDevice", "Network");
  await page.keyboard.press("Enter");
  await page.getByText("The name could not be saved. The log holds the details.").waitFor();
  // A refusal by the server brings a reason that the reader can act on, so it is shown. The
  // network failure before it only points to the log.
  core.refuses("renameDevice", "Refused", "Device display name is too long (max 100)");
  await page.keyboard.press("Enter");
  await page.getByText("The name could not be saved: Device display name is too long (max 100).").waitFor();
  core.answers("renameDevice", undefined).answers(
    "devices",
    DEVICES.map((one) => (one.id === "PHONE" ? { ...one, name: "Old phone" } : one)),
  );
  await page.keyboard.press("Enter");
  await field.waitFor({ state: "detached" });
  // " Old phone " was typed: the spaces around a name are cut off before it is sent.
  expect(core.sent("renameDevice").at(-1)).toEqual(["PHONE", "Old phone"]);
  await expect.poll(names).toEqual(["Talvero", "Old phone", "Tablet"]);
  core.refuses("devices", "Network");
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByText("Your devices could not be loaded. The log holds the details.").waitFor();
  core.answers("devices", DEVICES);
  // The reader does nothing here: the connection's return alone makes the list load again.
  reconnect(core);
  await rows.first().waitFor();
});

it("signs a device out with the password, or on the reader's account page", async () => {
  // Asking how the device can be signed out comes first, and its failure is told before any dialog
  // opens.
  core.answers("devices", DEVICES).refuses("deviceSignOutRoute", "Network").refuses("signOutDevice", "WrongPassword");
  const page = await openSettings("Devices");
  const signOut = (name: string) =>
    settings(page).getByRole("listitem", { name }).getByRole("button", { name: "Sign out" });
  await signOut("Tablet").click();
  await toast(page, "The device could not be signed out.");
  core.answers("deviceSignOutRoute", { kind: "Password" });
  await signOut("Tablet").click();
  const dialog = page.getByRole("dialog", { name: "Sign out Tablet" });
  await dialog.getByLabel("Password").fill(" secret");
  await page.keyboard.press("Enter");
  await dialog.getByText("That password is not right. Check it and try again.").waitFor();
  core.refuses("signOutDevice", "Network");
  await page.keyboard.press("Enter");
  await dialog.getByText("The device could not be signed out. The log holds the details.").waitFor();
  // Held, so that the dialog can be closed while the request is under way.
  const late = core.holds("signOutDevice");
  await page.keyboard.press("Enter");
  const { refuse } = await late;
  await page.keyboard.press("Escape");
  refuse("WrongPassword");
  // The dialog that would have shown this is gone, so the toast begins with its title to say what
  // failed.
  await toast(page, "Sign out Tablet: That password is not right. Check it and try again.");
  await signOut("Tablet").click();
  await dialog.getByLabel("Password").fill(" secret");
  // The first two devices are left, so the tablet goes when the list is read again after the
  // sign-out.
  core.answers("signOutDevice", undefined).answers("devices", DEVICES.slice(0, 2));
  await page.keyboard.press("Enter");
  await dialog.waitFor({ state: "detached" });
  // Unlike a device's name, a password is sent as typed: its leading space belongs to it.
  expect(core.sent("signOutDevice").at(-1)).toEqual(["TABLET", " secret"]);
  await signOut("Tablet").waitFor({ state: "detached" });

  core.answers("deviceSignOutRoute", { kind: "AccountPage", url: "https://account.test/" });
  await signOut("PHONE").click();
  await toast(page, "Sign out of PHONE in your browser. The list updates when you come back.");
  bridge.answers("openInBrowser", false);
  await signOut("PHONE").click();
  await toast(page, "The account page could not be opened.");

  // The answer is for a device that the reader has turned away from.
  const asking = core.holds("deviceSignOutRoute");
  await signOut("PHONE").click();
  const { answer } = await asking;
  await settings(page).getByRole("listitem", { name: "PHONE" }).getByRole("button", { name: "Rename" }).click();
  await page.keyboard.type("Phone");
  answer({ kind: "Password" });
  await page.waitForTimeout(100);
  // The way by password would have opened a dialog, which would have taken the letters or closed
  // the field. The name stands as typed.
  expect(await page.getByRole("textbox", { name: "Device Name" }).inputValue()).toBe("Phone");
});

const LOGIN = "Automatically open Talvero when your computer starts up";
const MINIMISED = "Start Talvero minimised";
const TRAY = "Minimise Talvero to System Tray";
const ACCELERATION = "Enable Hardware Acceleration";
/**
 * What the bridge reports of the start, without whether the app is installed and starts with the
 * computer, which a test adds itself.
 */
const START = { startMinimised: true, minimiseToTray: true, hardwareAcceleration: true } as const;

it("changes how the installed app starts, as far as the system lets it", async () => {
  bridge
    .answers("startSettings", { ...START, installed: true, loginItem: "On" })
    .answers("changeLoginItem", { outcome: "Refused", loginItem: "On" })
    .answers("changeStartSetting", "HeldForRun");
  const page = await openSettings("System");
  await vi.waitFor(async () => expect(await isOn(page, LOGIN)).toBe(true));
  expect(await settings(page).getByText("Only in the installed Talvero").count()).toBe(0);
  // The system refuses the change and reports "On", so the switch has to stay where it was.
  await toggle(page, LOGIN).click();
  await toast(page, "Starting with your computer could not be changed.");
  expect(await isOn(page, LOGIN)).toBe(true);
  await toggle(page, MINIMISED).click();
  await toast(page, "The System setting could not be saved for the next start.");
  // "HeldForRun" is a half success: the message tells that the next start won't know of it, but
  // the switch moves.
  expect(await isOn(page, MINIMISED), "it holds for this run").toBe(false);
  bridge.answers("changeLoginItem", { outcome: "Changed", loginItem: "Off" });
  await toggle(page, LOGIN).click();
  // Starting minimised depends on starting with the computer: with that off, its switch can't be
  // pressed.
  await vi.waitFor(async () => expect(await toggle(page, MINIMISED).isDisabled()).toBe(true));
});

it("asks before hardware acceleration changes, which a copy from source can do too", async () => {
  const page = await openSettings("System");
  await settings(page).getByText("Only in the installed Talvero").waitFor();
  const disabled = await Promise.all(
    [LOGIN, MINIMISED, TRAY, ACCELERATION].map((name) => toggle(page, name).isDisabled()),
  );
  // Only the last can be changed without an installed app. The other three are shown, but can't be
  // pressed.
  expect(disabled).toEqual([true, true, true, false]);
  const question = page.getByRole("dialog", { name: "Change Hardware Acceleration" });
  await toggle(page, ACCELERATION).click();
  await question.getByRole("button", { name: "Cancel" }).click();
  // After a Cancel nothing was sent and the switch is still on. Only the Okay below sends the one
  // change.
  expect([bridge.called("changeStartSetting"), await isOn(page, ACCELERATION)]).toEqual([[], true]);
  await toggle(page, ACCELERATION).click();
  await question.getByRole("button", { name: "Okay" }).click();
  await vi.waitFor(async () => expect(await isOn(page, ACCELERATION)).toBe(false));
  expect(bridge.called("changeStartSetting")).toEqual([["hardwareAcceleration", false]]);
});

it("keeps verbose logging for the run when it can't be saved, and takes it back when it is refused", async () => {
  core.refuses("setSetting", "Store");
  const page = await openSettings("System");
  const name = "Verbose logging";
  const told = "The verbose logging setting could not be saved for the next start.";
  await toggle(page, name).click();
  await toast(page, told);
  // With "Store" the core could not save the value, but it holds for this run, so the switch stays
  // on.
  expect(await isOn(page, name)).toBe(true);
  core.refuses("setSetting", "Failed");
  await toggle(page, name).click();
  // The switch is on before the press and after the refusal. Waiting for the second write makes
  // sure that the press has been dealt with before it is looked at.
  await vi.waitFor(async () => expect(core.sent("setSetting")).toHaveLength(2));
  await vi.waitFor(async () => expect(await isOn(page, name)).toBe(true));
});

it("writes quick presses of a switch one after another, and an early failure undoes no later press", async () => {
  core.answers("settingFlag", false);
  const page = await openSettings("Accessibility");
  const name = "Always underline links";
  await vi.waitFor(async () => expect(await toggle(page, name).isEnabled()).toBe(true));
  // Only the first write is held, so the two presses after it have to queue behind it.
  const first = core.holds("setSettingFlag");
  await toggle(page, name).click();
  // Shown at once, though the write is open. The next press therefore asks for the opposite, and
  // three presses give on, off, on.
  expect(await isOn(page, name)).toBe(true);
  await toggle(page, name).click();
  await toggle(page, name).click();
  const { refuse } = await first;
  expect(core.sent("setSettingFlag")).toEqual([["UnderlineLinks", true]]);
  // Set before the first write is refused, because that refusal lets the waiting writes go out.
  core.refuses("setSettingFlag", "Store");
  refuse("InvalidSetting", "no such thing");
  await toast(page, "The Accessibility setting could not be saved for the next start.");
  expect(core.sent("setSettingFlag").map(([, on]) => on)).toEqual([true, false, true]);
  // The first refusal does not turn the switch back, since later presses have replaced its value.
  // The last write counts, and "Store" leaves it in force for the run.
  expect(await isOn(page, name), "it holds for this run").toBe(true);
});

it("gives way to the room of a clicked notification, but not while it asks something", async () => {
  const page = await openSettings("System");
  const { roomId } = rooms.harvest;
  await toggle(page, ACCELERATION).click();
  await page.getByRole("dialog", { name: "Change Hardware Acceleration" }).waitFor();
  await bridge.tells("onOpenRoom", { roomId });
  // The room opens behind the dialog. Waiting for that makes sure the click has had its effect
  // before the settings are counted.
  await core.followed("timeline", { roomId });
  expect(await settings(page).count()).toBe(1);
  // Closes only the question. The same click on a notification then finds nothing being asked, and
  // the settings close.
  await page.keyboard.press("Escape");
  await bridge.tells("onOpenRoom", { roomId });
  await settings(page).waitFor({ state: "detached" });
});
