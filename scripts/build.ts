import { rmSync } from "node:fs";
import { builtinModules, createRequire } from "node:module";
import { dirname, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { build, type Plugin } from "vite";
import { buildPageScripts } from "./build-page-scripts.ts";
import { buildPages, SHARED } from "./build-pages.ts";
import { entryRules } from "./entry-rules.ts";
import { markBuilt } from "./fresh-build.ts";
import { KEPT_PACKAGES } from "./kept-packages.ts";

const matrixSdk = createRequire(import.meta.url)("matrix-js-sdk/package.json") as { version: string };
const root = resolve(dirname(fileURLToPath(import.meta.url)), "..");
const from = (path: string): string => resolve(root, path);

const KEPT_OUTSIDE = KEPT_PACKAGES.map((name) => new RegExp(`^${name}(/|$)`));
const NODE_MODULES = [...builtinModules, /^node:/];

/** The Matrix SDK and what it brings: each module is only there for those that use something of it. */
const OF_THE_SDK = /[\\/]node_modules[\\/](matrix-|sdp-transform|unhomoglyph)/;

/** What packages bring and load at their start, but the app never uses: whole servers of X and D-Bus, a writer of XML. */
const NEVER_USED = new RegExp(
  [
    String.raw`[\\/]x11[\\/]lib[\\/](xserver|keysyms|fdpass-bun|ext[\\/](?!big-requests|screen-saver|shape|xc-misc|xinerama))`,
    String.raw`[\\/]dbus-native[\\/]lib[\\/](broker|server)\.`,
    String.raw`[\\/]xmlbuilder[\\/]`,
  ].join("|"),
);

const leaveOut: Plugin = {
  name: "leave-out",
  load: (id) => (NEVER_USED.test(id) ? "module.exports = {};" : undefined),
};

/**
 * An `import` of one of Node's modules has Node make every part of it, such as all kinds of streams for "node:fs". That
 * takes up to 10 ms for each at a program's start; this way of asking leaves the parts that nobody uses.
 */
const nodeModulesAsUsed: Plugin = {
  name: "node-modules-as-used",
  renderChunk: (code) =>
    code.replace(
      /^import (\{.*\}|\w+) from ("node:.*");$/gm,
      (_, names: string, module) => `const ${names.replaceAll(" as ", ": ")} = process.getBuiltinModule(${module});`,
    ),
};

/** Builds a Node program: one file for each entry, everything but the kept packages inside. */
async function buildProgram(outDir: string, input: Record<string, string>, extension = "js"): Promise<void> {
  await build({
    ...SHARED,
    plugins: [SHARED.plugins, leaveOut, nodeModulesAsUsed],
    define: {
      ...SHARED.define,
      MATRIX_SDK_VERSION: JSON.stringify(matrixSdk.version),
      ENTRY_RULES: JSON.stringify(entryRules()),
    },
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
        treeshake: { moduleSideEffects: [{ test: OF_THE_SDK, sideEffects: false }] },
        output: {
          format: "es",
          comments: false,
          entryFileNames: `[name].${extension}`,
          chunkFileNames: `[name]-[hash].${extension}`,
        },
      },
    },
  });
}

/** What the build makes, below `dist`. `npm run build -- renderer` makes that one alone. */
const TARGETS: Record<string, () => Promise<unknown>> = {
  renderer: () => buildPages(from("dist/renderer")),
  bridge: () => buildPageScripts(from("dist/bridge")),
  "matrix-core": async () => {
    rmSync(from("dist/matrix-core"), { recursive: true, force: true });
    await buildProgram("dist/matrix-core", { "talvero-core": "src/matrix-core/module/core-module.ts" }, "mjs");
  },
  main: () => buildProgram("dist/main", { main: "src/composition/main/main.ts" }),
  installer: () => buildProgram("dist/main", { installer: "src/composition/installer/installer.ts" }),
  "core-host": () => buildProgram("dist/main", { "core-host": "src/composition/core-host/main.ts" }),
};

const started = new Date();
const wanted = process.argv.slice(2);
if (wanted.length === 0) rmSync(from("dist"), { recursive: true, force: true });
await Promise.all(
  Object.entries(TARGETS)
    .filter(([name]) => wanted.length === 0 || wanted.includes(name))
    .map(([, run]) => run()),
);
if (wanted.length === 0) markBuilt(started);
