/*
 * Drives the built page in a real browser against a scripted core, to check what the reader is
 * told about the connection, about verifying this device and about verifying a person. A test
 * scripts how the streams begin, opens the page, then feeds, ends or refuses and waits for words,
 * focus or dialogues. Whatever concerns the reader's own device is expected in the notices, and
 * whatever concerns a person in a dialogue. Before it feeds a verification, a test waits until the
 * page follows that stream, since the stream opens only in answer to a press.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, it, vi } from "vitest";
import { LEAST_SIZE } from "../../composition/main/window-zoom.ts";
import type { IncomingRequest, VerificationStart } from "../../shared/core-port/encryption.ts";
import { builtPages } from "../../testing/built-page.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { livelyAccount, people } from "../../testing/stories.ts";
import { focusedName, spokenOn } from "../../testing/test-browser.ts";

const openPage = builtPages();
const emojis = [
  { symbol: "🐶", description: "Dog" },
  { symbol: "🐱", description: "Cat" },
];

let core: ScriptedCore;
// The tests change the script as they go, so each one gets a core of its own.
beforeEach(() => {
  core = livelyAccount();
});

/**
 * Without `exact`, Playwright takes any button whose name contains the words, whatever their case.
 */
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
/**
 * Looks through the whole page, so counting it also shows whether the emoji are drawn in two
 * places.
 */
const compared = (page: Page) => page.getByRole("list", { name: "Emoji to compare" });

it("says that it connects only where that takes long", async () => {
  core.starts("account", { kind: "SignedIn", userId: people.mara.userId, sync: "Idle" });
  const prepare = async ({ clock }: Page): Promise<void> => {
    await clock.install();
    // With the clock paused, the page's timers run only when the test moves time on. A slow
    // machine therefore cannot bring the line up before its absence is checked.
    await clock.pauseAt(Date.now() + 60_000);
  };
  const page = await openPage(core, { prepare });
  // `count` does not wait, so the region has to be there first, or a page not yet drawn would pass
  // as one that says nothing. Attached is enough, because the region may still be empty.
  await page.getByRole("region", { name: "Notices" }).waitFor({ state: "attached" });
  const line = page.getByText("Connecting to the homeserver.");
  expect(await line.count()).toBe(0);
  await page.clock.runFor(2000);
  await line.waitFor();
});

it("says how long the homeserver makes the reader wait, and nothing of a short wait", async () => {
  // The end of the wait is a point in time, not a length. It is worked out at the call, so the
  // minute fed later starts when it is fed and not when the page opened.
  const until = (ms: number) => ({
    kind: "SignedIn" as const,
    userId: people.mara.userId,
    sync: "Running" as const,
    waitsUntilMs: Date.now() + ms,
  });
  core.starts("account", until(4000));
  // The clock is installed but not paused: time passes as usual until `runFor` jumps over the
  // whole minute.
  const page = await openPage(core, { prepare: ({ clock }) => clock.install() });
  await page.getByRole("region", { name: "Notices" }).waitFor({ state: "attached" });
  const line = page.getByText(/^The homeserver asks to wait\. What you did takes \d\d seconds more\.$/);
  expect(await line.count()).toBe(0);
  core.feeds("account", until(60_000));
  await line.waitFor();
  // The line has to go by the clock alone, as the core feeds nothing more.
  await page.clock.runFor(60_000);
  await line.waitFor({ state: "detached" });
});

