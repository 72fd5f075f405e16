/*
 * Drives the built page in a browser to check what the shell keeps in order around its pages:
 * frames, dialogues, toasts, cards, caption buttons, shortcuts and zoom. A test prepares a core
 * from the stories, opens the page on it, then feeds the core's stores or speaks through the
 * stubbed bridge, and reads the result from the page. Counts and boxes are read at the moment of
 * asking, so a wait for something that proves the change has come goes before them.
 */
import { expect, test, vi } from "vitest";
import { LEAST_SIZE } from "../../composition/main/window-zoom.ts";
import { defaultLookSettings } from "../../shared/look/look-settings.ts";
import { builtPages } from "../../testing/built-page.ts";
import { conversations, livelyAccount, people, rooms, spaces } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";

const openPage = builtPages();
/**
 * `as const` keeps `kind` and `sync` as literals, so that the object can be fed as an account and
 * spread with another `sync`.
 */
const signedIn = { kind: "SignedIn", userId: people.mara.userId, sync: "Running" } as const;

test("the window follows the account from restoring to the workspace, and to the app's close", async () => {
  // Both stores start unsettled, so each page on the way to the workspace can be brought up by one
  // feed.
  const core = livelyAccount().starts("account", { kind: "Restoring" }).starts("recoveryStep", { kind: "Checking" });
  const page = await openPage(core);
  const panel = page.getByRole("region", { name: "User panel" });
  await page.getByRole("status").getByText("Restoring the session...").waitFor();

  core.feeds("account", { kind: "SigningOut" });
  await page.getByRole("status").getByText("Signing out...").waitFor();
  core.feeds("account", { kind: "SignedOut" });
  // The words of signing out have to be gone before the next account is fed, or a leftover wait
  // would go unnoticed.
  await page.getByText("Signing out...").waitFor({ state: "detached" });
  core.feeds("account", signedIn);
  await page.getByText("Checking recovery with the homeserver.").waitFor();
  // `count` does not wait. It tells something here because the text of the recovery check already
  // stands.
  expect(await panel.count()).toBe(0);
  core.feeds("account", { ...signedIn, sync: "Offline" });
  await page.getByText("Offline. Talvero reconnects when the network is back.").waitFor();

  core.feeds("recoveryStep", { kind: "Passed" });
  await panel.waitFor();
  core.feeds("closing", "BackingUpKeys");
  await page.getByText("Backing up your encryption keys before Talvero closes.").waitFor();
  // The closing frame takes the place of the workspace: its panel is gone, and the band is left
  // with an empty title.
  expect([await panel.count(), await page.getByRole("banner").innerText()]).toEqual([0, ""]);
});

test("a question goes with the session in which it was asked, and with the app's close", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  // Waits for the dialogue itself, so that what is fed next meets an open question.
  const ask = async (): Promise<void> => {
    await page.getByRole("button", { name: "seedlings" }).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Leave" }).click();
    await page.getByRole("dialog", { name: "Leave seedlings" }).waitFor();
  };
  await ask();
  core.feeds("account", { kind: "SignedOut" });
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // With the question gone the focus has to arrive in the first text box of the page that follows,
  // and not be lost with the dialogue.
  await page.getByRole("textbox").first().and(page.locator(":focus")).waitFor();
  // Signing in again and asking anew shows that the first question left nothing behind that stands
  // in the way of a second.
  core.feeds("account", signedIn);
  await ask();
  // The account stays signed in this time, so it is the close alone that takes the question away.
  core.feeds("closing", "BackingUpKeys");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await page.getByText("Backing up your encryption keys before Talvero closes.").waitFor();
});

