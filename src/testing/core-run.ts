import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { core } from "../matrix-core/binding/module.ts";
import type { CoreApp } from "../matrix-core/interface.ts";

/** A user data folder of a test's own, in which the core is opened as often as the test likes, each time anew. */
export interface CoreFolder {
  readonly path: string;
  open(): Promise<CoreApp>;
  /** Closes what is open and deletes the folder. */
  remove(): Promise<void>;
}

/** The kind under which the core refuses a piece of work. */
export const failureKind = (work: Promise<unknown>): Promise<unknown> =>
  work.then(
    () => "nothing failed",
    (error: Error) => JSON.parse(error.message).kind,
  );

export function coreFolder(): CoreFolder {
  // The secrets lie in the folder then, as in every test run.
  process.env.TALVERO_E2E = "1";
  const path = mkdtempSync(join(tmpdir(), "talvero-core-"));
  const apps = new Set<CoreApp>();
  return {
    path,
    async open() {
      const app = await core.open(path, join(path, "logs"), "Talvero test");
      apps.add(app);
      return app;
    },
    async remove() {
      for (const app of apps) await app.close();
      await rm(path, { recursive: true, force: true });
    },
  };
}
