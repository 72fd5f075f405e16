/*
 * Runs the built page in a real browser against a scripted core and a bridge that records its
 * calls. `beforeEach` sets up a signed-out account with known settings, and a test overrides what
 * it needs before it opens the page. The checks read the root's marks and computed styles, the
 * calls the bridge received and the requests the core was sent. Since the page works on its own
 * time, most of them are repeated with `vi.waitFor` until they hold.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { PLAYER_ORIGINS } from "../../shared/bridge/player-origins.ts";
import type { LookSettings } from "../../shared/core-port/settings.ts";
import { defaultLookSettings } from "../../shared/look/look-settings.ts";
import { lookSheet } from "../../shared/look/look-sheet.ts";
import { builtPages } from "../../testing/built-page.ts";
import { ScriptedCore } from "../../testing/scripted-core.ts";
import { livelyAccount, rail } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";

const openPage = builtPages();
const look: LookSettings = { ...defaultLookSettings(), roundness: 2 };

let core: ScriptedCore;
let bridge: StubBridge;
beforeEach(() => {
  bridge = new StubBridge();
  // Signed out by default. Of the flags, only those that follow the system's contrast and
  // underline links are on.
  core = new ScriptedCore()
    .starts("account", { kind: "SignedOut" })
    .keeps("theme", "Light")
    .keeps("deviceDarkTheme", "Onyx")
    .keeps("colourTheme", "None")
    .keeps("appIcon", "Dark")
    .keeps("lookSettings", look)
    .answers("settingFlag", (flag) => flag === "SyncContrast" || flag === "UnderlineLinks")
    .answers("lookSheet", (request) => lookSheet(request))
    .keeps("desktopNotifications", true)
    .keeps("autoUpdates", false)
    .answers("rememberedPlaces", { shown: { kind: "Home" }, homeRoomId: "!h", spaceRooms: {} });
});

/** Waits until the page has its first account. */
const drawn = async (page: Awaited<ReturnType<typeof openPage>>): Promise<void> => {
  // The main region can be there while the session is still being restored, so the notice has to
  // be gone as well.
  await page.getByRole("main").waitFor();
  await page.getByText("Restoring the session...").waitFor({ state: "detached" });
};

/** The marks on the page's root, and what a token is drawn as there. */
const rootOf = (page: Awaited<ReturnType<typeof openPage>>) =>
  page.evaluate(() => ({
    marks: { ...document.documentElement.dataset },
    radius: getComputedStyle(document.documentElement).getPropertyValue("--radius-medium"),
    background: getComputedStyle(document.documentElement).backgroundImage,
  }));

test("the page starts in the reader's look and tells the main process what it must know", async () => {
  const page = await openPage(core, { bridge });
  await drawn(page);
  // Waited for, because the sheet with this radius comes from the core and may arrive after the
  // first drawing.
  await vi.waitFor(async () => expect((await rootOf(page)).radius).toBe("16px 16px 16px 16px"));
  // An exact match: the colour theme "None" and flags that are off must leave no mark behind.
  expect((await rootOf(page)).marks).toEqual({ theme: "light", underlineLinks: "on" });
  const told = () =>
    ["setThemeSource", "setZoom", "setAppIcon", "needWindow"].map((name) => bridge.called(name as "setZoom"));
  // One list for each name, holding the arguments of each call. A value told twice would show up
  // as a second entry.
  await vi.waitFor(() => expect(told()).toEqual([[["Light"]], [[100]], [["Dark"]], [["SignIn"]]]));
  // Cuts off the first 24 characters of a line, so that the level, the source and the text can be
  // compared exactly.
  const lines = () => bridge.called("log").map(([line]) => line.replace(/^.{24}/, ""));
  await vi.waitFor(() => expect(lines()).toEqual(["[INF] composition/renderer/main the page is mounted core=real"]));
  // The settings reach the page one by one, yet together they may cause only a single request.
  expect(core.sent("lookSheet")).toHaveLength(1);
});

test("the window's ground and buttons are drawn while every sheet, font and script is still on its way", async () => {
  const page = await openPage(core, { bridge });
  // A handler that does nothing leaves the request hanging, so no asset arrives during this test.
  await page.route("**/assets/**", () => undefined);
  // Returns as soon as the new document begins to arrive. Waiting for the load event would take
  // until the timeout, as the assets never come.
  await page.reload({ waitUntil: "commit" });
  const paints = () => page.evaluate(() => performance.getEntriesByType("paint").map(({ name }) => name));
  // Scripts and sheets are held back, so this paint can come from nothing but the document itself.
  await vi.waitFor(async () => expect(await paints()).toContain("first-contentful-paint"));
});