test("a toast leaves the buttons of a dialogue in view, whichever of the two comes first", async () => {
  const bridge = new StubBridge();
  // The least window leaves the toast and the dialogue the least room to keep clear of each other.
  const page = await openPage(livelyAccount(), { bridge, ...LEAST_SIZE });
  const ask = async (): Promise<void> => {
    await page.getByRole("button", { name: "Create Channel" }).first().click();
    await page.getByRole("dialog", { name: "Create Channel" }).waitFor();
  };
  // The revision goes into the waiting version as well, so the second call tells of 1.3.2 after
  // 1.3.1 and is news again.
  const tell = async (revision: number): Promise<void> => {
    const installed = { copy: "Installed", version: "1.2.3", activity: "Idle" } as const;
    await bridge.tells("onUpdateState", { ...installed, revision, waitingVersion: `1.3.${revision}` });
  };
  const toast = page.locator("[aria-live] > [role=status]");
  // Compares heights only: a toast from 10 to 50 and a button that begins at 50 are apart, one
  // that begins at 49 is not. Either may be the upper one.
  const areApart = async (): Promise<boolean> => {
    const [above, below] = [
      await toast.boundingBox(),
      await page.getByRole("button", { name: "Cancel" }).boundingBox(),
    ];
    // `boundingBox` gives null for what is not visible, and without a box nothing could be said
    // about the distance.
    if (!above || !below) throw new Error("they are not both there");
    return above.y + above.height <= below.y || below.y + below.height <= above.y;
  };
  await ask();
  await tell(1);
  await toast.waitFor();
  expect(await areApart()).toBe(true);
  await page.keyboard.press("Escape");
  // The first toast has to leave before the second comes, since the locator must match a single
  // element when its box is read.
  await toast.waitFor({ state: "detached" });
  await tell(2);
  await toast.waitFor();
  await ask();
  // Polled in this order, because the toast already stands when the dialogue opens and may need a
  // moment to make way.
  await expect.poll(areApart).toBe(true);
});

test("a toast leaves an open menu in view", async () => {
  const bridge = new StubBridge();
  const page = await openPage(livelyAccount(), { bridge });
  // The press goes to a fixed point within the message, which settles where the menu opens.
  await page.getByRole("listitem", { name: /watering cans/ }).click({ button: "right", position: { x: 200, y: 20 } });
  const menu = await page.getByRole("menu").boundingBox();
  const installed = { copy: "Installed", version: "1.2.3", activity: "Idle" } as const;
  await bridge.tells("onUpdateState", { ...installed, revision: 1, waitingVersion: "1.3.0" });
  const toast = await page.locator("[aria-live] > [role=status]").boundingBox();
  if (!menu || !toast) throw new Error("they are not both there");
  expect(toast.y >= menu.y + menu.height || toast.y + toast.height <= menu.y).toBe(true);
});

test("a toast lies over an open card, which would hide what went wrong in it", async () => {
  // The refused sections make the card's own content fail, which brings up the toast while the
  // card is open.
  const page = await openPage(livelyAccount().refuses("emojiSections", "Failed"), LEAST_SIZE);
  await page.getByRole("button", { name: "Select emoji" }).click();
  const words = page.getByText("The emoji could not be loaded.");
  const isOnTop = await words.evaluate((element) => {
    // `elementFromPoint` passes over elements that take no pointer events, so the words have to
    // take them for the probe to find them.
    element.style.pointerEvents = "auto";
    const { x, y, width, height } = element.getBoundingClientRect();
    const card = document.querySelector("[data-floating-card]")?.getBoundingClientRect();
    // If the card began to the right of the words, nothing would overlap at the probed point and
    // the test would pass without showing anything.
    if (!card || card.left > x + width) throw new Error("the card lies elsewhere");
    // Probes one pixel inside the right edge at half height: words from 100 that are 200 wide are
    // asked for at 299.
    return document.elementFromPoint(x + width - 1, y + height / 2) === element;
  });
  expect(isOnTop).toBe(true);
});

test("the caption buttons follow the window, work over a dialogue and leave the focus alone", async () => {
  const bridge = new StubBridge();
  const page = await openPage(livelyAccount(), { bridge });
  const buttons = page.getByRole("group", { name: "Window" });
  const names = () =>
    buttons.getByRole("button").evaluateAll((all) => all.map((one) => one.getAttribute("aria-label")));
  await page.getByRole("region", { name: "User panel" }).waitFor();
  await page.keyboard.press("Control+,");
  const dialogue = page.getByRole("dialog", { name: "Settings" });
  await dialogue.waitFor();
  // A handle keeps the very element, so that the comparison at the end is by identity and not by a
  // name or label.
  const focused = await page.evaluateHandle(() => document.activeElement);

  await buttons.getByRole("button", { name: "Maximise" }).click();
  // The press sends a command and changes no label; the button turns into Restore when the bridge
  // tells that the window is maximised.
  expect(await names()).toEqual(["Minimise", "Maximise", "Close"]);
  await bridge.tells("onMaximised", true);
  await buttons.getByRole("button", { name: "Restore" }).waitFor();
  await buttons.getByRole("button", { name: "Close" }).click();
  // Both presses must reach the bridge although the settings lie open, in the order in which they
  // were made.
  await expect.poll(() => bridge.called("command")).toEqual([["ToggleMaximised"], ["Close"]]);
  expect(await focused.evaluate((element) => element === document.activeElement)).toBe(true);
});

