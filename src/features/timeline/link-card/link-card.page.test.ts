/*
 * Runs link cards on a whole page against a stubbed core, from the message that carries a link to
 * the preview, picture, removal and player. Each test scripts the core's answers first, opens the
 * page, and then feeds timeline changes or presses buttons. It checks both what is drawn and which
 * requests went out. Where a request must not happen, the test lets the page settle before it
 * reads the list, as a count taken too early would pass for the wrong reason.
 */
import { expect, test } from "vitest";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { LinkPreview } from "../../../shared/core-port/reading.ts";
import { findingsOn } from "../../../testing/accessibility.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { colourPicture } from "../../../testing/pictures.ts";
import { message } from "../../../testing/records.ts";
import { livelyAccount, people, reconnect } from "../../../testing/stories.ts";
import { StubBridge } from "../../../testing/stub-bridge.ts";
import { isWhole, settled } from "../../../testing/test-browser.ts";

const open = builtPages();

const PAGE = "https://example.org/boats";
const PREVIEW: LinkPreview = { url: PAGE, title: "Eleven boats", hasPicture: true, isVideo: false };
/**
 * The overrides are spread last, so a test can replace the link itself or add rights such as
 * `canEdit`.
 */
const linked = (more: Partial<MessageItem> = {}): MessageItem => message(people.priya, PAGE, { link: PAGE, ...more });
/**
 * One preview answers for whichever message asks; a test that needs two different ones answers
 * `linkPreview` again.
 */
const roomOf = (preview: LinkPreview, ...values: MessageItem[]) =>
  livelyAccount()
    .starts("timeline", [{ kind: "Reset", values }])
    .answers("linkPreview", preview);

test("a card shows once its picture has come, or without one that fails, and its title opens the page", async () => {
  const core = roomOf(PREVIEW, linked(), linked());
  // Both requests are held before the page opens, so the test settles the two pictures one at a
  // time.
  const coming = core.holds("linkPicture");
  const failing = core.holds("linkPicture");
  const bridge = new StubBridge();
  const page = await open(core, { bridge });
  const cards = page.getByRole("group", { name: "Link preview" });
  const first = await coming;
  // The first two arguments are skipped; the rest is the size asked for, not the size drawn.
  expect(first.args.slice(2)).toEqual([800, 600]);
  const second = await failing;
  // Both previews claim a picture, and neither has come or failed yet, so no card may be visible.
  expect(await cards.count()).toBe(0);
  first.answer(await colourPicture(1600, 800, "red"));
  await cards.waitFor();
  // The picture is twice as wide as high: a width of 399 gives 199.5, drawn as 200.
  expect(await cards.locator("img").boundingBox()).toMatchObject({ width: 399, height: 200 });
  second.refuse("NotFound");
  await expect.poll(() => cards.count()).toBe(2);
  // The second card appears without an image, so two cards share one picture.
  expect(await cards.locator("img").count()).toBe(1);
  await cards.last().getByRole("link", { name: "Eleven boats" }).click();
  await expect.poll(() => bridge.called("openInBrowser")).toEqual([[PAGE]]);
});

// Without "Embeds" there is no card and no request; without "LinkMedia" the card comes, but its
// picture is never asked for, although the preview has one.
test.each([
  ["Embeds", 0],
  ["LinkMedia", 1],
])("with %s off a new message asks for no more than it shows", async (off, previews) => {
  const core = roomOf(PREVIEW, message(people.priya, "Hi")).answers("settingFlag", (flag) => flag !== off);
  const page = await open(core);
  await page.getByText("Hi", { exact: true }).waitFor();
  // The link arrives only after the first message is on screen, so the flags are tried on a
  // message added to an open timeline.
  core.feeds("timeline", [{ kind: "PushBack", value: linked() }]);
  await page.getByText(PAGE).waitFor();
  await expect.poll(() => page.getByRole("group", { name: "Link preview" }).count()).toBe(previews);
  await settled(page);
  expect([core.sent("linkPreview").length, core.sent("linkPicture").length]).toEqual([previews, 0]);
});

test("a message that is edited to lead elsewhere shows the other page's picture", async () => {
  const [before, other] = [linked(), "https://example.org/trains"];
  const core = roomOf(PREVIEW, before).answers("linkPicture", await colourPicture(1600, 800, "red"));
  const page = await open(core);
  const picture = page.getByRole("group", { name: "Link preview" }).locator("img");
  expect(await picture.boundingBox()).toMatchObject({ height: 200 });
  // The new answers must be in place before the edit is fed, since the edit sets off the requests
  // that use them.
  core.answers("linkPreview", { ...PREVIEW, url: other }).answers("linkPicture", await colourPicture(800, 600, "red"));
  const after = { ...before, link: other, contentRevision: before.contentRevision + 1 };
  core.feeds("timeline", [{ kind: "Set", index: 0, value: after }]);
  // At 800 by 600 the height is three quarters of the width: 399 gives 299.25, drawn as 299. The
  // change from 200 shows that the old picture is gone.
  await expect.poll(() => picture.boundingBox()).toMatchObject({ height: 299 });
});

