import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { InstallPlace } from "../src/testing/install-place.ts";
import { until } from "../src/testing/shell-run.ts";
import { megabytesOf, processesOf } from "./memory.ts";
import { type ScreenArea, ScreenRecord } from "./screen-record.ts";

/** The window is left alone for this long before anything is asked of it. */
const LEFT_ALONE_MS = 3000;

/** One start, in milliseconds since the program was started, by the name of what came then. */
type Timeline = Readonly<Record<string, number>>;

export interface ColdStart {
  readonly came: Timeline;
  readonly megabytes: number;
  /** The switches with which the engine was started, the program first. */
  readonly engine: readonly string[];
}

interface StartedProgram {
  readonly command: readonly string[];
  readonly options: SpawnOptions;
  /** The engine's own profile, which holds the port that it answers on. */
  readonly profile: string;
  /** The folder with the display's pixels. */
  readonly pixels: string;
  /** Gives the areas of the page's parts and what the engine noted of its times: an expression. */
  readonly ask: string;
  /** Times that stand elsewhere, by the machine's clock. */
  readonly noted?: () => Timeline;
}

interface PageAnswer {
  readonly came: Timeline;
  readonly areas: Readonly<Record<string, ScreenArea>>;
}

/** What the engine notes of a page's times by itself, by the machine's clock. */
const PAGE_TIMES = `(() => {
  const [navigation] = performance.getEntriesByType("navigation");
  const [script] = performance.getEntriesByType("resource").filter((each) => each.initiatorType === "script");
  const paints = performance.getEntriesByType("paint");
  const times = {
    "navigation": 0,
    "HTML": navigation.responseEnd,
    "first script": script?.responseEnd,
    "first paint": paints.find((each) => each.name === "first-paint")?.startTime,
    "first words": paints.find((each) => each.name === "first-contentful-paint")?.startTime,
  };
  return Object.fromEntries(Object.entries(times).filter(([, at]) => at !== undefined)
    .map(([name, at]) => [name, performance.timeOrigin + at]));
})()`;

/** The parts of the app's page whose words are waited for; nothing until all of them are there. */
const APP_PAGE = `(() => {
  const parts = {
    "rooms' list": "ul[aria-label=Rooms] button",
    "open room's text": "ol > li:last-child",
    "message box": "[role=textbox][aria-label^=Message]",
  };
  const isSeen = (element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  };
  const found = Object.entries(parts).map(([name, all]) => [name, [...document.querySelectorAll(all)].find(isSeen)]);
  if (found.some(([, element]) => element === undefined)) return undefined;
  const left = screenX + (outerWidth - innerWidth) / 2;
  const top = screenY + outerHeight - innerHeight;
  const areaOf = (element) => {
    const { x, y, width, height } = element.getBoundingClientRect();
    return { left: left + x, top: top + y, width, height };
  };
  const areas = Object.fromEntries(found.map(([name, element]) => [name, areaOf(element)]));
  // It takes words as soon as it says "Message"; the room's name behind that comes with the list.
  areas["message box"].width = 50;
  return { came: ${PAGE_TIMES}, areas };
})()`;

const EMPTY_PAGE = `({ came: ${PAGE_TIMES}, areas: {} })`;

/** Starts the built app of a "dist" folder as its reader would, and ends it. */
export function startApp(node: string, dist: string, data: string, pixels: string): Promise<ColdStart> {
  const env = { ...process.env, TALVERO_E2E: "1", TALVERO_E2E_USER_DATA: data };
  const logs = join(data, "logs");
  rmSync(logs, { recursive: true, force: true });
  return measured({
    command: [node, join(dist, "main/main.js")],
    options: { env, stdio: "ignore" },
    profile: join(data, "engine"),
    pixels,
    ask: APP_PAGE,
    noted: () => {
      const lines = readdirSync(logs).flatMap((name) => readFileSync(join(logs, name), "utf8").split("\n"));
      const timeOf = (words: string): number =>
        Date.parse(lines.find((line) => line.includes(words))?.slice(0, 23) ?? "");
      return {
        "own code": timeOf("the app starts"),
        "engine answers": timeOf("the windows' engine runs"),
        "core is open": timeOf("the core is open"),
        port: timeOf("the page loads"),
        mounted: timeOf("the page is mounted"),
      };
    },
  });
}