test("a button that the keyboard focused shows no ring once the pointer has pressed it", async () => {
  const page = await openPage(livelyAccount());
  const settings = page.getByRole("button", { name: "Settings", exact: true });
  await settings.focus();
  // Going away and back by Tab makes the last move of the focus one of the keyboard, which is what
  // gives the button its ring.
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Tab");
  const focus = () => settings.evaluate((one) => [one.matches(":focus"), one.matches(":focus-visible")]);
  expect(await focus()).toEqual([true, true]);
  await settings.hover();
  // The button is pressed and not let go, so no click follows that would open the settings and
  // move the focus.
  await page.mouse.down();
  expect(await focus()).toEqual([true, false]);
});

test("a shortcut that turns a dialogue does so once while its keys are held, and the dialogue lies under no card", async () => {
  const page = await openPage(livelyAccount());
  await page.getByRole("region", { name: "User panel" }).waitFor();
  await page.keyboard.press("Control+i");
  await page.getByRole("dialog", { name: "Inbox" }).waitFor();
  await page.keyboard.down("Control");
  // Further `down` calls without an `up` count as repeats of a held key. Four is even on purpose
  // of the check: if each one turned the dialogue, it would end up closed and the wait below would
  // fail.
  for (let press = 0; press < 4; press++) await page.keyboard.down("k");
  await page.getByRole("dialog", { name: "Quick switcher" }).waitFor();
  await page.keyboard.down("k");
  await page.getByRole("dialog", { name: "Inbox" }).waitFor({ state: "detached" });
  expect(await page.getByRole("dialog").count()).toBe(1);
  // Control stays down to the end, so letting go of `k` alone is enough to make the next press a
  // new one, which closes the switcher.
  await page.keyboard.up("k");
  await page.keyboard.press("k");
  await page.getByRole("dialog").waitFor({ state: "detached" });
});

test("a card that a key opens takes the place of the card that was open, and leaves the focus where it came from", async () => {
  const page = await openPage(livelyAccount());
  const box = page.getByRole("textbox", { name: /^Message/ });
  // The message box has the focus before any card opens, so this is the place it should come back
  // to.
  await box.and(page.locator(":focus")).waitFor();
  // Lists the labels of all open cards, so a card that stayed behind the new one would show up as
  // a second entry.
  const cards = () => page.locator("[data-floating-card]").evaluateAll((all) => all.map((card) => card.ariaLabel));
  await page.getByRole("button", { name: "seedlings" }).click({ button: "right" });
  await expect.poll(cards).toEqual(["seedlings"]);
  await page.keyboard.press("Control+p");
  await expect.poll(cards).toEqual(["Pinned Messages"]);
  await page.keyboard.press("Control+i");
  await expect.poll(cards).toEqual(["Inbox"]);
  await page.keyboard.press("Control+i");
  await expect.poll(cards).toEqual([]);
  // Nothing is clicked before typing: the letters have to reach the message box by themselves once
  // the last card has closed.
  await page.keyboard.type("on");
  await expect.poll(() => box.innerText()).toContain("on");
});

test("the dialogues bring one sheet of styles between them, and it goes behind the others, whose rules it may change", async () => {
  const page = await openPage(livelyAccount());
  await page.getByRole("region", { name: "User panel" }).waitFor();
  await page.keyboard.press("Control+i");
  await page.getByRole("dialog", { name: "Inbox" }).waitFor();
  await page.keyboard.press("Control+,");
  await page.getByRole("dialog", { name: "Settings" }).waitFor();
  // Takes the bare name from a built file, so `late-1a2b3c4d.css` gives `late`; sheets without an
  // address drop out. The list keeps the document's order, and of equally specific rules the later
  // sheet wins, which is why the order is checked too.
  const names = () => [...document.styleSheets].flatMap(({ href }) => href?.match(/[^/]+(?=-.{8}\.css)/) ?? []);
  expect(await page.evaluate(names)).toEqual(["renderer", "late"]);
});

test("with reduced motion a change shows everywhere at once", async () => {
  const page = await openPage(livelyAccount(), { reducedMotion: true });
  await page.getByRole("region", { name: "User panel" }).waitFor();
  // The mark on the page shows that the setting has arrived; a theme changed earlier could still
  // start transitions.
  await page.locator("[data-motion=reduced]").waitFor({ state: "attached" });
  // Theme and count belong in one call, so that no transition can run out in between. Keyframe
  // animations are left out of the count.
  const onTheirWay = await page.evaluate(() => {
    document.documentElement.dataset.theme = "light";
    return document.getAnimations().filter((each) => each instanceof CSSTransition).length;
  });
  expect(onTheirWay).toBe(0);
});

