/*
 * Gathers what names the computer's system and words it as one line. The platform field of the
 * facts decides which other fields exist, and both the reading and the wording branch on it. A
 * command or file that can't be read costs only its own part: the failure is logged and the line
 * is made from the rest.
 */
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/diagnostics/system-facts");

/** The first build of Windows 11, which still calls itself version 10. */
const WINDOWS_11_BUILD = 22000;

export type SystemFacts =
  | { readonly platform: "macOS"; readonly version: string; readonly build?: string }
  | { readonly platform: "Linux"; readonly prettyName?: string; readonly kernel: string }
  | { readonly platform: "Windows"; readonly release: string };

export interface SystemSources {
  readonly kernelRelease: () => string;
  readonly readOsRelease: () => Promise<string>;
  /** The standard output of a command. */
  readonly run: (command: string, args: readonly string[]) => Promise<string>;
}

/**
 * Every platform other than these two counts as Linux, not only Linux itself.
 */
export const desktopPlatformOf = (platform: NodeJS.Platform): DesktopPlatform =>
  platform === "win32" ? "Windows" : platform === "darwin" ? "macOS" : "Linux";

/** Reads what names the system. A part that can't be read is left out. */
export async function readSystemFacts(platform: DesktopPlatform, sources: SystemSources): Promise<SystemFacts> {
  if (platform === "Windows") return { platform, release: sources.kernelRelease() };
  if (platform === "macOS") {
    const ask = async (part: string): Promise<string | undefined> =>
      (await readOrNone(() => sources.run("sw_vers", [part])))?.trim();
    const [version, build] = await Promise.all([ask("-productVersion"), ask("-buildVersion")]);
    // An empty build is left out just like a missing one, so the line never ends in empty
    // brackets.
    return { platform, version: version ?? "", ...(build ? { build } : {}) };
  }
  const prettyName = prettyNameOf((await readOrNone(sources.readOsRelease)) ?? "");
  return { platform, kernel: sources.kernelRelease(), ...(prettyName ? { prettyName } : {}) };
}

/**
 * Turns a failed read into undefined, so that one failure can't reject the other reads that are
 * awaited with it.
 */
async function readOrNone(read: () => Promise<string>): Promise<string | undefined> {
  try {
    return await read();
  } catch (error) {
    logger.warn("a part of the system's line could not be read", { error });
    return undefined;
  }
}

/** The distribution's name in the text of its release file, without the quotes around it. */
export function prettyNameOf(osRelease: string): string {
  const key = "PRETTY_NAME=";
  const line = osRelease.split("\n").find((text) => text.startsWith(key)) ?? "";
  const value = line.slice(key.length).trim();
  const [quote] = value;
  // The length check is for a value that is a single quote mark: it starts and ends with the same
  // character, yet there is no pair to remove.
  const isQuoted = value.length > 1 && (quote === '"' || quote === "'") && value.endsWith(quote);
  return isQuoted ? value.slice(1, -1) : value;
}

export function systemLine(facts: SystemFacts): string {
  if (facts.platform === "macOS") return `macOS ${facts.version}${facts.build ? ` (${facts.build})` : ""}`;
  if (facts.platform === "Windows") {
    // The build is the third part: "10.0.22000" gives 22000 and so Windows 11, "10.0.21999" gives
    // Windows 10. A release without a third part becomes NaN, which fails the comparison and also
    // reads as Windows 10.
    const isEleven = Number(facts.release.split(".")[2]) >= WINDOWS_11_BUILD;
    return `${isEleven ? "Windows 11" : "Windows 10"} (${facts.release})`;
  }
  return facts.prettyName ? `${facts.prettyName} (Linux ${facts.kernel})` : `Linux ${facts.kernel}`;
}