/** Starts an installed copy by its launcher, or installs one by its file, and ends it. */
export function startInstalled(program: string, place: InstallPlace, pixels: string): Promise<ColdStart> {
  return measured({
    command: [program],
    options: { env: place.environment, stdio: "ignore" },
    profile: join(place.userData, "engine"),
    pixels,
    ask: APP_PAGE,
  });
}

/** Starts an engine with the switches of the app's, but for an empty page in its own profile, and ends it. */
export function startEmpty(engine: readonly string[], profile: string, pixels: string): Promise<ColdStart> {
  const command = [
    ...engine.filter((each) => !/^--(app|user-data-dir|no-startup-window)\b/.test(each)),
    `--user-data-dir=${profile}`,
    "--app=data:text/html,<title>Empty</title>empty",
  ];
  // The engine ends at once without the pipes of its link.
  const stdio: SpawnOptions["stdio"] = ["ignore", "ignore", "ignore", "pipe", "pipe"];
  return measured({ command, options: { stdio }, profile, pixels, ask: EMPTY_PAGE });
}

async function measured({ command, options, profile, pixels, ask, noted }: StartedProgram): Promise<ColdStart> {
  const [program = "", ...args] = command;
  const portFile = join(profile, "DevToolsActivePort");
  rmSync(portFile, { force: true });
  const screen = await ScreenRecord.open(pixels);
  const at = Date.now();
  const started = spawn(program, args, options);
  await sleep(LEFT_ALONE_MS);
  let answer: PageAnswer | undefined;
  await until("the page", async () => {
    answer = existsSync(portFile) ? await askPage(readFileSync(portFile, "utf8").split("\n")[0], ask) : undefined;
    return answer !== undefined;
  });
  const megabytes = megabytesOf(started.pid ?? 0);
  screen.stop();
  const engine = processesOf(started.pid ?? 0).find(({ command }) => command.includes("--remote-debugging-pipe=cbor"));
  const came = {
    "engine spawned": engine?.startedAt ?? Number.NaN,
    ...noted?.(),
    ...answer?.came,
    ...Object.fromEntries(Object.entries(answer?.areas ?? {}).map(([name, area]) => [name, screen.wordsCame(area)])),
  };
  await end(started);
  return {
    came: Object.fromEntries(Object.entries(came).map(([name, time]) => [name, time - at])),
    megabytes,
    engine: engine?.command ?? [],
  };
}

/** Runs an expression in the engine's main page; answers nothing while there is none. */
async function askPage(port: string | undefined, expression: string): Promise<PageAnswer | undefined> {
  const targets = (await (await fetch(`http://127.0.0.1:${port}/json/list`)).json()) as readonly {
    readonly type: string;
    readonly url: string;
    readonly webSocketDebuggerUrl: string;
  }[];
  // An installed copy's start-up window is the page for a moment, and would end without an answer.
  const page = targets.find(({ type, url }) => type === "page" && !url.includes("//startup."));
  if (page === undefined) return undefined;
  const socket = new WebSocket(page.webSocketDebuggerUrl);
  await new Promise((open) => socket.addEventListener("open", open));
  const answer = new Promise<string>((resolve) => socket.addEventListener("message", ({ data }) => resolve(data)));
  socket.send(JSON.stringify({ id: 1, method: "Runtime.evaluate", params: { expression, returnByValue: true } }));
  const { result } = JSON.parse(await answer);
  socket.close();
  if (result.exceptionDetails !== undefined) throw new Error(JSON.stringify(result.exceptionDetails));
  return result.result.value;
}

async function end(program: ChildProcess): Promise<void> {
  const ended = new Promise((done) => program.once("exit", done));
  program.kill("SIGTERM");
  await ended;
}
