/*
 * Plays whole sign-ins in a real browser page against a scripted core. Each test sets the account,
 * lets the core hold, answer or refuse requests, and then reads the stage and problem lines, the
 * focus and what was sent. Held requests let a test put late answers and account changes in an
 * exact order. Checks that must wait for the page poll, while plain counts are taken once the page
 * is known to have caught up.
 */
import type { Locator, Page } from "playwright-core";
import { beforeEach, expect, it, vi } from "vitest";
import { LEAST_SIZE } from "../../composition/main/window-zoom.ts";
import type { Account } from "../../shared/core-port/account.ts";
import { builtPages } from "../../testing/built-page.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { livelyAccount } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";
import { isWhole, settled } from "../../testing/test-browser.ts";

const openPage = builtPages();

/**
 * Both are made anew before each test, so that no scripted answer or logged line carries over into
 * the next.
 */
let core: ScriptedCore;
let bridge: StubBridge;
beforeEach(() => {
  core = livelyAccount();
  bridge = new StubBridge();
});

/**
 * Waits for the button that the sign-in and the resume card share, so the caller can type at once.
 * The smallest window is used because there the foot of a card can fall below the edge.
 */
const openWith = async (account: Account): Promise<Page> => {
  core.starts("account", account);
  const page = await openPage(core, { bridge, ...LEAST_SIZE });
  await button(page, "Sign in").waitFor();
  return page;
};
/**
 * Measures the bottom edge alone, since a low window cuts the card off there.
 */
const isInWindow = (element: Locator) =>
  element.evaluate((node) => node.getBoundingClientRect().bottom <= window.innerHeight);
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const field = (page: Page, name: string) => page.getByRole("textbox", { name, exact: true });
/**
 * Names the focused field by the text of its first label. An element without a label gives
 * undefined.
 */
const focused = (page: Page) =>
  page.evaluate(() => (document.activeElement as HTMLInputElement).labels?.[0]?.textContent);
/** What the card says of the attempt: the stage, then the problem. */
const told = (page: Page) =>
  page.evaluate(() =>
    ["status", "alert"].map((role) => document.querySelector(`form [role="${role}"]`)?.textContent ?? ""),
  );
/**
 * Polls, as the lines change some time after the event. Without a second text it also demands that
 * no problem is shown.
 */
const tells = (page: Page, stage: string, problem = "") =>
  vi.waitFor(async () => expect(await told(page)).toEqual([stage, problem]));

it("signs in with a password, which only a homeserver that was asked ever gets", async () => {
  const page = await openWith({ kind: "SignedOut" });
  // Set up before the submit and awaited after it, because the promise waits for the very request
  // which that submit sends.
  const asking = core.holds("signInWay");
  // Nothing is clicked first: the preset server is selected from the start, so the typing replaces
  // it. The spaces around the name must not reach the core.
  await page.keyboard.type("  first.example ");
  await page.keyboard.press("Enter");
  const first = await asking;
  expect(first.args).toEqual(["first.example"]);
  await tells(page, "Asking the server how to sign in.");
  // The account's own step takes over from what the page knows of its attempt, so the line changes
  // without a new request.
  core.starts("account", { kind: "SigningIn", step: "KeyStore" });
  await tells(page, "Waiting for the desktop's password store. Unlock it if it asks you to.");
  core.starts("account", { kind: "SignedOut" });

  // The first question is still unanswered here, which makes its answer an outdated one.
  await field(page, "Homeserver").fill("second.example");
  first.answer("Password");
  // Waits until the stage is gone, and with it until the late answer was dealt with. The count
  // below does not wait by itself.
  await tells(page, "");
  expect(await field(page, "Password").count(), "the answer was not the second server's").toBe(0);

  core.answers("signInWay", "Password").refuses("signInWithPassword", "WrongPassword");
  // One click leads only to the question and the new fields; the password is sent by a later
  // submit.
  await button(page, "Sign in").click();
  await field(page, "Password").waitFor();
  expect(await focused(page)).toBe("User Name");
  await vi.waitFor(async () => expect(await isInWindow(button(page, "Sign in")), "scrolled to").toBe(true));
  // Spaces alone are no user name. They stay in the field, so the name typed next has spaces on
  // both sides.
  await page.keyboard.type("   ");
  expect(await button(page, "Sign in").isDisabled()).toBe(true);
  await page.keyboard.type("mara ");
  await field(page, "Password").fill(" secret ");
  await page.keyboard.press("Enter");
  await tells(page, "Sign-in failed:", "The user name or the password is wrong.");
  await vi.waitFor(async () => expect(await isInWindow(page.getByRole("alert")), "scrolled to").toBe(true));
  // One request in all, to the second server: the user name lost its spaces and the password kept
  // them.
  expect(core.sent("signInWithPassword")).toEqual([["second.example", "mara", " secret "]]);
  expect(await field(page, "Password").inputValue()).toBe(" secret ");

  // The new server hides the password fields, so Enter asks this server for its way and sends it
  // no password.
  await field(page, "Homeserver").fill("third.example");
  await page.keyboard.press("Enter");
  await field(page, "Password").waitFor();
  expect(core.sent("signInWay").at(-1)).toEqual(["third.example"]);
});

