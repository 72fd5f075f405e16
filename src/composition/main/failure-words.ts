import { reasonOf } from "../../shared/core-error.ts";
import { isDiskFull } from "../../shared/node/disk-space.ts";

/** What Talvero can't go on without ended, and nobody had asked it to. */
export const CORE_ENDED = new Error("The part of Talvero that keeps your account has ended. Start Talvero again.");
export const ENGINE_CRASHED = new Error("The browser that draws Talvero's windows has crashed. Start Talvero again.");

const NOT_WRITABLE = ["EACCES", "EPERM", "EROFS", "EEXIST", "ENOTDIR", "EISDIR"];

/** What the reader is told of a run that can't go on: what is wrong, and where they find more. */
export function failureWords(error: unknown, userData: string, logFolder: string): string {
  const code = String((error as NodeJS.ErrnoException | undefined)?.code);
  if (NOT_WRITABLE.includes(code)) {
    return `Talvero can't write to its folder ${userData}. Its owner or its rights may have changed, or the disk can only be read.`;
  }
  if (code === "ENOSPC" || isDiskFull(userData)) return "The disk is full. Make some room, then start Talvero again.";
  const reason = reasonOf(error);
  const sentence = reason.charAt(0).toUpperCase() + reason.slice(1);
  return `${sentence}${/[.!?]$/.test(sentence) ? "" : "."}\nThe log files in ${logFolder} say more.`;
}
