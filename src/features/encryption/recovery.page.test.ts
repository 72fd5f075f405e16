/*
 * Drives the built page in a browser through recovery set-up, entering a key, verification and
 * identity reset. A scripted core and a stub bridge stand behind the page: a test sets a state or
 * an answer, acts as the reader would, and checks what is shown, what has the focus and what was
 * sent. Answers that are held back let a test change the state while a call is still open. An
 * answer has to be scripted before the action that asks for it.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, it, vi } from "vitest";
import { LEAST_SIZE } from "../../composition/main/window-zoom.ts";
import { builtPages } from "../../testing/built-page.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { conversations, livelyAccount, people } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";
import { settled } from "../../testing/test-browser.ts";

const openPage = builtPages();
const { userId } = people.mara;

/**
 * Made anew before each test, so neither scripted answers nor the record of sent calls carry over.
 */
let core: ScriptedCore;
let bridge: StubBridge;
beforeEach(() => {
  core = livelyAccount();
  bridge = new StubBridge();
});

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
/**
 * Narrows a lookup where names repeat: "Reset identity" is a button both on the page and in the
 * dialog that it opens.
 */
const dialog = (page: Page, name: string) => page.getByRole("dialog", { name, exact: true });
const selection = (page: Page) => page.evaluate(() => window.getSelection()?.toString());
/**
 * An exact name also minds the case. This finds the box labelled "Recovery key" that shows a new
 * key, and not the field "Recovery Key" that takes one.
 */
const newKey = (page: Page) => page.getByRole("textbox", { name: "Recovery key", exact: true });

it("leads a fresh account over its new recovery key to the workspace", async () => {
  // The first attempt is to fail, so that the second one has an old problem to clear.
  core.starts("recoveryStep", { kind: "SetUp" }).refuses("setUpRecovery", "Failed");
  const page = await openPage(core, { bridge });
  // Waits until the button has the focus by itself; the Enter that follows would otherwise go
  // nowhere.
  await button(page, "Set up recovery").and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("Setting up recovery failed. The log holds the details.").waitFor();

  // Held, so that the busy page can be looked at between the request and its answer.
  const settingUp = core.holds("setUpRecovery");
  await page.keyboard.press("Enter");
  const setUp = await settingUp;
  await page.getByText("One moment...").waitFor();
  // The failure of the first attempt has to go as soon as the next one begins, not when it ends.
  expect(await page.getByRole("alert").count()).toBe(0);
  expect(await button(page, "Sign out").isDisabled()).toBe(true);
  core.starts("account", { kind: "SignedIn", userId, sync: "Offline" });
  await page.getByText("Offline. Talvero reconnects when the network is back.").waitFor();
  // The step is passed while the key is still on its way. The page has to stay nevertheless, or
  // the key would come to nobody.
  core.starts("recoveryStep", { kind: "Passed" });
  setUp.answer("EsTc 1234");
  await newKey(page).waitFor();
  // The key is selected without a click, ready to be copied by hand.
  expect(await selection(page)).toBe("EsTc 1234");
  // Neither Escape nor a click beside the dialog may close it, as the key would be lost unsaved.
  await page.keyboard.press("Escape");
  await page.mouse.click(5, 400);
  expect(await newKey(page).inputValue()).toBe("EsTc 1234");
  expect(await page.getByText("Set up recovery").count(), "the page is held with its key").toBeGreaterThan(0);
  // Checked before the button is pressed: showing the key must not count as having saved it.
  expect(core.sent("recoveryKeySaved")).toEqual([]);
  await button(page, "I have saved it").click();
  await page.getByRole("region", { name: "Notices" }).waitFor({ state: "attached" });
  expect(await newKey(page).count()).toBe(0);
  await core.asked("recoveryKeySaved");
});