test("a page with a view that can't be drawn is loaded anew, then at Home, and says at last that it can't be", async () => {
  const account = livelyAccount().answers("rememberPlace", undefined).answers("forgetHomeRoom", undefined);
  const page = await openPage(account, { bridge });
  await page.getByRole("textbox", { name: /message/i }).waitFor();
  // The errors thrown from here on are wanted, so listeners for page errors must not react to
  // them.
  page.removeAllListeners("pageerror");
  const failures = () => bridge.called("log").filter(([line]) => line.includes("a failure reached nobody"));
  // A rail without its fields makes the view that draws it throw.
  account.starts("rail", {} as typeof rail);
  await page.getByText("This window can't be drawn.").waitFor();
  // One failure for each drawing: the first, the one after loading anew, and the one at Home.
  expect(failures()).toHaveLength(3);
  // Home is chosen once, for the last attempt, and not already after the first failure.
  expect(account.sent("rememberPlace")).toEqual([[{ kind: "Home" }]]);
  expect(account.sent("forgetHomeRoom")).toHaveLength(1);
  await page.getByRole("button", { name: "Close" }).click();
  expect(bridge.called("command")).toEqual([["Close"]]);

  // With a whole rail again, loading the page anew is enough to bring the message box back.
  account.starts("rail", rail);
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByRole("textbox", { name: /message/i }).waitFor();
});

test("a page that comes after a second crash begins at Home", async () => {
  const account = livelyAccount().answers("rememberPlace", undefined).answers("forgetHomeRoom", undefined);
  const page = await openPage(account, { bridge });
  // The number is how often the home room must have been forgotten after the reload: not after the
  // first crash, once after the second.
  for (const goneHome of [0, 1]) {
    await page.getByRole("textbox", { name: /message/i }).waitFor();
    // Expecting 0 after a reload can pass before the new page has done anything. This check in the
    // second round covers that, because the page is drawn by then.
    expect(account.sent("forgetHomeRoom")).toHaveLength(0);
    // A crash gives the page no time to clear up.
    await page.evaluate(() => {
      // Closing normally removes an entry from session storage. With this switched off the entry
      // survives the reload, as it would after a crash. The reload itself brings the real method
      // back.
      sessionStorage.removeItem = () => undefined;
    });
    await page.reload();
    await vi.waitFor(() => expect(account.sent("forgetHomeRoom")).toHaveLength(goneHome));
  }
  expect(account.sent("rememberPlace")).toEqual([[{ kind: "Home" }]]);
});

test("a colour theme is drawn once its sheet is there, never without", async () => {
  // Holds the sheet back, which gives the test time to look at the page without it.
  const held = core.holds("lookSheet");
  core.keeps("colourTheme", "ROSE_QUARTZ");
  const page = await openPage(core, { bridge });
  await drawn(page);
  const asked = await held;
  // The reader's theme is known by now, as the request was made, but its mark has to wait for the
  // sheet.
  expect((await rootOf(page)).marks).not.toHaveProperty("colourTheme");
  asked.answer(lookSheet(asked.args[0]));
  await vi.waitFor(async () => expect((await rootOf(page)).marks.colourTheme).toBe("ROSE_QUARTZ"));
  // The gradient is drawn by the theme's layer in the sheet, so the mark and the sheet must both
  // have taken effect.
  expect((await rootOf(page)).background).toContain("linear-gradient(180.14deg");
  // Installing the sheet updates the page again, which must not lead to another request.
  expect(core.sent("lookSheet")).toHaveLength(1);
});

test("a reader who follows the system gets its light theme, and their own for its dark one", async () => {
  core.keeps("theme", "System");
  // The system starts out dark, so the reader's own choice for dark devices, Onyx, applies. Once
  // it turns light, the light theme does.
  const page = await openPage(core, { bridge, dark: true });
  const themeIs = (theme: string) => vi.waitFor(async () => expect((await rootOf(page)).marks.theme).toBe(theme));
  await themeIs("onyx");
  await page.emulateMedia({ colorScheme: "light" });
  await themeIs("light");
});