it("verifies this device with another one, in the notices", async () => {
  core.starts("encryptionNotice", { verification: { kind: "Unverified" } });
  const page = await openPage(core);
  // The second press of the double click must not ask again; the single follower counted below
  // proves it.
  await button(page, "Verify with another device").dblclick();
  await page.getByText("Request sent. Accept it on your other device.").waitFor();
  await core.followed("verification", { kind: "Request" });
  expect(core.follows("verification")).toHaveLength(1);
  core.feeds("verification", { kind: "Ready" });
  await page.getByText("Accepted. Waiting for the emoji.").waitFor();
  core.feeds("verification", { kind: "Comparing", emojis });
  // Inner text breaks between symbol and description, so the first item reads "🐶\nDog". Polling is
  // needed because the items are read at once, without waiting for them to be drawn.
  await expect.poll(() => compared(page).getByRole("listitem").allInnerTexts()).toEqual(["🐶\nDog", "🐱\nCat"]);

  // A refused answer leaves the choice open and the focus on the pressed button, which is why
  // Enter alone can try again below.
  core.refuses("confirmVerification", "Network");
  await button(page, "They match").click();
  await page.getByText("The answer could not be sent. Try again.").waitFor();
  expect(await focusedName(page)).toBe("They match");
  // The hold is set up before the key press and awaited after it. Until `answer` is given the call
  // stays under way, and the other choice has to be disabled for that time.
  const answering = core.holds("confirmVerification");
  await page.keyboard.press("Enter");
  const answer = await answering;
  expect(await button(page, "They don't match").isDisabled()).toBe(true);
  // The stream reports the confirmation before the call itself is answered, so the page has to
  // cope with this order. The pressed button goes, and the focus moves to the region instead of to
  // a button beside it.
  core.feeds("verification", { kind: "Confirmed" });
  answer.answer(undefined);
  await page.getByText("Confirmed here. Confirm on the other side too.").waitFor();
  expect(await focusedName(page), "a second Enter must not cancel").toBe("Notices");

  // A stream that ends without an error leaves its last state to speak, here the cancellation. The
  // end with an error further down gives "Verification failed." instead.
  core.feeds("verification", { kind: "Cancelled", reason: "by them" });
  core.ends("verification");
  await page.getByText("Verification cancelled.").waitFor();
  await button(page, "Verify with another device").click();
  await core.followed("verification");
  core.ends("verification", { kind: "Network", message: "no connection" });
  await page.getByText("Verification failed.").waitFor();
  await button(page, "Verify with another device").click();
  await core.followed("verification");
  await button(page, "Cancel").click();
  await page.getByText("This device is not verified.").waitFor();
  // Pressing Cancel has to stop following the stream, not just hide it. That may happen slightly
  // after the notice returns, hence the waiting.
  await vi.waitFor(() => expect(core.follows("verification")).toEqual([]));
});

it("keeps whoever accepts a request by keyboard at the notices, where the emoji come", async () => {
  const request: IncomingRequest = { flowId: "flow", userId: people.mara.userId, isOwnDevice: true };
  // Two notices stand together here. Declining takes away only the request, and the recovery
  // notice stays.
  core
    .starts("encryptionNotice", { recovery: "EnterKey", verification: { kind: "Request", request } })
    .answers("declineRequest", undefined);
  const page = await openPage(core);
  // Focus and Enter stand in for a click because the test is about where the keyboard is
  // afterwards.
  await button(page, "Decline").focus();
  await page.keyboard.press("Enter");
  core.starts("encryptionNotice", { recovery: "EnterKey" });
  // After declining there is nothing more to do here, so the focus goes to the message field,
  // whose name starts with "Message".
  await vi.waitFor(async () => expect(await focusedName(page), "goes on writing").toMatch(/^Message/));
  core.starts("encryptionNotice", { verification: { kind: "Request", request } });
  await button(page, "Decline").focus();
  // Accept is the next stop after Decline, so this Enter accepts.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await core.followed("verification");
  // The request is gone from the notices while its verification still runs. The emoji must appear
  // all the same.
  core.starts("encryptionNotice", {});
  core.feeds("verification", { kind: "Comparing", emojis });
  await compared(page).waitFor();
  // Two Tabs reach the button only from a focus that stayed at the notices.
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  expect(await focusedName(page)).toBe("They match");

  // The line of a verification that succeeds only goes.
  const said = await spokenOn(page);
  // Listening began just before this, so the list holds only what the ending itself makes the page
  // say.
  core.feeds("verification", { kind: "Done" });
  core.ends("verification");
  await expect.poll(said).toEqual(["Verified."]);
});