test("a link that the reader sends has its card once the homeserver has the message", async () => {
  // Takes the event id off the message, since a card asks for its preview only when there is one.
  const { eventId: _, ...item } = linked();
  const echo: MessageItem = { ...item, isOwn: true, isLocalEcho: true, sendState: "Sending" };
  const core = roomOf({ ...PREVIEW, hasPicture: false }, echo);
  const page = await open(core);
  await page.getByText(PAGE).waitFor();
  await settled(page);
  expect(core.sent("linkPreview")).toEqual([]);
  // The same item now has an event id, which is what allows the request.
  core.feeds("timeline", [{ kind: "Set", index: 0, value: { ...echo, eventId: "$sent", sendState: "Sent" } }]);
  await page.getByRole("group", { name: "Link preview" }).waitFor();
});

test("a card that could not be had without a network comes with it", async () => {
  const core = roomOf({ ...PREVIEW, hasPicture: false }, linked()).refuses("linkPreview", "Network");
  const page = await open(core);
  // The refused request must have gone out before the answer changes, or the test would never see
  // the failure.
  await core.asked("linkPreview");
  await settled(page);
  core.answers("linkPreview", { ...PREVIEW, hasPicture: false });
  reconnect(core);
  await page.getByRole("group", { name: "Link preview" }).waitFor();
  // A second reconnect finds the preview already there. The count stays at two: one refused
  // request and one answered.
  reconnect(core);
  await settled(page);
  expect(core.sent("linkPreview")).toHaveLength(2);
});

test("whoever may edit a message removes its cards for everybody, after a question unless Shift is held", async () => {
  const own = linked({ canEdit: true });
  // Two messages have cards, but only the second may be edited, so a single remove button is
  // expected.
  const core = roomOf({ ...PREVIEW, hasPicture: false }, linked(), own).refuses("removeLinkPreview", "Forbidden", "no");
  const page = await open(core);
  const cards = page.getByRole("group", { name: "Link preview" });
  await expect.poll(() => cards.count()).toBe(2);
  const remove = page.getByRole("button", { name: "Remove Embeds" });
  expect(await remove.count()).toBe(1);
  await remove.click();
  expect(await findingsOn(page.getByRole("dialog"))).toEqual([]);
  await page.getByRole("dialog").getByRole("button", { name: "Cancel" }).click();
  await settled(page);
  expect(core.sent("removeLinkPreview")).toEqual([]);
  // Shift skips the question, so the request goes out at once and its refusal is reported with the
  // core's own word, "no".
  await remove.click({ modifiers: ["Shift"] });
  await page.getByText("The embeds could not be removed: no.").waitFor();

  // After a removal the preview is asked for again; with no preview in the answer, that card goes
  // and the other stays.
  core.answers("removeLinkPreview", undefined).answers("linkPreview", undefined);
  await remove.click();
  await page.getByRole("button", { name: "Remove All Embeds" }).click();
  await expect.poll(() => cards.count()).toBe(1);
  // Two requests, both for the reader's own message: the refused one with Shift and the confirmed
  // one. The cancelled question sent none.
  expect(core.sent("removeLinkPreview").map(([, itemId]) => itemId)).toEqual([own.itemId, own.itemId]);
});

test("a video page's small picture has room for both of its buttons", async () => {
  // At 60 by 45 the picture is small enough that the buttons could be cut off if the card took its
  // size from it alone.
  const core = roomOf({ ...PREVIEW, isVideo: true }, linked()).answers(
    "linkPicture",
    await colourPicture(60, 45, "red"),
  );
  const page = await open(core);
  const card = page.getByRole("group", { name: "Link preview" });
  await card.waitFor();
  for (const name of ["Play", "Open in Browser"])
    expect(await isWhole(card.getByRole("button", { name })), name).toBe(true);
});

test("a video page plays in its card where the window may frame its player, else in the browser", async () => {
  const video = { ...PREVIEW, isVideo: true };
  const player = { url: "https://www.youtube-nocookie.com/embed/dQw4w9WgXcQ" };
  const [framed, other] = [linked(), linked()];
  // Only the first message's preview has a player, so the two cards take different ways on Play.
  const core = roomOf(video, framed, other)
    .answers("linkPreview", (_, itemId) => (itemId === framed.itemId ? { ...video, player } : video))
    .answers("linkPicture", await colourPicture(800, 450, "red"));
  const bridge = new StubBridge();
  const page = await open(core, {
    bridge,
    // The player's address is answered with an empty page, so the test needs no network.
    prepare: (page) => page.route(`${player.url}**`, (route) => route.fulfill({ contentType: "text/html", body: "" })),
  });
  const play = page.getByRole("group", { name: "Link preview" }).getByRole("button", { name: "Play" });
  await expect.poll(() => play.count()).toBe(2);
  await play.last().click();
  await expect.poll(() => bridge.called("openInBrowser")).toEqual([[PAGE]]);
  await play.first().click();
  const frame = page.locator("iframe[title='Eleven boats']");
  expect(await frame.getAttribute("src")).toBe(`${player.url}?autoplay=1`);
  // At 800 by 450, a width of 399 gives a height of 224.4, drawn as 224: the frame has the
  // picture's proportions.
  expect(await frame.boundingBox()).toMatchObject({ width: 399, height: 224 });
});
