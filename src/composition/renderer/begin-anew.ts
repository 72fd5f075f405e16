import type { Core } from "../../common/core/core.ts";
import { HOME } from "../../common/core/places/places.ts";
import { within } from "../../shared/within.ts";

/** Pages that fail so soon after one another fail over the same thing. */
const FAILS_AGAIN_MS = 60_000;
const FAILED_AT = "failed at";

/** Stands in the session's storage while a page does: one whose process crashes leaves it behind. */
const STANDS = "stands";

const GOES_HOME_WITHIN_MS = 1000;

/** Gives how many failures there were right before this one. */
function noteFailure(): number {
  const now = Date.now();
  const failures = JSON.parse(sessionStorage.getItem(FAILED_AT) ?? "[]") as readonly number[];
  sessionStorage.setItem(FAILED_AT, JSON.stringify([...failures.slice(-1), now]));
  return failures.filter((at) => now - at < FAILS_AGAIN_MS).length;
}

/** The next page begins at Home, and so do later starts: whoever had opened what can't be drawn could never leave it else. */
async function goHome({ rememberPlace, forgetHomeRoom }: Core): Promise<void> {
  await within(GOES_HOME_WITHIN_MS, Promise.allSettled([rememberPlace(HOME), forgetHomeRoom()]));
}

/**
 * A view that can't be drawn takes the whole page with it. Loaded anew, that stands where the reader was; should it fail
 * there again, at Home.
 */
export async function beginAnew(error: unknown, core: Core, giveUp: () => void): Promise<void> {
  reportError(error);
  const before = noteFailure();
  if (before > 1) return giveUp();
  if (before === 1) await goHome(core);
  location.reload();
}

/** Tells a page that comes after a crash from any other. The main process has loaded it anew already. */
export async function noteCrash(core: Core): Promise<void> {
  const hasCrashed = sessionStorage.getItem(STANDS) !== null;
  sessionStorage.setItem(STANDS, "yes");
  window.addEventListener("pagehide", () => sessionStorage.removeItem(STANDS));
  if (hasCrashed && noteFailure() > 0) await goHome(core);
}
