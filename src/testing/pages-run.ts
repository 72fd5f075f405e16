import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestProject } from "vitest/node";
import { buildPages } from "../../scripts/build-pages.ts";

declare module "vitest" {
  interface ProvidedContext {
    /** The folder of the built pages. */
    pages: string;
  }
}

/** Builds the pages for the run, unless the environment names a folder that holds them. */
export async function setup(project: TestProject): Promise<(() => void) | undefined> {
  const given = process.env.TALVERO_PAGES;
  if (given) {
    project.provide("pages", given);
    return undefined;
  }
  const folder = mkdtempSync(join(tmpdir(), "talvero-pages-"));
  await buildPages(folder);
  project.provide("pages", folder);
  return () => rmSync(folder, { recursive: true, force: true });
}