it("says on a verified device, too, that its verification of another one came to nothing", async () => {
  const request: IncomingRequest = { flowId: "flow", userId: people.mara.userId, isOwnDevice: true };
  core.starts("encryptionNotice", { verification: { kind: "Request", request } });
  const page = await openPage(core);
  await button(page, "Accept").click();
  await core.followed("verification");
  // From here the core has no notice for this device, so the words below can only come from the
  // verification that is still followed.
  core.starts("encryptionNotice", {});
  core.feeds("verification", { kind: "Confirmed" });
  await page.getByText("Confirmed here. Confirm on the other side too.").waitFor();
  // A protocol code as the reason leads to the same sentence as the plain words "by them" in other
  // tests.
  core.feeds("verification", { kind: "Cancelled", reason: "m.mismatched_sas" });
  core.ends("verification");
  await page.getByText("Verification cancelled.").waitFor();
});

it("tells the end of a verification once: not again as the device is verified by another way", async () => {
  core.starts("encryptionNotice", { verification: { kind: "Unverified" } });
  const page = await openPage(core);
  await button(page, "Verify with another device").click();
  await core.followed("verification");
  core.feeds("verification", { kind: "Cancelled", reason: "by them" });
  core.ends("verification");
  const told = page.getByText("Verification cancelled.");
  await told.waitFor();
  // Another way to verify is now offered. Once its dialogue is open, the old ending must be gone;
  // the dialogue is awaited first because `count` looks only once.
  core.starts("encryptionNotice", { recovery: "EnterKey" });
  await button(page, "Enter recovery key").click();
  await page.getByRole("dialog", { name: "Enter your recovery key" }).waitFor();
  expect(await told.count()).toBe(0);
});

it("shows a person's verification in its dialogue, and only there", async () => {
  // No display name is given, so the notice and the dialogue's title both fall back to the user
  // ID.
  const request: IncomingRequest = { flowId: "flow", userId: people.jonas.userId, isOwnDevice: false };
  core.starts("encryptionNotice", { verification: { kind: "Request", request } });
  const page = await openPage(core);
  await page.getByText(`${request.userId} wants to verify.`).waitFor();
  // A decline that fails must leave the request in place, as Accept is pressed on it next.
  core.refuses("declineRequest", "Network");
  await button(page, "Decline").click();
  await page.getByText("The verification request could not be declined.").waitFor();

  const opened: VerificationStart[] = [];
  // Given a function, the script hands it what the page asks for, so each opening is recorded. It
  // feeds nothing itself, and the dialogue still says at once that the request was accepted.
  core.starts("verification", (start) => void opened.push(start));
  await button(page, "Accept").dblclick();
  const dialog = page.getByRole("dialog", { name: `Verify ${request.userId}` });
  await dialog.getByText("Accepted. Waiting for the emoji.").waitFor();
  await core.followed("verification");
  expect(opened, "the second press does nothing").toEqual([{ kind: "Accept", flowId: "flow" }]);
  // This device now has a notice of its own. One emoji list on the whole page shows that the
  // person's verification is not drawn in the notices as well.
  core.starts("encryptionNotice", { verification: { kind: "Unverified" } });
  core.feeds("verification", { kind: "Comparing", emojis });
  await compared(page).waitFor();
  expect(await compared(page).count()).toBe(1);
  // Escape closes the dialogue, lets the device's own notice appear and ends the following of the
  // stream.
  await page.keyboard.press("Escape");
  await page.getByText("This device is not verified.").waitFor();
  expect(await dialog.count()).toBe(0);
  await vi.waitFor(() => expect(core.follows("verification"), "Escape cancels").toEqual([]));
});

