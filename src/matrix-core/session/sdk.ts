import { Logger } from "../../shared/log.ts";

const log = new Logger("matrix-core/session/sdk");

type Sdk = typeof import("./sdk-parts.ts");

let loading: Promise<Sdk> | undefined;

/** The Matrix SDK. It loads when it is first needed, so that the rooms are on the page before it is there. */
export function sdk(): Promise<Sdk> {
  loading ??= load();
  return loading;
}

async function load(): Promise<Sdk> {
  // Some of its parts log past the logger that they are given. Nothing of that may reach our files or the console.
  const { logger } = await import("matrix-js-sdk/lib/logger.js");
  const root = logger as unknown as { methodFactory: () => () => void; rebuild: () => void };
  root.methodFactory = () => () => {};
  root.rebuild();
  return import("./sdk-parts.ts");
}

/** The SDK's own log at its warnings, without the details that it adds: they may hold ids of keys, or tokens. */
export const SDK_LOG = {
  trace() {},
  debug() {},
  info() {},
  warn: (...parts: unknown[]) => log.debug("the Matrix SDK warns", { text: firstLine(parts[0]) }),
  error: (...parts: unknown[]) => log.warn("the Matrix SDK reports an error", { text: firstLine(parts[0]) }),
  getChild: () => SDK_LOG,
} as import("matrix-js-sdk/lib/logger.js").Logger;

function firstLine(part: unknown): string {
  const words = part instanceof Error ? part.name : typeof part === "string" ? part : "";
  return words.split("\n", 1)[0]?.slice(0, 120) ?? "";
}
