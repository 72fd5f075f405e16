import { cpSync } from "node:fs";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "vite";
import { SHARED } from "./build-pages.ts";

const SOURCE = resolve(fileURLToPath(import.meta.url), "../../src/desktop-shell");

/** The desktop shell's own scripts in its pages, each whole in one classic script, and its window extension. */
export async function buildPageScripts(outDir: string): Promise<void> {
  for (const name of ["page-object", "page-relay", "port-worker"]) {
    await build({
      ...SHARED,
      build: {
        target: "chrome130",
        outDir,
        emptyOutDir: false,
        copyPublicDir: false,
        rolldownOptions: {
          input: join(SOURCE, "pages", `${name}.ts`),
          output: { format: "iife", entryFileNames: `${name}.js` },
        },
      },
    });
  }
  cpSync(join(SOURCE, "engine/window-extension"), join(outDir, "window-extension"), { recursive: true });
}
