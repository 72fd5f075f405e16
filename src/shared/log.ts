/** The levels of a log line, finest first, each with the code that stands for it in the line. */
const LEVEL_CODES = { trace: "VRB", debug: "DBG", info: "INF", warn: "WRN", error: "ERR" } as const;

type LogLevel = keyof typeof LEVEL_CODES;

/** Details of a log record by name. They are written in the order in which they were given. */
export type LogFields = Readonly<Record<string, unknown>>;

export interface LogRecord {
  /** Milliseconds since the epoch. */
  readonly time: number;
  readonly level: LogLevel;
  /** The path of the logging module below the source root, without its extension. */
  readonly category: string;
  readonly message: string;
  readonly fields: LogFields;
}

export type LogSink = (record: LogRecord) => void;

/** The folder of all log files, below the user data folder. */
export const LOG_FOLDER = "logs";
export const CORE_LOG_PREFIX = "talvero-core-";
export const HOST_LOG_PREFIX = "talvero-host-";
export const MAIN_LOG_PREFIX = "talvero-main-";
export const RENDERER_LOG_PREFIX = "talvero-renderer-";
/** Of every process. */
export const LOG_PREFIXES = [CORE_LOG_PREFIX, HOST_LOG_PREFIX, MAIN_LOG_PREFIX, RENDERER_LOG_PREFIX];

/** The most records that wait for a sink. */
const EARLY_LIMIT = 1000;

let currentSink: LogSink | undefined;
const earlyRecords: LogRecord[] = [];

/**
 * Sends every record of this process to `sink`, those first that were written before there was one.
 * The function given back ends that, unless another sink has taken over since.
 */
export function startLog(sink: LogSink): () => void {
  currentSink = sink;
  for (const record of earlyRecords.splice(0)) sink(record);
  return () => {
    if (currentSink === sink) currentSink = undefined;
  };
}

/** Writes a module's log records. Made once, when the module loads; writing never fails and does no file work. */
export class Logger {
  readonly #category: string;

  constructor(category: string) {
    this.#category = category;
  }

  trace(message: string, fields?: LogFields): void {
    this.write("trace", message, fields);
  }

  debug(message: string, fields?: LogFields): void {
    this.write("debug", message, fields);
  }

  info(message: string, fields?: LogFields): void {
    this.write("info", message, fields);
  }

  warn(message: string, fields?: LogFields): void {
    this.write("warn", message, fields);
  }

  error(message: string, fields?: LogFields): void {
    this.write("error", message, fields);
  }

  write(level: LogLevel, message: string, fields: LogFields = {}): void {
    const record: LogRecord = { time: Date.now(), level, category: this.#category, message, fields };
    if (currentSink) {
      currentSink(record);
      return;
    }
    earlyRecords.push(record);
    if (earlyRecords.length > EARLY_LIMIT) earlyRecords.shift();
  }
}

const padded = (value: number, length = 2): string => String(value).padStart(length, "0");

/** The local calendar day of a time, as yyyyMMdd. */
export function localDay(time: number): string {
  const date = new Date(time);
  return `${date.getFullYear()}${padded(date.getMonth() + 1)}${padded(date.getDate())}`;
}

/** The local date and time, as yyyy-MM-dd HH:mm:ss.SSS. */
export function localTime(time: number): string {
  const date = new Date(time);
  const day = `${date.getFullYear()}-${padded(date.getMonth() + 1)}-${padded(date.getDate())}`;
  const clock = `${padded(date.getHours())}:${padded(date.getMinutes())}:${padded(date.getSeconds())}`;
  return `${day} ${clock}.${padded(date.getMilliseconds(), 3)}`;
}

/** So many calls tell how the code came to an error. */
const MOST_CALLS = 4;

/**
 * Where in the code an error was thrown, and by which calls. Of the files only the names: their folders may tell whose they are.
 */
function placeOf({ stack = "" }: Error): string {
  const calls = stack.split("\n").flatMap((line) => /^\s+at (?!.*\bnode:)(.*)/.exec(line)?.[1] ?? []);
  const places = calls.slice(0, MOST_CALLS).map((call) => call.replace(/^([^(\\/]*\()?.*[\\/]/, "$1"));
  return places.length > 0 ? ` [${places.join(" < ")}]` : "";
}

/** The text of a field's value. An error shows its name, its message, and its kind; one that nobody foresaw has none, but a place. */
function fieldText(value: unknown): string {
  try {
    if (typeof value === "string") return value;
    if (value instanceof Error) {
      const isForeseen = "kind" in value && typeof value.kind === "string";
      return isForeseen
        ? `${value.name}(${value.kind}): ${value.message}`
        : `${value.name}: ${value.message}${placeOf(value)}`;
    }
    if (value === undefined || typeof value === "bigint") return String(value);
    if (typeof value === "function" || typeof value === "symbol") return `(${typeof value})`;
    return JSON.stringify(value) ?? NO_JSON;
  } catch {
    return NO_JSON;
  }
}

const NO_JSON = "(no JSON form)";

/** The record as one line of a log file, without the line's end. */
export function formatLogLine({ time, level, category, message, fields }: LogRecord): string {
  const details = Object.entries(fields).map(([name, value]) => ` ${name}=${fieldText(value)}`);
  return `${localTime(time)} [${LEVEL_CODES[level]}] ${category} ${message}${details.join("")}`;
}