test("on macOS the system draws the window's buttons", async () => {
  const page = await openPage(livelyAccount(), { bridge: new StubBridge("macOS") });
  // The panel shows that the page is drawn, so the count of zero is not just that of an empty
  // page.
  await page.getByRole("region", { name: "User panel" }).waitFor();
  expect(await page.getByRole("group", { name: "Window" }).count()).toBe(0);
});

test("a clicked notification opens its room in the place that lists it", async () => {
  const bridge = new StubBridge();
  const page = await openPage(livelyAccount({ shown: { kind: "Home" } }), { bridge });
  const band = page.getByRole("banner").first();
  await band.getByText("Friends").waitFor();
  await bridge.tells("onOpenRoom", { roomId: rooms.harvest.roomId });
  await band.getByText(spaces.garden.displayName).waitFor();
  await page.getByRole("heading", { level: 1, name: rooms.harvest.displayName }).waitFor();

  // The settings give way to it, but not while they ask something.
  const settings = page.getByRole("dialog", { name: "Settings" });
  const question = page.getByRole("dialog", { name: "Sign out" });
  await page.keyboard.press("Control+,");
  await settings.getByRole("button", { name: "Sign Out" }).click();
  await question.waitFor();
  await bridge.tells("onOpenRoom", { roomId: rooms.welcome.roomId });
  // Waits for `attached` since the settings lie over the room: it opens beneath them while the
  // question holds them there.
  await page.getByText("Message #welcome").waitFor({ state: "attached" });
  expect([await settings.count(), await question.count()]).toEqual([1, 1]);
  await question.getByRole("button", { name: "Cancel" }).click();
  // With the question answered, the same kind of notification closes the settings.
  await bridge.tells("onOpenRoom", { roomId: rooms.harvest.roomId });
  await settings.waitFor({ state: "detached" });
});

test("whoever clicks a notification about a space that was not open yet writes there at once, however busy the core is", async () => {
  const bridge = new StubBridge();
  const core = livelyAccount({ shown: { kind: "Home" }, room: conversations.jonas });
  // The answer is held and never given, so the new room's box has to come without it.
  void core.holds("roomPlace");
  const page = await openPage(core, { bridge });
  // The focus starts in the old room's box, where the letters would land if the change of room
  // came too late. The exact text at the end shows that not one was lost.
  await page.getByRole("textbox", { name: "Message @Jonas Weber" }).click();
  await bridge.tells("onOpenRoom", { roomId: rooms.harvest.roomId, spaceId: spaces.garden.spaceId });
  await page.keyboard.type("hello");
  await expect.poll(() => page.getByRole("textbox", { name: "Message #harvest-party" }).innerText()).toBe("hello");
});

test("the zoom keys step through the marks and back to the usual zoom", async () => {
  const bridge = new StubBridge();
  const core = livelyAccount().answers("lookMarks", {
    zooms: [90, 100, 110],
    saturations: [],
    fontSizes: [],
    groupSpacings: [],
    roundness: [],
  });
  await openPage(core, { bridge });
  // Before the marks are there a press does nothing, and past the last one neither.
  const pressUntilTaken = async (): Promise<void> => {
    await bridge.tells("onZoomPress", "ZoomIn");
    expect(core.sent("setSetting")).not.toEqual([]);
  };
  await vi.waitFor(pressUntilTaken, { interval: 200 });
  // Waits until the core has been sent that many settings in all, so each press starts from the
  // mark that the one before it reached.
  const pressed = async (action: "ZoomOut" | "ResetZoom", times: number) => {
    await bridge.tells("onZoomPress", action);
    await core.asked("setSetting", times);
  };
  await pressed("ZoomOut", 2);
  await pressed("ZoomOut", 3);
  // A press that comes before the core has named the usual zoom goes on from there.
  const asking = core.holds("defaultLookSettings");
  await bridge.tells("onZoomPress", "ResetZoom");
  await bridge.tells("onZoomPress", "ZoomIn");
  (await asking).answer(defaultLookSettings());
  await core.asked("setSetting", 5);
  // The zoom stands at 90 when the last two presses come. The reset gives 100 and the step after
  // it 110; had that step started from 90, the last entry would be 100.
  expect(core.choicesOf("lookSettings").map(({ zoom }) => zoom)).toEqual([110, 100, 90, 100, 110]);
});
