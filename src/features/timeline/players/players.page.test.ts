/*
 * Drives the built page in a browser with a stubbed core, to check what needs real media events,
 * layout, focus and keys. Each test fills a room with chosen messages, finds a player by its
 * file's name and acts as a reader would. The answers are silent sounds of a known length, so the
 * length on show tells which file has come.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import type { MediaInfo, MessageItem } from "../../../shared/core-port/messages.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { message } from "../../../testing/records.ts";
import { silence } from "../../../testing/sounds.ts";
import { livelyAccount, people, rooms } from "../../../testing/stories.ts";
import { StubBridge } from "../../../testing/stub-bridge.ts";
import { focusedName, isWhole } from "../../../testing/test-browser.ts";

const open = builtPages();

/**
 * A small film unless `media` says otherwise; it may override the kind too, which is how sounds
 * and plain files are made.
 */
const withFile = (filename: string, media: Partial<MediaInfo> = {}): MessageItem =>
  message(people.priya, "", { rich: [], media: { kind: "Video", filename, width: 320, height: 180, ...media } });
/**
 * One second longer than the 60 seconds mostly answered: 1:01 is the length that the message
 * tells, 1:00 the one that the element reads.
 */
const film = withFile("boat.mp4", { durationMs: 61_000 });
const sound = withFile("waves.mp3", { kind: "Audio" });
const voice = withFile("voice.ogg", { kind: "Audio", isVoice: true, durationMs: 61_000, waveform: [1, 2, 3] });
/**
 * Only the seedlings room holds the messages. Other rooms are empty, so going to one leaves no
 * player behind.
 */
const roomOf = (...values: MessageItem[]) =>
  livelyAccount()
    .starts("timeline", ({ roomId }) => [{ kind: "Reset", values: roomId.includes("seedlings") ? values : [] }])
    .refuses("timelinePicture", "NotFound");

/**
 * The group around a player is named after its file, so tests with several rows need different
 * file names.
 */
const player = (page: Page, { media }: MessageItem): Locator =>
  page.getByRole("group", { name: media?.filename ?? "", exact: true });
const press = (where: Locator, name: "Play" | "Pause") => where.getByRole("button", { name, exact: true }).click();

test("a film plays in its row once it has come; what is played next pauses it; leaving the room lets go of all", async () => {
  const core = roomOf(film, sound, voice).answers("timelineMedia", silence(60));
  // Keeps the first fetch waiting until the test answers it, so that the row can be seen before
  // its file is there.
  const fetching = core.holds("timelineMedia");
  const page = await open(core, {
    prepare: (page) =>
      page.addInitScript(() => {
        // Set up before the page's own scripts run, so the URLs that they make and release are
        // counted from the start.
        const held = new Set<string>();
        const { createObjectURL, revokeObjectURL } = URL;
        URL.createObjectURL = (bytes: Blob) => {
          const url = createObjectURL(bytes);
          held.add(url);
          return url;
        };
        URL.revokeObjectURL = (url) => {
          held.delete(url);
          revokeObjectURL(url);
        };
        // Puts the set where the check at the end of the test can read it from the page.
        Object.assign(window, { heldUrls: held });
      }),
  });
  await press(player(page, film), "Play");
  // With the file still held back, the length can only be the message's own.
  await player(page, film).getByText("0:00 / 1:01").waitFor();
  (await fetching).answer(silence(60));
  await player(page, film).getByRole("button", { name: "Pause" }).waitFor();
  // The place has moved on, and the length is now the one read from the file.
  await player(page, film)
    .getByText(/^0:0[1-9] \/ 1:00$/)
    .waitFor();

  await press(player(page, voice), "Play");
  await player(page, film).getByRole("button", { name: "Play", exact: true }).waitFor();
  await press(player(page, film), "Play");
  await player(page, voice).getByRole("button", { name: "Play" }).waitFor();
  // Three presses of Play but two fetches: the film still had its file when it was played again.
  expect(core.sent("timelineMedia")).toHaveLength(2);

  await page
    .getByRole("button", { name: /harvest-party/ })
    .first()
    .click();
  // Both files were turned into URLs; none may be left once the room is gone.
  await expect.poll(() => page.evaluate(() => (window as unknown as { heldUrls: Set<string> }).heldUrls.size)).toBe(0);
});

test("a file that comes late does not start over the head of what was played meanwhile", async () => {
  // The sound's fetch is held, while the voice message's is answered at once.
  const core = roomOf(sound, voice).answers("timelineMedia", silence(60));
  const fetching = core.holds("timelineMedia");
  const page = await open(core);
  await press(player(page, sound), "Play");
  await press(player(page, voice), "Play");
  // Pausing and playing again makes sure that the voice message is the last thing asked for when
  // the sound arrives.
  await press(player(page, voice), "Pause");
  await press(player(page, voice), "Play");
  // Twenty seconds, unlike the voice message's sixty, so 0:20 shows that this very file came. It
  // must stand at 0:00.
  (await fetching).answer(silence(20));
  await player(page, sound).getByText("0:00 / 0:20").waitFor();
  await player(page, voice).getByRole("button", { name: "Pause" }).waitFor();
  // The late file is kept, and a press of its own plays it.
  await press(player(page, sound), "Play");
  await player(page, voice).getByRole("button", { name: "Play" }).waitFor();
});

