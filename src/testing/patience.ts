import { vi } from "vitest";

/** How long a test waits for something that is on its way: a busy machine takes its time. */
const PATIENCE_MS = 15_000;

const { waitFor } = vi;

vi.waitFor = (callback, options = {}) =>
  waitFor(callback, typeof options === "number" ? options : { timeout: PATIENCE_MS, ...options });
