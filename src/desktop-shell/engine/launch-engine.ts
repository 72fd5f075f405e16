import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, readlinkSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { constants } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { Logger } from "../../shared/log.ts";
import { ProtocolLink } from "./protocol-link.ts";

const log = new Logger("desktop-shell/engine/launch-engine");

interface EngineOptions {
  readonly program: string;
  /** The engine's own profile; nobody else's is touched. */
  readonly profile: string;
  readonly crashFolder: string;
  readonly hardwareAcceleration: boolean;
  /** The only hosts that the engine itself may reach, such as "*.example.org". */
  readonly reachableHosts: readonly string[];
  /** Whether texts are checked for spelling; the engine then fetches its dictionaries. */
  readonly spelling: boolean;
  /** Opens the engine's debugging port, for a test that drives the app. Never on in a real run. */
  readonly testPort: boolean;
  /** Further switches of a fallback. */
  readonly switches: readonly string[];
}

export interface Engine {
  readonly link: ProtocolLink;
  readonly processId: number;
  /** Completes with the exit code once the process has ended; an end by a signal has a shell's code for it. */
  readonly ended: Promise<number>;
  /** The engine has said that an administrator allows nobody to drive it, and was ended for that. */
  readonly isForbidden: () => boolean;
  kill(): void;
}

const SIGNAL_CODES = 128;

/** Whether an exit code stands for an end by a signal that no desktop sends to a program it wants to end. */
export function isCrash(exitCode: number): boolean {
  const { SIGHUP, SIGINT, SIGTERM } = constants.signals;
  return exitCode > SIGNAL_CODES && ![SIGHUP, SIGINT, SIGTERM].includes(exitCode - SIGNAL_CODES);
}

/** Where the engine's spelling dictionaries come from. */
const DICTIONARY_HOSTS = ["redirector.gvt1.com", "*.gvt1.com"];

/** A port of this machine that nobody listens on: the proxy for every host that the engine shall not reach. */
const NOWHERE = "127.0.0.1:9";

/** Features of the browser that the app has no use for. */
export const FEATURES_OFF = [
  "Translate",
  "MediaRouter",
  "DialMediaRouteProvider",
  "OptimizationHints",
  "AutofillServerCommunication",
  "CertificateTransparencyComponentUpdater",
  "GlobalMediaControls",
  // Pages of the browser's address bar, which our windows lack: two processes for each window.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxFullPopup",
  "PreloadTopChromeWebUI",
  // A process held ready for the next page, of which hardly any run has one.
  "SpareRendererForSitePerProcess",
];

/** What keeps an engine of ours to itself: a profile of its own, and nothing of a browser's habits. */
export function ownSwitches(profile: string): readonly string[] {
  return [
    `--user-data-dir=${profile}`,
    "--class=Talvero",
    "--no-first-run",
    "--no-default-browser-check",
    "--password-store=basic",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-sync",
    "--disable-default-apps",
    "--no-pings",
    `--disable-features=${FEATURES_OFF.join(",")}`,
    `--proxy-server=${NOWHERE}`,
    ...(process.env.DISPLAY ? ["--ozone-platform=x11"] : []),
    // The engine refuses its sandbox to the superuser, as whom only tests and containers run.
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
  ];
}

/** Whether there is anything that could draw but the processor, which needs more time and memory when it plays that part. */
const hasGraphics = (): boolean =>
  process.platform !== "linux" || ["/dev/dri", "/dev/nvidiactl", "/dev/dxg"].some((device) => existsSync(device));

function switchesOf(options: EngineOptions): readonly string[] {
  const hosts = [...options.reachableHosts, ...(options.spelling ? DICTIONARY_HOSTS : [])];
  return [
    "--remote-debugging-pipe=cbor",
    ...ownSwitches(options.profile),
    "--enable-unsafe-extension-debugging",
    "--block-new-web-contents",
    "--deny-permission-prompts",
    "--autoplay-policy=no-user-gesture-required",
    "--disable-pinch",
    // All of our pages together: one that opens beside another needs no process of its own. Other sites' frames keep theirs.
    "--renderer-process-limit=1",
    `--proxy-bypass-list=${hosts.join(";")}`,
    ...(options.hardwareAcceleration && hasGraphics() ? [] : ["--disable-gpu"]),
    ...(options.testPort ? ["--remote-debugging-port=0"] : []),
    ...options.switches,
  ];
}

/** The engine's own look for what its pages leave to it, and not the desktop's. */
const OWN_THEME = 0;