it("says that the homeserver refuses recovery also once its reader is let in without", async () => {
  core.starts("recoveryStep", { kind: "SetUp" });
  const settingUp = core.holds("setUpRecovery");
  const page = await openPage(core, { bridge });
  await button(page, "Set up recovery").click();
  const setUp = await settingUp;
  // The order matters: the step passes first and the refusal comes second, when the page with its
  // problem line is about to go. The sentence has to reach the reader in the workspace.
  core.starts("recoveryStep", { kind: "Passed" });
  setUp.refuse("Forbidden");
  await page.getByRole("region", { name: "Notices" }).waitFor({ state: "attached" });
  await page.getByText("Setting up recovery failed. The log holds the details.").waitFor();
});

it("keeps a new recovery key on the screen until the reader has it, whatever happens behind it", async () => {
  core
    .starts("encryptionNotice", { recovery: "ResetIdentity" })
    .answers("startIdentityReset", { kind: "None" })
    .answers("finishIdentityReset", "EsTc 5678");
  const page = await openPage(core, { bridge });
  await button(page, "Reset identity").click();
  await dialog(page, "Reset your identity").getByRole("button", { name: "Reset identity" }).click();
  await newKey(page).waitFor();
  // Takes away the notice from which the reset was started; the dialog with the key must not go
  // with it.
  core.starts("encryptionNotice", {});
  await bridge.tells("onOpenRoom", { roomId: conversations.jonas.roomId });
  await core.followed("timeline", { roomId: conversations.jonas.roomId });
  // A soft logout replaces the workspace by the sign-in page, and the key has to stand above that
  // too.
  core.starts("account", { kind: "SoftLoggedOut", userId, way: "Browser" });
  await page.getByRole("heading", { name: "Sign in again" }).waitFor();
  expect(await newKey(page).inputValue()).toBe("EsTc 5678");
  core.starts("account", { kind: "SignedIn", userId, sync: "Running" });
  await page.getByRole("region", { name: "Notices" }).waitFor({ state: "attached" });
  expect(await newKey(page).inputValue()).toBe("EsTc 5678");
  // A full sign-out is the one change here that does remove the key.
  core.starts("account", { kind: "SignedOut" });
  await vi.waitFor(async () => expect(await newKey(page).count()).toBe(0));
});

it("offers what fits when recovery can't simply be set up", async () => {
  core.starts("recoveryStep", { kind: "SetUp", refusal: "RecoveryKey" }).refuses("setUpRecovery", "BackupExists");
  const page = await openPage(core, { bridge });
  const withoutBackup = dialog(page, "Go on without your key backup");
  await button(page, "Set up recovery").click();
  await withoutBackup.getByRole("button", { name: "Cancel" }).click();
  // Gives a wrongly sent request the time to show up before its absence is checked.
  await settled(page);
  expect(core.sent("setUpRecovery")).toEqual([]);
  await button(page, "Set up recovery").click();
  await withoutBackup.getByRole("button", { name: "Set up recovery" }).click();
  await core.asked("setUpRecovery");
  const sentence = page.getByRole("alert");
  await vi.waitFor(async () => expect(await sentence.textContent()).toMatch(/^This account already has a key backup/));

  core.refuses("recover", "WrongRecoveryKey");
  await button(page, "Enter recovery key").click();
  // Nothing is typed yet, and an empty key cannot be sent.
  expect(await button(page, "Continue").isDisabled()).toBe(true);
  // Typed without a click, so the field must have the focus already. The blanks have to arrive as
  // they are: two before and one after.
  await page.keyboard.type("  EsTc ");
  await page.keyboard.press("Enter");
  await page.getByText("That recovery key is not right. Check it and try again.").waitFor();
  expect(core.sent("recover"), "blanks can be part of a passphrase").toEqual([["  EsTc "]]);
  // The refused key stays and is selected, so Enter sends it again and typing replaces it.
  expect(await selection(page), "the field is ready for another key").toBe("  EsTc ");
  core.refuses("recover", "OtherBackup");
  await page.keyboard.press("Enter");
  await page.getByText("That is your recovery key, but your key backup has another one.").waitFor();
  // Has no sentence of its own among the dialog's problems, and so brings up the general one.
  core.refuses("recover", "Network");
  await page.keyboard.press("Enter");
  await page.getByText("The recovery key could not be checked. The log holds the details.").waitFor();
  core.answers("recover", undefined);
  // Replaces the selected text, and the accepted key then closes the dialog.
  await page.keyboard.type("EsTb");
  await page.keyboard.press("Enter");
  await vi.waitFor(async () => expect(await page.getByRole("dialog").count()).toBe(0));
});

