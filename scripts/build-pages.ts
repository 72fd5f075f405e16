import { resolve } from "node:path";
import { fileURLToPath } from "node:url";
import react from "@vitejs/plugin-react";
import { build, type InlineConfig } from "vite";

const root = resolve(fileURLToPath(import.meta.url), "../..");

/** What every target of the build shares. */
export const SHARED: InlineConfig = {
  root,
  configFile: false,
  logLevel: "warn",
  define: { TALVERO_VERSION: JSON.stringify(process.env.npm_package_version ?? "0.1.0") },
};

/**
 * Builds a page with React as it ships. A test run names an environment of its own, for which React would be built with
 * all its slow checks.
 */
export async function buildAsShipped(config: InlineConfig): Promise<void> {
  const environment = process.env.NODE_ENV;
  process.env.NODE_ENV = "production";
  try {
    await build(config);
  } finally {
    if (environment === undefined) delete process.env.NODE_ENV;
    else process.env.NODE_ENV = environment;
  }
}

/** Builds the windows' pages into a folder. They load from any origin with nothing but that folder. */
export async function buildPages(outDir: string): Promise<void> {
  const composition = resolve(root, "src/composition");
  await buildAsShipped({
    ...SHARED,
    root: composition,
    base: "./",
    plugins: [react()],
    build: {
      target: "chrome130",
      outDir,
      emptyOutDir: true,
      chunkSizeWarningLimit: 2000,
      rolldownOptions: {
        checks: { pluginTimings: false },
        input: { renderer: resolve(composition, "renderer/index.html") },
      },
    },
  });
}
