/*
 * Measures how long a message takes from one running app to another, and how much of that the
 * homeserver needs alone. Both accounts are signed in to their own data folders first, because the
 * two apps are then started on those folders and share one test desktop. The same number of
 * messages then goes between the same accounts as bare requests, which gives the second figure to
 * hold against the first.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Page } from "playwright-core";
import { startHomeserver } from "../scripts/homeserver/homeserver.ts";
import { openTestDesktop, type TestDesktop } from "../src/testing/desktop.ts";
import { drivenPage } from "../src/testing/driven-page.ts";
import { newAccount, type TestAccount } from "../src/testing/homeserver.ts";
import { type Figure, median, plain } from "./figure.ts";
import { signIn } from "./prepared-reader.ts";

/**
 * An odd count has a true middle: of nine sorted times the median is the fifth.
 */
const MESSAGES = 9;
const MAIN = resolve(import.meta.dirname, "../dist/main/main.js");

/** How long a message takes between two readers of the whole app, beside the homeserver's own time. */
export async function run(): Promise<Figure[]> {
  // Set on this process, since each app gets a copy of its environment when it is started.
  process.env.TALVERO_E2E = "1";
  const folder = mkdtempSync(join(tmpdir(), "talvero-bench-"));
  const homeserver = await startHomeserver();
  const [ada, ben] = await Promise.all([newAccount(homeserver.address, "ada"), newAccount(homeserver.address, "ben")]);
  const talk = await ada.createRoom({ name: "talk", open: true });
  await ben.join(talk);
  await ben.say(talk, "Who is up?");
  for (const person of [ada, ben]) await signIn(person, talk, join(folder, person.userName));

  const desktop = await openTestDesktop();
  // Both processes are running before either page is awaited, so they start side by side.
  const [adas, bens] = [start(desktop, join(folder, ada.userName)), start(desktop, join(folder, ben.userName))];
  const sent = await messageTimes(await adas.page, await bens.page);
  const own = await homeserverTimes(ada, ben, talk);

  // Both must have exited before their display closes and the folder that holds their data is
  // removed.
  await Promise.all([end(adas.app), end(bens.app)]);
  desktop.close();
  await homeserver.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return [
    plain("from Enter to the message on the other's screen", median(sent), "ms"),
    plain("the homeserver's own share of it", median(own), "ms"),
  ];
}

function start(desktop: TestDesktop, data: string): { readonly app: ChildProcess; readonly page: Promise<Page> } {
  const app = spawn(process.execPath, [MAIN], {
    stdio: "ignore",
    env: { ...process.env, ...desktop.environment, TALVERO_E2E_USER_DATA: data },
  });
  return { app, page: drivenPage(join(data, "engine/DevToolsActivePort"), "renderer") };
}

async function end(app: ChildProcess): Promise<void> {
  // Listens before the signal is sent, so that the exit can't be missed.
  const ended = new Promise((done) => app.once("exit", done));
  app.kill("SIGTERM");
  await ended;
}

/** How long each message takes from the writer's Enter to the reader's screen. */
async function messageTimes(writer: Page, reader: Page): Promise<readonly number[]> {
  const times: number[] = [];
  const box = writer.getByRole("textbox", { name: /^Message/ });
  for (let number = 1; number <= MESSAGES; number += 1) {
    const text = `Message ${number}`;
    // The wait begins before Enter is pressed. The reader's page answers with its own clock as
    // soon as its list holds the text; anything falsy keeps the wait going. Both clocks are this
    // machine's, so an arrival at 5080 for a press at 5000 makes 80 ms.
    const arrival = reader.waitForFunction(
      (wanted) => document.querySelector("ol")?.textContent.includes(wanted) && Date.now(),
      text,
    );
    await box.fill(text);
    const pressed = Date.now();
    await box.press("Enter");
    times.push(((await (await arrival).jsonValue()) as number) - pressed);
  }
  return times;
}

/** The same with nothing but requests: one sends, the other's sync waits. */
async function homeserverTimes(writer: TestAccount, reader: TestAccount, room: string): Promise<readonly number[]> {
  const times: number[] = [];
  // Answers at once and gives the place from which the later syncs go on, so that older messages
  // don't come again.
  let { next_batch: since } = await reader.call<{ next_batch: string }>("GET", "/sync?timeout=0");
  for (let number = 1; number <= MESSAGES; number += 1) {
    const text = `Plain ${number}`;
    const sent = Date.now();
    // Not awaited yet, so that the reader's sync is already under way while the message is being
    // sent.
    const sending = writer.say(room, text);
    // A sync may end with other news or with none after ten seconds; the next one goes on from
    // where it ended, until the text is there.
    for (let there = false; !there; ) {
      const answer = await reader.call<{ next_batch: string }>("GET", `/sync?timeout=10000&since=${since}`);
      since = answer.next_batch;
      there = JSON.stringify(answer).includes(text);
    }
    times.push(Date.now() - sent);
    // Awaited only after the time is taken, so the writer's own answer doesn't count, but the next
    // message waits for it.
    await sending;
  }
  return times;
}