test("a film or sound that can't be played says so, and is fetched anew with the next press", async () => {
  // Three bytes that are no media file: the fetch succeeds and the element then fails.
  const core = roomOf(film, sound).answers("timelineMedia", new Uint8Array([1, 2, 3]));
  const page = await open(core);
  await press(player(page, sound), "Play");
  await player(page, sound).getByText("This file cannot be played.").waitFor();
  await press(player(page, film), "Play");
  await player(page, film).getByText("This file cannot be played.").waitFor();
  core.answers("timelineMedia", silence(60));
  await press(player(page, film), "Play");
  await player(page, film).getByRole("button", { name: "Pause" }).waitFor();
  await press(player(page, sound), "Play");
  await player(page, sound).getByRole("button", { name: "Pause" }).waitFor();
  // Two fetches for each file, as one that failed is forgotten and asked for again.
  expect(core.sent("timelineMedia")).toHaveLength(4);
});

test("the track seeks where it is pressed, and the volume's card closes by a press elsewhere, on its button or on Escape", async () => {
  const core = roomOf(sound).answers("timelineMedia", silence(100));
  const page = await open(core);
  const card = player(page, sound);
  await press(card, "Play");
  await card.getByText(/\/ 1:40/).waitFor();
  const track = card.getByRole("slider", { name: "Seek" });
  const { width = 0 } = (await track.boundingBox()) ?? {};
  // Half of 1:40 is 0:50. The pattern below accepts up to 0:59, since the sound plays on
  // meanwhile.
  await track.click({ position: { x: width / 2, y: 2 } });
  await card.getByText(/^0:5\d \/ 1:40/).waitFor();

  const button = card.getByRole("button", { name: "Volume" });
  const volume = card.getByRole("slider", { name: "Volume" });
  await button.click();
  const { height = 0 } = (await volume.boundingBox()) ?? {};
  // It waits until the card stands still.
  await volume.click({ position: { x: 8, y: height - 1 } });
  await expect.poll(() => volume.getAttribute("aria-valuenow")).toBe("0");
  // The message's own buttons leave it free up to its top.
  await volume.click({ position: { x: 8, y: 1 } });
  await expect.poll(() => volume.getAttribute("aria-valuenow")).toBe("100");
  // The button has to close the card, not close it and open it again with the same press.
  await button.click();
  expect(await volume.count()).toBe(0);
  await button.click();
  // A press on the track counts as one elsewhere.
  await track.click();
  expect(await volume.count()).toBe(0);
  await button.click();
  await page.keyboard.press("Escape");
  expect(await volume.count()).toBe(0);
});

test("a film from a telephone, narrow as it is, has room for its track", async () => {
  // Much taller than wide, so its picture leaves little width for the controls.
  const upright = withFile("jump.mp4", { width: 1080, height: 1920 });
  const page = await open(roomOf(upright).answers("timelineMedia", silence(100)));
  const card = player(page, upright);
  await press(card, "Play");
  await card.getByText(/\/ 1:40/).waitFor();
  // A click without a position lands in the middle, which again is 0:50 of 1:40.
  await card.getByRole("slider", { name: "Seek" }).click();
  await card.getByText(/^0:5\d \/ 1:40/).waitFor();
});

// Very wide, very tall and very small: the shapes that leave the controls least room.
test.each([
  [4000, 1],
  [1, 4000],
  [96, 64],
])("the controls of a film of %i by %i pixels lie within it, side by side", async (width, height) => {
  const small = withFile("stamp.mp4", { width, height });
  const page = await open(roomOf(small).answers("timelineMedia", silence(100)));
  const card = player(page, small);
  // A part that has no box counts as an empty one at the window's corner.
  const boxOf = async (part: Locator) => {
    const { x = 0, y = 0, width = 0, height = 0 } = (await part.boundingBox()) ?? {};
    return { left: x, top: y, right: x + width, bottom: y + height };
  };
  const isWithin = async (part: Locator): Promise<boolean> => {
    // The card is measured anew with each part, so a change of its size between two checks does no
    // harm.
    const [inner, outer] = await Promise.all([boxOf(part), boxOf(card)]);
    return (
      inner.left >= outer.left && inner.top >= outer.top && inner.right <= outer.right && inner.bottom <= outer.bottom
    );
  };
  // Before the first press the film's only button of this name is the one on its picture.
  const disc = card.getByRole("button", { name: "Play", exact: true });
  expect(await isWithin(disc)).toBe(true);
  await disc.click();
  await card.getByText(/\/ 1:40/).waitFor();
  for (const name of ["Pause", "Volume", "Full Screen", "Download"]) {
    const button = card.getByRole("button", { name });
    // The name tells which button failed.
    expect(await isWithin(button), name).toBe(true);
    // Fails where another one lies over it.
    await button.click({ trial: true });
  }
  expect(await isWithin(card.getByRole("slider", { name: "Seek" }))).toBe(true);
});

