/*
 * Drives the media library over stubbed homeserver calls, and in the last table over a local HTTP
 * server, to see which bytes come out: kept ones, a homeserver's thumbnail, or a picture drawn
 * from the whole file. Each test builds its own library over a new folder and database, so nothing
 * kept by one answers another. The stubs steer the path: a refused thumbnail sends the library to
 * the whole file, and the time limit passed to them tells the short first try from the patient
 * second one.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { Content } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { connect } from "../session/connection.ts";
import { homeserverOver } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Database } from "../storage/database.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { encryptFile } from "./attachment-cipher.ts";
import { MediaLibrary } from "./media-library.ts";

const ADDRESS = "mxc://x/file";
const JSON_TYPE = { "content-type": "application/json" };

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "talvero-media-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The same stubs answer directly and as `background`. The closing signal stays unaborted, so a
 * Network error counts as hesitation and earns the second try.
 */
const libraryOver = (homeserver: Partial<SessionContext["homeserver"]>): MediaLibrary =>
  new MediaLibrary({
    folder,
    database: new Database(":memory:", SESSION_TABLES),
    vault: new Vault(new Uint8Array(32)),
    homeserver: { ...homeserver, background: homeserver },
    closing: new AbortController().signal,
  } as unknown as SessionContext);

test("an encrypted file is shown only as its sender sent it, whoever else names its address", async () => {
  const { bytes, key } = await encryptFile(Buffer.from("the real one"));
  let served: Uint8Array = Buffer.from("another one");
  const library = libraryOver({ mediaFile: async () => served });
  const encrypted = { address: ADDRESS, key: key as unknown as Content };

  // This keeps "another one" under the bare address. The encrypted source is kept under the
  // address and a hash of its key, so it can't pick these bytes up.
  expect(`${await library.whole({ address: ADDRESS, key: undefined })}`).toBe("another one");
  await expect(library.whole(encrypted)).rejects.toThrow("the file was changed on its way");
  served = bytes;
  expect(`${await library.whole(encrypted)}`).toBe("the real one");
  // An empty file would fail the hash check, so the right answer here can only come from the
  // cache.
  served = new Uint8Array();
  expect(`${await library.whole(encrypted)}`).toBe("the real one");
});

test("pictures of which nothing comes hold up no others, and come in the end", async () => {
  const png = await canvas(40, 30).png().toBuffer();
  const limits: (number | undefined)[] = [];
  const library = libraryOver({
    mediaFile: async (address, { timeoutMs } = {}) => {
      // Lies between the two limits of the library: the first try comes with 4000 ms and fails,
      // the second with 60,000 ms and gets the picture.
      const isSilent = address.includes("silent") && (timeoutMs ?? 0) < 10_000;
      if (!isSilent) return png;
      limits.push(timeoutMs);
      await new Promise((resolve) => setTimeout(resolve, 100));
      throw new HomeserverError({ kind: "Network", message: "nothing came" });
    },
    mediaThumbnail: async () => {
      throw new HomeserverError({ kind: "Failed", message: "the homeserver makes no small pictures" });
    },
  });
  const came: string[] = [];
  const names = ["silent 1", "silent 2", "silent 3", "there"];
  await Promise.all(
    names.map(async (name) => {
      await library.fitted({ address: `mxc://x/${name}`, key: undefined }, 40, 30);
      came.push(name);
    }),
  );
  // One short try for each of the three silent names: silence is not asked again on the spot, but
  // handed to the queue of the hesitant.
  expect(limits).toHaveLength(3);
  expect([...came].sort()).toEqual(names);
});

test("a picture that the homeserver could not give for a moment comes all the same", async () => {
  const png = await canvas(40, 30).png().toBuffer();
  let failures = 0;
  const library = libraryOver({
    mediaThumbnail: async () => {
      failures += 1;
      // Calls 1 and 2 fail and the third, the last that the library makes, brings the picture.
      // Without a `mediaFile` stub there is no whole file to fall back on.
      if (failures < 3) throw new HomeserverError({ kind: "Server", message: "the homeserver answered with 502" });
      return png;
    },
  });
  expect((await library.avatar(ADDRESS, 40)).length).toBeGreaterThan(0);
});

