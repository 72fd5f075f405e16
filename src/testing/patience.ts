import { beforeEach, vi } from "vitest";

/** A test may take minutes on a busy machine. A plain one that takes so long hangs, and would say nothing until then. */
const HANGS_MS = 20_000;

beforeEach(({ task: { name, file } }) => {
  if (file.projectName !== "plain") return undefined;
  const notice = setTimeout(() => console.warn(`"${name}" has not ended in ${HANGS_MS / 1000} seconds.`), HANGS_MS);
  return () => clearTimeout(notice);
});

/** How long a test waits for something that is on its way: a busy machine takes its time. */
const PATIENCE_MS = 60_000;

const { waitFor } = vi;

vi.waitFor = (callback, options = {}) =>
  waitFor(callback, typeof options === "number" ? options : { timeout: PATIENCE_MS, ...options });
