import { rmSync } from "node:fs";
import { builtinModules } from "node:module";
import { dirname, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import react from "@vitejs/plugin-react";
import { build, type InlineConfig } from "vite";

const root = resolve(dirname(fileURLToPath(import.meta.url)), "..");
const from = (path: string): string => resolve(root, path);

const version = `${process.env.npm_package_version ?? "0.1.0"}`;
const shared: InlineConfig = {
  root,
  configFile: false,
  logLevel: "warn",
  define: { TALVERO_VERSION: JSON.stringify(version) },
};

/** Packages that stay beside the bundle: they carry binaries or find files of their own by path. */
const KEPT_OUTSIDE = [/^@matrix-org\/matrix-sdk-crypto-wasm/, "@napi-rs/keyring", "sharp"];
const NODE_MODULES = [...builtinModules, /^node:/];

/** A Node program: one file for each entry, everything but the kept packages inside. */
function nodeProgram(outDir: string, input: Record<string, string>, extension = "js"): InlineConfig {
  return {
    ...shared,
    ssr: { noExternal: true, external: [] },
    build: {
      ssr: true,
      target: "node24",
      outDir: from(outDir),
      emptyOutDir: false,
      minify: false,
      rolldownOptions: {
        input: Object.fromEntries(Object.entries(input).map(([name, path]) => [name, from(path)])),
        external: [...NODE_MODULES, ...KEPT_OUTSIDE],
        output: { format: "es", entryFileNames: `[name].${extension}` },
      },
    },
  };
}

/** The window's pages, loadable from any origin with nothing but this folder. */
const pages: InlineConfig = {
  ...shared,
  root: from("src/composition"),
  base: "./",
  plugins: [react()],
  build: {
    target: "chrome130",
    outDir: from("dist/renderer"),
    emptyOutDir: true,
    rolldownOptions: { input: { renderer: from("src/composition/renderer/index.html") } },
  },
};

const TARGETS: Record<string, () => Promise<unknown>> = {
  renderer: () => build(pages),
};

const wanted = process.argv.slice(2);
if (wanted.length === 0) rmSync(from("dist"), { recursive: true, force: true });
await Promise.all(
  Object.entries(TARGETS)
    .filter(([name]) => wanted.length === 0 || wanted.includes(name))
    .map(([, run]) => run()),
);
void nodeProgram;