it("gives a stranger's long name one line of the notices", async () => {
  // The long name comes after the spread and so replaces Jonas's own; in the other order the test
  // would measure a short name.
  const request: IncomingRequest = {
    flowId: "flow",
    ...people.jonas,
    displayName: "N".repeat(250),
    isOwnDevice: false,
  };
  core.starts("encryptionNotice", { verification: { kind: "Request", request } });
  const page = await openPage(core, LEAST_SIZE);
  // Text is matched by part, so the last "N" of the 250 is enough to find the whole line.
  const words = page.getByText("N wants to verify.");
  // A name that wrapped would make the element higher than 50 pixels. The dialogue's title is
  // allowed more room, up to 130.
  expect((await words.boundingBox())?.height).toBeLessThan(50);
  await button(page, "Accept").click();
  const title = page.getByRole("dialog").getByRole("heading");
  expect((await title.boundingBox())?.height).toBeLessThan(130);
});

it("leads from a person to this device when that must be verified first, and from there to the recovery key", async () => {
  const request: IncomingRequest = { flowId: "flow", ...people.jonas, isOwnDevice: false };
  core.starts("encryptionNotice", { verification: { kind: "Request", request } });
  const page = await openPage(core);
  await button(page, "Accept").click();
  await core.followed("verification");
  // Set before the stream ends, so that the device is known to be unverified when the person's
  // verification fails for that reason.
  core.starts("encryptionNotice", { verification: { kind: "Unverified" } });
  core.ends("verification", { kind: "DeviceUnverified", message: "no" });
  const dialog = page.getByRole("dialog", { name: "Verify Jonas Weber" });
  await dialog.getByText(/^Verify this device first/).waitFor();
  // Searched within the dialogue, because the notice for an unverified device offers a button of
  // the same name.
  await dialog.getByRole("button", { name: "Verify with another device" }).click();
  await page.getByText("Request sent. Accept it on your other device.").waitFor();
  expect(await dialog.count()).toBe(0);

  // The recovery key has to be on offer before the verification ends for want of another device;
  // that ending then opens the key's dialogue without a further press.
  core.feeds("encryptionNotice", { recovery: "EnterKey" });
  core.ends("verification", { kind: "NoOtherDevice", message: "no" });
  await page.getByRole("dialog", { name: "Enter your recovery key" }).waitFor();
});

it("says what a person has to do before they can be verified", async () => {
  const request: IncomingRequest = { flowId: "flow", ...people.jonas, isOwnDevice: false };
  core.starts("encryptionNotice", { verification: { kind: "Request", request } });
  const page = await openPage(core);
  await button(page, "Accept").click();
  await core.followed("verification");
  // This failure is one the person has to remedy, so the dialogue stays and says what they must
  // do.
  core.ends("verification", { kind: "NoIdentity", message: "no" });
  await page
    .getByRole("dialog", { name: "Verify Jonas Weber" })
    .getByText(/They have not set up recovery yet/)
    .waitFor();
});

it("shows a person's verification also while recovery is still to be set up", async () => {
  const request: IncomingRequest = { flowId: "flow", ...people.jonas, isOwnDevice: false };
  core
    .starts("recoveryStep", { kind: "SetUp" })
    .starts("encryptionNotice", { verification: { kind: "Request", request } });
  const page = await openPage(core);
  await button(page, "Accept").click();
  await core.followed("verification");
  // The device's own notice is due from here on, yet it must stay off the page while the dialogue
  // tells how the person's verification ended.
  core.starts("encryptionNotice", { verification: { kind: "Unverified" } });
  core.feeds("verification", { kind: "Cancelled", reason: "by them" });
  const dialog = page.getByRole("dialog", { name: "Verify Jonas Weber" });
  await dialog.getByText("Verification cancelled.").waitFor();
  expect(await page.getByText("This device is not verified.").count()).toBe(0);
});