it("leads on by the keyboard from a verification with the device that holds the keys", async () => {
  core.starts("recoveryStep", { kind: "SetUp", refusal: "OtherDevice" });
  core.starts("encryptionNotice", { verification: { kind: "Unverified" } }).answers("confirmVerification", undefined);
  // The smallest window is used because there the emoji and their buttons do not fit without
  // scrolling.
  const page = await openPage(core, { bridge, ...LEAST_SIZE });
  await button(page, "Verify with another device").press("Enter");
  await core.followed("verification");
  core.feeds("verification", { kind: "Comparing", emojis: Array(7).fill({ symbol: "🐶", description: "Dog" }) });
  await button(page, "They match").waitFor();
  // True once the lower edge of the button is at or above that of the window.
  const isInWindow = () =>
    button(page, "They match").evaluate((node) => node.getBoundingClientRect().bottom <= window.innerHeight);
  // Asked repeatedly, since the page scrolls only after the emoji are rendered.
  await vi.waitFor(async () => expect(await isInWindow(), "scrolled to").toBe(true));
  await button(page, "They match").press("Enter");
  core.feeds("verification", { kind: "Confirmed" });
  await page.getByText("Confirmed here. Confirm on the other side too.").waitFor();
  core.feeds("verification", { kind: "Done" });
  core.ends("verification");
  // The refusal is gone with the keys at hand, so the extra button leaves the row. The focus has
  // to find its way to the first button that remains.
  core.starts("encryptionNotice", {}).starts("recoveryStep", { kind: "SetUp" });
  await vi.waitFor(async () => expect(await button(page, "Verify with another device").count()).toBe(0));
  await button(page, "Set up recovery").and(page.locator(":focus")).waitFor();
});

// Whichever of the two refusals the page opens with, "Set up recovery" has to end in the reset
// dialog when the identity cannot be reached, and from there in a new key.
it.each(["OtherDevice", "ResetIdentity"] as const)("leads on whoever has lost their keys: %s", async (refusal) => {
  core
    .starts("recoveryStep", { kind: "SetUp", refusal })
    .refuses("setUpRecovery", "IdentityUnreachable")
    .answers("startIdentityReset", { kind: "None" })
    .answers("finishIdentityReset", "EsTc 5678");
  const page = await openPage(core, { bridge });
  await button(page, "Set up recovery").click();
  await dialog(page, "Reset your identity").getByRole("button", { name: "Reset identity" }).click();
  await newKey(page).waitFor();
});

it("goes on by the keyboard where a reset was asked for that is called off", async () => {
  core
    .starts("recoveryStep", { kind: "SetUp", refusal: "ResetIdentity" })
    .answers("startIdentityReset", { kind: "Password" })
    .answers("cancelIdentityReset", undefined);
  const page = await openPage(core, { bridge });
  await button(page, "Reset identity").press("Enter");
  // Confirms the first dialog, whose button needs no click; the scripted answer then asks for the
  // password.
  await page.keyboard.press("Enter");
  await dialog(page, "Confirm with your password").waitFor();
  await page.keyboard.press("Escape");
  // The focus returns to the button that began it all, so the reader can go on without the mouse.
  await button(page, "Reset identity").and(page.locator(":focus")).waitFor();
});