test("the keyboard that began a film can stop it at once", async () => {
  const page = await open(roomOf(film).answers("timelineMedia", silence(60)));
  const button = (name: string) => player(page, film).getByRole("button", { name, exact: true });
  await button("Play").focus();
  await page.keyboard.press("Enter");
  await button("Pause").waitFor();
  // Nothing is focused by hand in between. The focus must have passed from the pressed button to
  // Pause, or this key would reach nothing.
  await page.keyboard.press("Enter");
  await button("Play").waitFor();
});

test("the keyboard moves a sound's track and its volume", async () => {
  const page = await open(roomOf(sound).answers("timelineMedia", silence(100)));
  const card = player(page, sound);
  await press(card, "Play");
  await card.getByText(/\/ 1:40/).waitFor();
  // The focus goes from the play button to the track, which comes next in the row.
  await page.keyboard.press("Tab");
  await page.keyboard.press("End");
  await card.getByText("1:40 / 1:40").waitFor();
  // An arrow leads five seconds: from 1:40 back to 1:35.
  await page.keyboard.press("ArrowLeft");
  await card.getByText(/^1:3\d/).waitFor();

  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  const volume = card.getByRole("slider", { name: "Volume" });
  // No Tab is needed after opening the card, as the focus is on its slider already. One step takes
  // 100 to 90.
  await page.keyboard.press("ArrowDown");
  await expect.poll(() => volume.getAttribute("aria-valuenow")).toBe("90");
  await page.keyboard.press("Escape");
  expect(await volume.count()).toBe(0);
  // Closing gives the focus back to the button, so that the keyboard keeps its place.
  expect(await focusedName(page)).toBe("Volume");
});

test.each([
  ["film", film],
  ["sound", sound],
])("the keyboard reaches a %s's download", async (_, item) => {
  const page = await open(roomOf(item));
  await page.getByRole("textbox", { name: /^Message/ }).press("Shift+Tab");
  const download = player(page, item).getByRole("button", { name: "Download" });
  await expect
    .poll(async () => {
      // One more Tab for each try, so the test need not know how many stops lie between.
      await page.keyboard.press("Tab");
      // Focus alone is not enough: the button must also be fully opaque, or a reader would not see
      // where they are.
      return download.evaluate((one) => one === document.activeElement && getComputedStyle(one).opacity === "1");
    })
    .toBe(true);
});

test.each([
  ["film", film],
  ["sound", sound],
  ["file", withFile("plan.pdf", { kind: "File" })],
])("the message's toolbar leaves a %s's download free", async (_, item) => {
  // The item follows a voice message and continues its group, so it is tested as a row with
  // another above it.
  const page = await open(roomOf(voice, { ...item, continuesGroup: true }));
  await player(page, item).hover();
  await page.getByRole("toolbar", { name: "Message actions" }).waitFor();
  expect(await isWhole(player(page, item).getByRole("button", { name: "Download" }))).toBe(true);
});

test("a voice message's wave is whole in a narrow column too", async () => {
  const page = await open(roomOf(voice), { width: 752, height: 400 });
  // The wave is hidden from assistive tools and has no name, so it is found by that mark and the
  // nested bars.
  const wave = player(page, voice).locator("[aria-hidden=true]", { has: page.locator("div > div") });
  await wave.waitFor();
  // What the content needs beyond the visible width; zero means that no bar is cut off.
  expect(await wave.evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
});

test("a film fills the window, and the window the screen, until Escape is pressed or its room is left", async () => {
  const bridge = new StubBridge();
  const page = await open(roomOf(film).answers("timelineMedia", silence(60)), { bridge });
  const card = player(page, film);
  await press(card, "Play");
  await card.getByRole("button", { name: "Full Screen" }).click();
  // Matches only while the frame is shown as a popover, so it finds nothing after Escape.
  const frame = card.locator(":popover-open");
  expect(await frame.boundingBox()).toEqual({ x: 0, y: 0, width: 1280, height: 800 });
  // Moves the pointer over the film, after which the controls must become fully visible.
  await page.mouse.move(300, 300);
  // The track's parent is the whole row of controls.
  const controls = card.getByRole("slider", { name: "Seek" }).locator("..");
  await expect.poll(() => controls.evaluate((bar) => getComputedStyle(bar).opacity)).toBe("1");
  expect(await card.getByRole("button", { name: "Download" }).count()).toBe(0);
  await page.keyboard.press("Escape");
  await card.getByRole("button", { name: "Download" }).waitFor({ state: "attached" });
  expect(await frame.count()).toBe(0);
  // The window's full screen is asked for once and given back once.
  await expect.poll(() => bridge.called("setFullScreen")).toEqual([[true], [false]]);

  await card.getByRole("button", { name: "Full Screen" }).click();
  // Leaving the room takes the player away without Escape, and the screen must be given back all
  // the same.
  await bridge.tells("onOpenRoom", { roomId: rooms.harvest.roomId });
  await expect.poll(() => bridge.called("setFullScreen")).toEqual([[true], [false], [true], [false]]);
});
