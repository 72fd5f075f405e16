import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestProject } from "vitest/node";
import { serveBuiltGallery } from "./gallery/server.ts";

declare module "vitest" {
  interface ProvidedContext {
    /** The address of the controls' gallery. */
    gallery: string;
  }
}

/** Builds the controls' gallery once for the run, and serves it: a page of one file opens much sooner than a live one. */
export async function setup(project: TestProject): Promise<() => Promise<void>> {
  const folder = mkdtempSync(join(tmpdir(), "talvero-gallery-"));
  const { address, close } = await serveBuiltGallery(folder);
  project.provide("gallery", address);
  return async () => {
    await close();
    rmSync(folder, { recursive: true, force: true });
  };
}