test("the main process hears of the room, the unread messages and the reader's switches", async () => {
  // Replaces the signed-out account from `beforeEach` before the page opens.
  core.starts("account", { kind: "SignedIn", userId: "@ada:home", sync: "Running" }).starts("unreadTotal", 3);
  const page = await openPage(core, { bridge });
  await drawn(page);
  const switches = { desktopNotifications: true, autoUpdates: false };
  await vi.waitFor(() =>
    expect(bridge.called("reportPageState").at(-1)).toEqual([{ ...switches, unreadTotal: 3, chosenRoomId: "!h" }]),
  );

  // The notification below names no space, so the room's place has to come from the core.
  core.answers("roomPlace", { isDirect: false, place: { spaceId: "!s", spaceName: "S" } });
  core.answers("rememberPlace", undefined).answers("rememberRoom", undefined);
  await bridge.tells("onOpenRoom", { roomId: "!b", eventId: "$e" });
  await vi.waitFor(() => expect(bridge.called("reportPageState").at(-1)?.[0].chosenRoomId).toBe("!b"));
  // The room is remembered under the space from that answer, which shows that the place was used.
  expect(await core.asked("rememberRoom")).toEqual([{ kind: "Space", spaceId: "!s" }, "!b"]);

  core.starts("account", { kind: "SignedOut" });
  // Signing out takes the room out of the state and sets the count back to 0, while the switches
  // stay.
  await vi.waitFor(() => expect(bridge.called("reportPageState").at(-1)).toEqual([{ ...switches, unreadTotal: 0 }]));
  // The page must also have let go of the core's unread count, which it follows only within a
  // session.
  await vi.waitFor(() => expect(core.follows("unreadTotal")).toEqual([]));
});

test("the content policy lets in pictures of the page's own and the player's frames, and nothing else", async () => {
  const page = await openPage(core, { bridge });
  await drawn(page);
  const policy = await page.getAttribute("meta[http-equiv]", "content");
  expect(policy).toContain(`frame-src ${PLAYER_ORIGINS.join(" ")};`);
  await page.evaluate(async () => {
    const load = (src: string) =>
      new Promise((resolve) => {
        const image = new Image();
        // Resolves on failure too. The refused picture would otherwise leave the test waiting.
        image.onload = image.onerror = resolve;
        image.src = src;
      });
    await load(URL.createObjectURL(new Blob(["<svg xmlns='http://www.w3.org/2000/svg'/>"], { type: "image/svg+xml" })));
    // A picture from a foreign origin, which the policy has to refuse.
    await load("https://elsewhere.invalid/picture.png");
  });
  await vi.waitFor(() =>
    expect(bridge.called("log").at(-1)?.[0]).toContain(
      "the content security policy refused a load directive=img-src blocked=https://elsewhere.invalid/picture.png",
    ),
  );
  // A single refusal in the log means that the page's own blob picture, loaded first, was let in.
  expect(bridge.called("log").filter(([line]) => line.includes("refused a load"))).toHaveLength(1);
});

test("a failure that no view took is in the log", async () => {
  const page = await openPage(core, { bridge });
  await drawn(page);
  await page.evaluate(() => {
    window.dispatchEvent(new ErrorEvent("error", { error: new TypeError("thrown") }));
    // An event without an error object, which the page's listener passes over. It must not turn up
    // in the list below.
    window.dispatchEvent(new ErrorEvent("error", { message: "a note of the engine's" }));
    // The event needs a promise. One that is fulfilled keeps the browser from reporting a
    // rejection of its own.
    const promise = Promise.resolve();
    window.dispatchEvent(new PromiseRejectionEvent("unhandledrejection", { promise, reason: new Error("dropped") }));
  });
  // Picks out the error's text up to the next bracket. Lines about anything else give an empty
  // list, which `flatMap` drops.
  const lost = () =>
    bridge.called("log").flatMap(([line]) => /a failure reached nobody error=(.*?) \[/.exec(line)?.[1] ?? []);
  await vi.waitFor(() => expect(lost()).toEqual(["TypeError: thrown", "Error: dropped"]));
});

test("the caret of a box stands still once nobody has pressed anything for a while", async () => {
  // Installs a controlled clock before the page is used, so that time there can be moved on by the
  // test.
  const page = await openPage(livelyAccount(), { prepare: ({ clock }) => clock.install() });
  const box = page.getByRole("textbox", { name: /message/i });
  await box.click();
  await page.keyboard.type("so far");
  // The plain field that stands there first goes for the editor, and what is gone has no style.
  await page.locator(".ProseMirror:focus").waitFor();
  const caret = () => box.evaluate((element) => getComputedStyle(element).getPropertyValue("caret-animation"));
  expect(await caret()).toBe("auto");
  // Runs the page's timers through eleven seconds without the test having to wait that long.
  await page.clock.runFor(11_000);
  expect(await caret()).toBe("manual");
  await page.keyboard.type(", so good");
  // The next key sets the caret going again, and the text continues where it stopped, so resting
  // hasn't moved the caret.
  expect([await caret(), await box.textContent()]).toEqual(["auto", "so far, so good"]);
});