test("a picture that is slow to come waits for none of those that never do", async () => {
  const png = await canvas(40, 30).png().toBuffer();
  const library = libraryOver({
    mediaFile: async (address, { timeoutMs = 0 } = {}) => {
      if (timeoutMs < 10_000) throw new HomeserverError({ kind: "Network", message: "nothing came" });
      // A promise that stays pending keeps its place in the queue for good.
      return address.includes("slow") ? png : new Promise(() => undefined);
    },
    mediaThumbnail: async () => {
      throw new HomeserverError({ kind: "Failed", message: "the homeserver makes no small pictures" });
    },
  });
  const shown = (name: string) => library.fitted({ address: `mxc://x/${name}`, key: undefined }, 40, 30);
  // Twelve are more than the 3 places for first tries, and fewer than the 20 for hesitant ones, so
  // "slow" still finds a place among those that hang.
  for (let index = 0; index < 12; index += 1) void shown(`silent ${index}`);
  expect((await shown("slow")).length).toBeGreaterThan(0);
});

test("a small picture of some homeserver's making is shown as it is only when it is one", async () => {
  let made: Uint8Array = await canvas(800, 600).png().toBuffer();
  const library = libraryOver({ mediaThumbnail: async () => made });
  // Each call needs a name of its own, or the cache would answer with the picture made before.
  const shown = async (name: string) => {
    const { format, width } = await sharp(
      await library.fitted({ address: `mxc://x/${name}`, key: undefined }, 800, 600),
    ).metadata();
    return `${format} ${width}`;
  };
  // 800 by 600 is 480,000 pixels, below the 2,000,000 that pass unchanged, so it stays a PNG.
  expect(await shown("small")).toBe("png 800");
  made = await canvas(6000, 6000).png().toBuffer();
  // 36,000,000 pixels are too many to pass as they are, but few enough to be drawn: fitted inside
  // 800 by 600, the square becomes 600 wide.
  expect(await shown("large")).toBe("webp 600");
  made = Buffer.from("<svg xmlns='http://www.w3.org/2000/svg'/>");
  await expect(shown("drawing")).rejects.toThrow("unsupported");
});

const canvas = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: "#c0ffee" } });
/** A moving picture's first bytes, which say how large it is. */
const gif = (side: number): Buffer => {
  const bytes = Buffer.from("GIF89a\0\0\0\0\0\0\0,\0\0\0\0\0\0\0\0\0\x02\x02D\x01\0;", "latin1");
  // Width and height stand here twice, for the whole screen and for its one frame. Each takes 16
  // bits, so a side above 65,535 would throw.
  for (const at of [6, 8, 18, 20]) bytes.writeUInt16LE(side, at);
  return bytes;
};

// The two GIFs meet different limits: 60,000 squared is over the 120,000,000 pixels at which sharp
// itself refuses, while 5000 squared, 25,000,000, passes that and fails the 16,000,000 for slow
// kinds. The last file exceeds 24 MiB while it is loaded.
test.each<[string, () => Promise<Uint8Array> | Uint8Array, string]>([
  ["a picture under another name", () => canvas(1600, 800).jpeg().toBuffer(), "webp 400x200"],
  ["a drawing that would take minutes", () => Buffer.from("<svg xmlns='http://www.w3.org/2000/svg'/>"), "unsupported"],
  ["a GIF that would fill the memory", () => gif(60_000), "limit"],
  ["one that is too slow to be read", () => gif(5000), "too large to be drawn"],
  ["a file of 45 MB", () => Buffer.alloc(45_000_000), "the file has more than"],
])("draws what is a picture by its bytes, within limits: %s", async (_, make, expected) => {
  const file = await make();
  const server = createServer((question, answer) => {
    if (question.url?.includes("/thumbnail/"))
      return answer.writeHead(404, JSON_TYPE).end('{ "errcode": "M_NOT_FOUND" }');
    // Without its length beforehand.
    for (let start = 0; start < file.length; start += 1_000_000) answer.write(file.subarray(start, start + 1_000_000));
    answer.end();
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const connection = connect({ baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}` });
  const library = libraryOver(homeserverOver(connection, "@kim:x"));
  // What the message claims is wrong for every row, so a result that followed its type or size
  // would show.
  const message = { msgtype: "m.image", url: ADDRESS, info: { mimetype: "image/png", size: 100, w: 10, h: 10 } };
  const outcome = await library.picture(message, 400, 300).then(
    async (picture) => {
      const { format, width, height } = await sharp(picture).metadata();
      return `${format} ${width}x${height}`;
    },
    (error: Error) => error.message,
  );
  expect(outcome).toContain(expected);
  connection.close();
  server.close();
});
