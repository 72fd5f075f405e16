import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { chromium, type Page } from "playwright-core";
import { startHomeserver } from "../scripts/homeserver/homeserver.ts";
import type { CoreModule } from "../src/matrix-core/interface.ts";
import { openTestDesktop, type TestDesktop } from "../src/testing/desktop.ts";
import { inBulk, newAccount, type TestAccount } from "../src/testing/homeserver.ts";
import { until } from "../src/testing/shell-run.ts";
import { emptyWindow, FIRST_PAINT } from "./empty-window.ts";
import { type Figure, median, plain } from "./figure.ts";
import { megabytesOf } from "./memory.ts";

const ROOMS = 1000;
const STARTS = 5;
const MESSAGES = 9;
const MAIN = resolve(import.meta.dirname, "../dist/main/main.js");
const CORE = resolve(import.meta.dirname, "../dist/native/talvero-core.mjs");

/** The whole app as its reader starts it, beside an empty window of the same engine and the homeserver's own time. */
export async function run(): Promise<Figure[]> {
  process.env.TALVERO_E2E = "1";
  const folder = mkdtempSync(join(tmpdir(), "talvero-bench-"));
  const homeserver = await startHomeserver();
  const [ada, ben] = await Promise.all([newAccount(homeserver.address, "ada"), newAccount(homeserver.address, "ben")]);
  await inBulk(ROOMS, (index) => ada.createRoom({ name: `room ${index}` }), 8);
  const talk = await ada.createRoom({ name: "talk", open: true });
  await ben.join(talk);
  await ben.say(talk, "Who is up?");
  for (const person of [ada, ben]) await prepare(person, talk, folder);

  const desktop = await openTestDesktop();
  const starts: Awaited<ReturnType<typeof start>>[] = [];
  for (let count = 0; count < STARTS; count += 1) {
    const one = await start(desktop, join(folder, ada.userName));
    starts.push(one);
    if (count < STARTS - 1) await end(one.app);
  }
  const empty = await emptyWindow();
  const [adas, bens] = [starts.at(-1) as (typeof starts)[number], await start(desktop, join(folder, ben.userName))];
  const megabytes = megabytesOf(adas.app.pid ?? 0);
  const sent = await messageTimes(adas.page, bens.page);
  const own = await homeserverTimes(ada, ben, talk);

  await Promise.all([end(adas.app), end(bens.app)]);
  desktop.close();
  await homeserver.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  const after = (name: "painted" | "listed" | "read") => median(starts.map((one) => one[name] - one.at));
  return [
    plain("an empty window's first paint", empty.paint, "ms"),
    plain("the app's first paint", after("painted"), "ms"),
    plain(`its list of ${ROOMS} rooms`, after("listed"), "ms"),
    plain("the open room's text", after("read"), "ms"),
    plain("memory of an empty window", empty.megabytes, "MB"),
    plain(`memory of the app with ${ROOMS} rooms`, megabytes, "MB"),
    plain("from Enter to the message on the other's screen", median(sent), "ms"),
    plain("the homeserver's own share of it", median(own), "ms"),
  ];
}

/** Signs somebody in with recovery set up and the room open, as they would have left the app. */
async function prepare(person: TestAccount, room: string, folder: string): Promise<void> {
  const data = join(folder, person.userName);
  const core = (await import(CORE)) as CoreModule;
  const app = await core.open(data, join(data, "logs"), "Talvero");
  const session = await app.loginWithPassword(person.homeserver, person.userName, person.password);
  await session.setUpRecovery();
  await session.recoveryKeySaved();
  await app.rememberPlace({ kind: "Rooms" });
  await app.rememberRoom({ kind: "Rooms" }, room);
  await session.close();
  await app.close();
}

/** Starts the app and tells when its parts came, by the machine's clock. */
async function start(desktop: TestDesktop, data: string) {
  const port = join(data, "engine/DevToolsActivePort");
  rmSync(port, { force: true });
  const at = Date.now();
  const app = spawn(process.execPath, [MAIN], {
    stdio: "ignore",
    env: { ...process.env, ...desktop.environment, TALVERO_E2E_USER_DATA: data },
  });
  await until("the test port", () => existsSync(port) && readFileSync(port, "utf8").includes("\n"));
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${readFileSync(port, "utf8").split("\n")[0]}`, {
    noDefaults: true,
  });
  let page: Page | undefined;
  await until("the page", () => {
    page = browser
      .contexts()[0]
      ?.pages()
      .find((each) => each.url().includes("talvero.invalid"));
    return page !== undefined;
  });
  const shown = (selector: string): Promise<number> =>
    (page as Page)
      .waitForFunction(
        (wanted) => document.querySelector(wanted) && performance.timeOrigin + performance.now(),
        selector,
      )
      .then((handle) => handle.jsonValue() as Promise<number>);
  const [listed, read] = await Promise.all([shown("ul[aria-label=Rooms] li"), shown("ol li [data-colour]")]);
  const painted = await (page as Page).evaluate<number>(`${FIRST_PAINT}()`);
  return { app, page: page as Page, at, painted, listed, read };
}

async function end(app: ChildProcess): Promise<void> {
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
  let { next_batch: since } = await reader.call<{ next_batch: string }>("GET", "/sync?timeout=0");
  for (let number = 1; number <= MESSAGES; number += 1) {
    const text = `Plain ${number}`;
    const sent = Date.now();
    const sending = writer.say(room, text);
    for (let there = false; !there; ) {
      const answer = await reader.call<{ next_batch: string }>("GET", `/sync?timeout=10000&since=${since}`);
      since = answer.next_batch;
      there = JSON.stringify(answer).includes(text);
    }
    times.push(Date.now() - sent);
    await sending;
  }
  return times;
}