it("resets an identity with the account's password", async () => {
  core
    .starts("encryptionNotice", { recovery: "ResetIdentity" })
    .refuses("startIdentityReset", "Network", "no connection")
    .refuses("finishIdentityReset", "WrongPassword");
  const page = await openPage(core, { bridge });
  await button(page, "Reset identity").click();
  // Leaving the first dialog must not begin a reset, which the empty list of sent calls shows.
  await page.keyboard.press("Escape");
  await settled(page);
  expect(core.sent("startIdentityReset")).toEqual([]);
  await button(page, "Reset identity").click();
  await page.keyboard.press("Enter");
  // The message of the error is part of the sentence here, unlike in the general lines that point
  // to the log.
  await page.getByText("Your identity could not be reset: no connection").waitFor();
  core.answers("startIdentityReset", { kind: "Password" });
  await button(page, "Reset identity").click();
  await page.keyboard.press("Enter");
  await dialog(page, "Confirm with your password").waitFor();
  // A single blank is a possible password and must be sent untrimmed.
  await page.keyboard.type(" ");
  await page.keyboard.press("Enter");
  await page.getByText("That password is not right. Check it and try again.").waitFor();
  core.answers("finishIdentityReset", "EsTc 9");
  await page.keyboard.type("right");
  await page.keyboard.press("Enter");
  await newKey(page).waitFor();
  // The second entry is "right" and not " right": the refused password was selected and so was
  // replaced by typing.
  expect(core.sent("finishIdentityReset")).toEqual([[" "], ["right"]]);
});

it("asks for no password under the hands of a reader who writes by then", async () => {
  core.starts("encryptionNotice", { recovery: "ResetIdentity" }).answers("cancelIdentityReset", undefined);
  // Held, so that the reader can turn to the message field before the core asks for a password.
  const starting = core.holds("startIdentityReset");
  const page = await openPage(core, { bridge });
  await button(page, "Reset identity").click();
  await page.keyboard.press("Enter");
  const { answer } = await starting;
  const field = page.getByRole("textbox", { name: /^Message/ });
  await field.click();
  await page.keyboard.type("half a sen");
  // Arrives in the middle of a word. A dialog that opened now would catch the next keys, so the
  // reset is called off and a line tells of it.
  answer({ kind: "Password" });
  await page.getByText("Your identity was not reset, since you went on meanwhile.").waitFor();
  await page.keyboard.type("tence");
  // Both halves are in the field, which proves that the focus did not leave it in between.
  expect(await field.innerText()).toBe("half a sentence");
});

it("resets an identity once it is approved in the browser, and drops what comes after Cancel", async () => {
  core
    .starts("encryptionNotice", { recovery: "ResetIdentity" })
    .answers("startIdentityReset", { kind: "AccountPage", url: "https://account.example/" })
    .refuses("finishIdentityReset", "NotApproved")
    .answers("cancelIdentityReset", undefined);
  // The bridge reports that no browser opened, so there is no approval to wait for and
  // finishIdentityReset must not be sent.
  bridge.answers("openInBrowser", false);
  const page = await openPage(core, { bridge });
  await button(page, "Reset identity").click();
  await page.keyboard.press("Enter");
  await page.getByText("The account page could not be opened.").waitFor();
  expect(core.sent("finishIdentityReset")).toEqual([]);

  bridge.answers("openInBrowser", true);
  await button(page, "Open the page again").click();
  await page.getByText("The reset was not approved within two minutes.").waitFor();
  // Held, so that Cancel can come while the approval is still awaited.
  const approving = core.holds("finishIdentityReset");
  await button(page, "Open the page again").click();
  const approved = await approving;
  await page.getByText("Waiting for your approval...").waitFor();
  await page.keyboard.press("Escape");
  await core.asked("cancelIdentityReset");
  // This key belongs to the cancelled attempt and comes too late, so it must not be shown.
  approved.answer("EsTc left");

  core.answers("finishIdentityReset", "EsTc right");
  await button(page, "Reset identity").click();
  await page.keyboard.press("Enter");
  await newKey(page).waitFor();
  // Only the key of the second attempt may stand in the box; "EsTc left" here would mean that the
  // late answer got through.
  expect(await newKey(page).inputValue()).toBe("EsTc right");
});