/** A profile's first preferences: no suggestions, sign-in, passwords, addresses, prints, nor look-ups ahead of a need. */
function firstPreferences(spelling: boolean) {
  // Some languages have one dictionary for all their countries; the engine drops the name that it doesn't know.
  const { language } = navigator;
  return {
    net: { network_prediction_options: 2 },
    signin: { allowed: false },
    credentials_enable_service: false,
    search: { suggest_enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
    safebrowsing: { enabled: false },
    printing: { enabled: false },
    browser: { enable_spellchecking: spelling },
    spellcheck: { dictionaries: spelling ? [language, language.split("-")[0]] : [] },
  };
}

/**
 * Gives a new profile its first preferences, and every profile the engine's own theme: the desktop's comes a second after
 * the window, and with it and each change of it the engine asks for the system's frame again, so that the window jumps.
 */
function writePreferences(profile: string, spelling: boolean): void {
  const folder = join(profile, "Default");
  const file = join(folder, "Preferences");
  let preferences: { extensions?: { theme?: { system_theme?: number } } };
  try {
    preferences = existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : firstPreferences(spelling);
  } catch {
    // The engine knows what to do with a damaged file.
    return;
  }
  if (preferences.extensions?.theme?.system_theme === OWN_THEME) return;
  preferences.extensions = { ...preferences.extensions, theme: { system_theme: OWN_THEME } };
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  // Half a file would stand for all of it from then on.
  writeFileSync(`${file}.new`, JSON.stringify(preferences));
  renameSync(`${file}.new`, file);
}

/** The engine reads paths as its locale has them: under a plain one it would find no folder with an umlaut. */
const { LC_ALL, LC_CTYPE, LANG } = process.env;
const UTF8_PATHS = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || "") ? {} : { LC_ALL: "C.UTF-8" };

/** The process that claimed the profile and didn't give it back; none after an orderly end. */
function leftClaimOf(profile: string): number | undefined {
  try {
    return Number(readlinkSync(join(profile, "SingletonLock")).split("-").at(-1));
  } catch {
    return undefined;
  }
}

/**
 * An engine that lost its main process ends within a second. One that still runs would take the new one's place on the
 * profile, so it is waited for and then ended; what it left of its claim is cleared. The caller holds the data folder,
 * so no other Talvero can be using the profile.
 */
async function clearLeftClaim(profile: string, owner: number): Promise<void> {
  const isLeftEngine = (): boolean => {
    try {
      return readFileSync(`/proc/${owner}/cmdline`, "utf8").includes(`--user-data-dir=${profile}`);
    } catch {
      return false;
    }
  };
  for (let tries = 0; isLeftEngine() && tries < 30; tries += 1) await sleep(100);
  if (isLeftEngine()) process.kill(owner, "SIGKILL");
  for (const name of ["SingletonLock", "SingletonSocket", "SingletonCookie"])
    rmSync(join(profile, name), { force: true });
}

/**
 * Starts the engine with a link to it, before anything else of the same turn when its profile is free. The engine ends
 * when the link breaks, so it never outlives this process.
 */
export async function launchEngine(options: EngineOptions): Promise<Engine> {
  const leftClaim = leftClaimOf(options.profile);
  if (leftClaim !== undefined) await clearLeftClaim(options.profile, leftClaim);
  writePreferences(options.profile, options.spelling);
  mkdirSync(options.crashFolder, { recursive: true });
  const child = spawn(options.program, switchesOf(options), {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    env: { ...process.env, ...UTF8_PATHS, BREAKPAD_DUMP_LOCATION: options.crashFolder },
  });
  let isForbidden = false;
  const lastWords = followLastWords(child, () => {
    isForbidden = true;
    // It would show a window of its own that leads nowhere.
    child.kill("SIGKILL");
  });
  const ended = new Promise<number>((resolve) => {
    child.on("error", (error) => {
      log.error("the engine could not be started", { program: options.program, error });
      resolve(1);
    });
    child.on("exit", (code, signal) => {
      log.info("the engine has ended", { code, signal, ...(code === 0 ? {} : { lastWords: lastWords() }) });
      resolve(code ?? SIGNAL_CODES + constants.signals[signal ?? "SIGKILL"]);
    });
  });
  const [, , , toEngine, fromEngine] = child.stdio;
  const link = new ProtocolLink(toEngine as Writable, fromEngine as Readable);
  link.onFailedPost((method, error) => log.debug("the engine refused a call", { method, error }));
  const kill = (): void => void child.kill("SIGKILL");
  return { link, processId: child.pid ?? 0, ended, isForbidden: () => isForbidden, kill };
}

/** What the engine says where an administrator's policy keeps other programs from it. */
const FORBIDDEN = "remote debugging is disallowed";

/** Reads the engine's error stream, which would block it when full, and keeps its end for the log. */
function followLastWords(child: ChildProcess, forbidden: () => void): () => string {
  let words = "";
  child.stderr?.on("data", (text: Buffer) => {
    words += text.toString("utf8");
    if (words.includes(FORBIDDEN)) forbidden();
    words = words.slice(-500);
  });
  return () => words.replaceAll(/\s+/g, " ").trim();
}
