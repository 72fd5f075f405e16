/*
 * Sends a picture, a text and a film from one account to another over a homeserver, once in an
 * encrypted room and once in a plain one. Both sides follow the room's rows: the sender's give the
 * echo and the upload shares, the receiver's give the item ids by which pictures, bytes and saved
 * files are fetched. The session folders stay until the test has ended, so that its last step can
 * search them for the sent text.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, expect, inject, test } from "vitest";
import { rowsIn } from "../../testing/batch-rows.ts";
import { type CoreFolder, coreFolder } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { followRoom } from "../../testing/open-messages.ts";
import type { CoreSession } from "../interface.ts";

const folders: CoreFolder[] = [];
afterEach(async () => {
  // `splice` empties the shared list, so the second case neither searches nor removes the folders
  // of the first.
  for (const folder of folders.splice(0)) await folder.remove();
});

async function signIn(account: TestAccount): Promise<CoreSession> {
  const folder = coreFolder();
  // Listed before anything is opened, so that a failed login leaves no folder behind.
  folders.push(folder);
  const app = await folder.open();
  const session = await app.loginWithPassword(account.homeserver, account.userName, account.password);
  await account.untilReachable();
  return session;
}

test.each([{ encrypted: true }, { encrypted: false }])(
  "files go to others whole and in small, $encrypted",
  async ({ encrypted }) => {
    const [kim, ada] = await Promise.all([
      newAccount(inject("homeserver"), "kim"),
      newAccount(inject("homeserver"), "ada"),
    ]);
    const roomId = await kim.createRoom({ encrypted, invite: [ada] });
    await ada.join(roomId);
    const theirs = await signIn(ada);
    const mine = await signIn(kim);
    const [from, to] = await Promise.all([followRoom(mine, roomId), followRoom(theirs, roomId)]);

    const picture = await sharp({ create: { width: 1600, height: 800, channels: 3, background: "#c0ffee" } })
      .png()
      .toBuffer();
    const shares: (number | undefined)[] = [];
    // Followed before sending, or the share of 0 expected below could pass unseen.
    from.timeline.followRows((changes) => {
      shares.push(...rowsIn(changes).map((row) => row.uploadPercent));
    });
    const text = Buffer.from("a secret plan");
    // These bytes are no real film, so a small picture for it has to come from `picture`, whose
    // sides are 2 to 1.
    const film = { bytes: Buffer.from("a film"), name: "boat.mp4", mimeType: "video/mp4", picture };
    const files = [
      { bytes: picture, name: "sea.png", mimeType: "image/png", width: 1600, height: 800 },
      { bytes: text, name: "plan.txt", mimeType: "text/plain" },
      film,
    ];
    expect(await from.timeline.composer().sendFiles(files, "look: **sea**")).toEqual({ kind: "Sent" });
    const echo = (await from.reach((rows) => rows.some((row) => row.media?.filename === "sea.png"))).find(
      (row) => row.media,
    );
    // The scale is the smaller of 400/1600 and 300/800, a quarter, which makes 400 by 200.
    expect(await sizeOf(from.timeline.timelinePicture(echo?.itemId ?? "", 400, 300))).toEqual([400, 200]);

    const arrived = await to.reach((rows) => rows.filter((row) => row.media !== undefined).length === 3);
    // The three names rely on the rows standing in the order in which the files were sent.
    const [sea, plan, boat] = arrived.filter((row) => row.media !== undefined);
    expect(sea).toMatchObject({
      body: "look: sea",
      media: { kind: "Image", width: 1600, height: 800, size: picture.length },
    });
    expect(plan).toMatchObject({ body: "", media: { kind: "File", filename: "plan.txt" } });
    expect(shares).toEqual(expect.arrayContaining([0, 100]));
    for (const row of [sea, boat]) {
      const [width, height] = await sizeOf(to.timeline.timelinePicture(row?.itemId ?? "", 400, 300));
      // The receiver's small picture may have another size than 400 by 200, but its shape has to
      // agree to within 0.005.
      expect(width / height).toBeCloseTo(2);
      expect(width).toBeLessThan(1600);
    }
    expect(Buffer.from(await to.timeline.timelineMedia(plan?.itemId ?? ""))).toEqual(text);

    const folder = mkdtempSync(join(tmpdir(), "talvero-saved-"));
    writeFileSync(join(folder, "plan.txt"), "what was there before");
    await to.timeline.saveFile(plan?.itemId ?? "", join(folder, "plan.txt"));
    expect(readFileSync(join(folder, "plan.txt"))).toEqual(text);
    await expect(to.timeline.saveFile(plan?.itemId ?? "", join(folder, "nowhere", "plan.txt"))).rejects.toThrow();
    // Neither a half-written file nor the folder "nowhere" has been made.
    expect(readdirSync(folder)).toEqual(["plan.txt"]);

    // Nothing of it lies open on the disk, in a plain room neither.
    for (const core of folders) {
      const kept = readdirSync(core.path, { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
      for (const file of kept)
        expect(readFileSync(join(file.parentPath, file.name)).includes(text), file.name).toBe(false);
    }
  },
);

async function sizeOf(picture: Promise<Uint8Array>): Promise<[number, number]> {
  const { width, height } = await sharp(await picture).metadata();
  return [width, height];
}
