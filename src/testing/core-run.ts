import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CoreApp } from "../matrix-core/interface.ts";
import * as core from "../matrix-core/module/core-module.ts";
import type { CoreError } from "../shared/core-error.ts";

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
    ({ kind }: CoreError) => kind,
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
