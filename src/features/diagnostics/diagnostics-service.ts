import { basename } from "node:path";
import type { VersionLines } from "../../shared/bridge/payloads.ts";
import type { CoreVersion } from "../../shared/core-host-messages.ts";
import { Logger, localTime } from "../../shared/log.ts";
import { type CrashDump, crashDumpsIn, newestFirst } from "./crash-dumps.ts";
import { type SystemFacts, systemLine } from "./system-facts.ts";
import { mergedLogLines, readTodaysLogs } from "./todays-logs.ts";

const logger = new Logger("features/diagnostics/diagnostics-service");

/** The Matrix library that the core stands on, of which the core tells the commit. */
const SDK_NAME = "matrix-js-sdk";
const SHORT_COMMIT = 7;

interface DiagnosticsSources {
  readonly appVersion: string;
  readonly systemFacts: () => Promise<SystemFacts>;
  readonly logFolder: string;
  readonly crashFolder: string;
  readonly clipboard: { write(text: string): Promise<void>; read(): Promise<string> };
  /** Answers the empty text, or why the folder didn't open. */
  readonly openFolder: (folder: string) => Promise<string>;
  readonly now: () => number;
}

/** What a reader needs to report a problem: versions, the last crash and the newest lines of the logs. */
export class DiagnosticsService {
  readonly logFolder: string;
  readonly #sources: DiagnosticsSources;
  #coreVersion: CoreVersion | undefined;
  #systemFacts: Promise<SystemFacts> | undefined;

  constructor(sources: DiagnosticsSources) {
    this.#sources = sources;
    this.logFolder = sources.logFolder;
  }

  coreOpened(version: CoreVersion): void {
    this.#coreVersion = version;
  }

  async versionLines(): Promise<VersionLines> {
    const core = coreLine(this.#coreVersion);
    this.#systemFacts ??= this.#sources.systemFacts();
    return { app: `Talvero ${this.#sources.appVersion}`, core, system: systemLine(await this.#systemFacts) };
  }

  /** The text that a reader sends with a report. Fails when a log of today or a crash dump can't be read. */
  async debugInformation(): Promise<string> {
    const { crashFolder, logFolder, now } = this.#sources;
    const [versions, dumps, logs] = await Promise.all([
      this.versionLines(),
      crashDumpsIn(crashFolder),
      readTodaysLogs(logFolder, now()),
    ]);
    const lines = mergedLogLines(logs);
    const heading = `Last ${lines.length} lines of today's logs:`;
    const { app, core, system } = versions;
    return [app, core, system, crashLine(newestFirst(dumps)[0]), "", heading, ...lines].join("\n");
  }

  /** Answers whether the clipboard holds the debug text afterwards. */
  async copyDebugInformation(): Promise<boolean> {
    const text = await this.debugInformation();
    const { clipboard } = this.#sources;
    try {
      await clipboard.write(text);
      if ((await clipboard.read()) === text) return true;
      logger.warn("the clipboard did not take the debug text");
    } catch (error) {
      logger.warn("the debug text could not be put on the clipboard", { error });
    }
    return false;
  }

  async openLogFolder(): Promise<boolean> {
    const failure = await this.#sources.openFolder(this.logFolder);
    if (failure !== "") logger.warn("the log folder could not be opened", { failure });
    return failure === "";
  }
}

const coreLine = (version: CoreVersion | undefined): string =>
  version === undefined
    ? "Core not open yet"
    : `Core ${version.product} (${SDK_NAME} ${version.sdkCommit.slice(0, SHORT_COMMIT)})`;

const crashLine = (newest: CrashDump | undefined): string =>
  newest === undefined ? "No crash recorded." : `Last crash: ${localTime(newest.time)}, ${basename(newest.path)}`;