it("waits for the browser, and lets an impatient reader cancel and begin again", async () => {
  const page = await openWith({ kind: "SignedOut" });
  core.answers("signInWay", "Browser").answers("cancelSignIn", undefined);
  const waiting = core.holds("signInWithBrowser");
  await button(page, "Sign in").click();
  const first = await waiting;
  await tells(page, "Waiting for the browser. Finish the sign-in there.");
  expect(await button(page, "Sign in").isDisabled()).toBe(true);
  // The button has to be wholly visible, although it appears below the others in the smallest
  // window.
  await vi.waitFor(async () => expect(await isWhole(button(page, "Cancel"))).toBe(true));
  await button(page, "Cancel").click();
  await tells(page, "Sign-in cancelled or timed out.");
  // Cancel had the focus and is gone now. The focus went back to the button that began the
  // sign-in, so Enter can press it again.
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Sign in");

  const again = core.holds("signInWithBrowser");
  await page.keyboard.press("Enter");
  const second = await again;
  // The cancelled login fails only now, while the second one runs, and must not end that one.
  first.refuse("LoginCancelled");
  // The logged line proves that the late refusal was handled. Without this wait the next check
  // could pass before it arrived.
  await vi.waitFor(() => expect(bridge.called("log").at(-1)?.[0]).toContain("the sign-in failed kind=LoginCancelled"));
  await tells(page, "Waiting for the browser. Finish the sign-in there.");
  second.refuse("Network");
  await tells(page, "Sign-in failed:", "The homeserver could not be reached.");

  // No way at all is not worded as a failure: the stage stays empty and only the problem line
  // speaks.
  core.answers("signInWay", "None");
  await button(page, "Sign in").click();
  await tells(page, "", "This homeserver offers no sign-in Talvero can use.");
});

// The page has no attempt of its own here, so the stage, the disabled button and the right to
// cancel all follow from the account.
it("shows a sign-in that ran before the page was there", async () => {
  const page = await openWith({ kind: "SigningIn", step: "Browser" });
  await tells(page, "Waiting for the browser. Finish the sign-in there.");
  expect(await button(page, "Sign in").isDisabled()).toBe(true);
  core.answers("cancelSignIn", undefined);
  await button(page, "Cancel").click();
  await core.asked("cancelSignIn");
});

it("signs the same reader in again after a soft log-out, or out", async () => {
  const userId = "@mara:talvero.test";
  const page = await openWith({ kind: "SoftLoggedOut", userId, way: "Password" });
  await page.getByText("The homeserver asks @mara:talvero.test to sign in again.").waitFor();
  const resuming = core.holds("resumeWithPassword");
  await page.keyboard.type("old");
  await page.keyboard.press("Enter");
  const resumed = await resuming;
  // The user id goes along, which keeps this card, and the password typed into it, on the page.
  core.starts("account", { kind: "SigningIn", step: "Password", userId });
  await tells(page, "Signing in.");
  // A password already sent can't be called back, and signing out is not offered while the sign-in
  // runs.
  expect(await button(page, "Cancel").count()).toBe(0);
  expect(await button(page, "Sign out").count()).toBe(0);
  // The account falls back before the refusal comes, the order in which the page has to rely on
  // its own attempt for a moment.
  core.starts("account", { kind: "SoftLoggedOut", userId, way: "Password" });
  resumed.refuse("WrongPassword");
  await tells(page, "Sign-in failed:", "The user name or the password is wrong.");
  expect(await field(page, "Password").inputValue()).toBe("old");

  // A refused sign-out leaves the card in place and puts its own line where the password problem
  // stood.
  core.refuses("signOut", "Store");
  await button(page, "Sign out").click();
  await page.getByRole("dialog", { name: "Sign out" }).getByRole("button", { name: "Sign out" }).click();
  await page.getByText("The sign-out failed. The log holds the details.").waitFor();
  // Without a user id the card for any reader follows. The notice is looked for as the description
  // of the homeserver field, where it is read out with the focus.
  core.starts("account", { kind: "SignedOut", notice: "ServerNotReached" });
  await page
    .getByRole("textbox", { name: "Homeserver", description: /^Signed out here; the server was not/ })
    .waitFor();
  // The account names no homeserver this time, so the preset one is filled in.
  expect(await field(page, "Homeserver").inputValue()).toBe("matrix.org");
});

it("has its first field ready also when the session ends under an open dialogue", async () => {
  // Opens with the signed-in account of the story, not through the helper, which would wait for a
  // sign-in button.
  const page = await openPage(core, { bridge });
  await page.getByRole("region", { name: "User panel" }).waitFor();
  await page.keyboard.press("Control+,");
  await page.getByRole("dialog", { name: "Settings" }).waitFor();
  // Ends the session while the dialogue still has the focus. The field must hold it afterwards,
  // and must show the server of the ended session.
  core.starts("account", { kind: "SignedOut", notice: "SessionEnded", homeserver: "kitchen.example" });
  await button(page, "Sign in").waitFor();
  expect(await focused(page)).toBe("Homeserver");
  expect(await field(page, "Homeserver").inputValue()).toBe("kitchen.example");
});

it("says why a stored account can't be opened, tries again, and leaves it only once the reader agrees", async () => {
  core.starts("account", { kind: "Unavailable", trouble: "DiskFull" });
  const page = await openPage(core, { bridge, ...LEAST_SIZE });
  await page.getByText("The disk is full. Make some room, then try again.").waitFor();
  core.refuses("reopenAccount", "Failed").answers("leaveAccount", undefined);
  await button(page, "Try again").click();
  await tells(page, "", "It can still not be opened.");
  // The button keeps the focus after a failed try, so the reader can press it again straight away.
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Try again");
  await button(page, "Sign in anew").click();
  // Gives the page time to send something wrongly. Checked at once, the empty list below would
  // prove little.
  await settled(page);
  expect(core.sent("leaveAccount")).toEqual([]);
  // The button of the same name inside the dialogue is the agreement; only this one sends the
  // request.
  await page.getByRole("dialog").getByRole("button", { name: "Sign in anew" }).click();
  await core.asked("leaveAccount");
});
