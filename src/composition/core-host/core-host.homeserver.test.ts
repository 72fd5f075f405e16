/*
 * Drives the core host with the core module against a homeserver, from the page's end of the port.
 * The set-up makes a new account and a folder of its own, and that folder is all that carries the
 * session from the first host to the second. Lists arrive as batches of diffs, so they are folded
 * into rows before they are compared, and polls wait for what the homeserver brings late.
 */
import { join } from "node:path";
import { afterEach, beforeEach, expect, inject, test } from "vitest";
import * as core from "../../matrix-core/module/core-module.ts";
import type { FromCoreHost } from "../../shared/core-host-messages.ts";
import { apply, type ListDiff } from "../../shared/list-diff.ts";
import { HOST_START } from "../../testing/core-host-run.ts";
import { type CoreFolder, coreFolder } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { type Followed, PageEnd } from "../../testing/page-end.ts";
import { RunningHost } from "./running-host.ts";

let ada: TestAccount;
let folder: CoreFolder;
beforeEach(async () => {
  ada = await newAccount(inject("homeserver"), "ada");
  folder = coreFolder();
});
afterEach(() => folder.remove());

/**
 * Both starts within a test use the same folder, so a second host finds what the first has stored.
 * The first must be stopped before that.
 */
async function startHost() {
  const page = new PageEnd();
  const toMain: FromCoreHost[] = [];
  const start = { ...HOST_START, root: folder.path, logFolder: join(folder.path, "logs") };
  const host = await RunningHost.start(core, start, page.port, (message) => toMain.push(message));
  const account = page.follow("account");
  const stop = async (): Promise<void> => {
    page.close();
    await host.stop();
  };
  return { host, page, account, toMain, stop };
}

/** What a followed list holds by now. */
const rowsOf = <Row>({ items }: Followed<readonly ListDiff<Row>[]>): readonly Row[] =>
  items.reduce<readonly Row[]>((rows, batch) => apply(rows, batch), []);

test("a page signs in, finds its room, writes there and is signed in again after a restart", async () => {
  const roomId = await ada.createRoom({ name: "Garden" });
  const { page, account, stop } = await startHost();
  // Polled because the stream can give other states before this one.
  await expect.poll(() => account.items.at(-1)).toEqual({ kind: "SignedOut" });
  expect(await page.request("signInWay", inject("homeserver"))).toBe("Password");
  await page.request("signInWithPassword", inject("homeserver"), ada.userName, ada.password);

  const rooms = page.follow("roomsByName");
  await expect.poll(() => rowsOf(rooms).map(({ displayName }) => displayName)).toEqual(["Garden"]);
  const timeline = page.follow("timeline", { roomId });
  expect(await page.request("sendMarkdown", { roomId }, "**Hello**")).toEqual({ kind: "Sent" });
  // A Matrix event id begins with $, so the pattern holds once the row carries an id of that form.
  // The body has lost the Markdown asterisks.
  const sent = { body: "Hello", isOwn: true, sendState: "Sent", eventId: expect.stringMatching(/^\$/) };
  await expect.poll(() => rowsOf(timeline).at(-1)).toMatchObject(sent);
  await stop();

  // No password is given this time, so the sign-in must come from the folder.
  const again = await startHost();
  await expect.poll(() => again.account.items.at(-1)?.kind).toBe("SignedIn");
  await again.page.request("signOut");
  // Not polled: the state must have reached the page by the time the request is answered.
  expect(again.account.items.at(-1)).toEqual({ kind: "SignedOut" });
  await again.stop();
});
