import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import { basename, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import react from "@vitejs/plugin-react";
import { build, type InlineConfig, type Plugin } from "vite";
import { PLAYER_ORIGINS } from "../src/shared/bridge/player-origins.ts";
import { startScript } from "./start-script.ts";

const root = resolve(fileURLToPath(import.meta.url), "../..");

/**
 * One letter beyond Latin-1 doubles what a script takes in memory, and the shell may tell the engine of another encoding than
 * ours. So only plain letters are written as they are.
 */
const plainLetters: Plugin = {
  name: "plain-letters",
  generateBundle: (_, bundle) => {
    for (const part of Object.values(bundle)) {
      if (part.type !== "chunk") continue;
      part.code = part.code.replace(
        /[\u0080-\uffff]/g,
        (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`,
      );
    }
  },
};

/** What every target of the build shares. */
export const SHARED: InlineConfig = {
  root,
  plugins: [plainLetters],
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

const OWN_STYLES = /<style>([^<]*)<\/style>/g;

/** The hashes of the styles that stand in a page itself. */
const styleHashes = (html: string): readonly string[] =>
  [...html.matchAll(OWN_STYLES)].map(
    ([, style = ""]) => `'sha256-${createHash("sha256").update(style).digest("base64")}'`,
  );

/** What a page may load, and nothing else. */
const contentPolicy = (html: string): string =>
  [
    "default-src 'none'",
    "script-src 'self'",
    ["style-src 'self'", ...styleHashes(html)].join(" "),
    "font-src 'self'",
    "img-src 'self' data: blob:",
    "media-src blob:",
    `frame-src ${PLAYER_ORIGINS.join(" ")}`,
    "connect-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");

/** Puts the policy before everything that it is to hold. */
const holdPolicy: Plugin = {
  name: "hold-policy",
  transformIndexHtml: {
    order: "post",
    handler: (html) => [
      {
        tag: "meta",
        attrs: { "http-equiv": "Content-Security-Policy", content: contentPolicy(html) },
        injectTo: "head-prepend",
      },
    ],
  },
};

const TEXT_FONTS = /nunito-latin-\d+-normal-[^/]*\.woff2$/;

/** Has the page fetch its fonts before the first word needs them. */
const fontsAhead: Plugin = {
  name: "fonts-ahead",
  transformIndexHtml: {
    order: "post",
    handler: (_, { bundle = {} }) =>
      Object.keys(bundle)
        .filter((file) => TEXT_FONTS.test(file))
        .map((file) => ({
          tag: "link",
          attrs: { rel: "preload", as: "font", type: "font/woff2", crossorigin: true, href: `../${file}` },
          injectTo: "head",
        })),
  },
};

/**
 * The engine draws nothing while one of the head's sheets is missing, or a font that the head fetches ahead. So a page with
 * something to draw by itself has them behind it, and only fetches its sheets from the head. Sheets that come late go where
 * those are, for the later of two rules holds.
 */
const drawAtOnce: Plugin = {
  name: "draw-at-once",
  transform: {
    filter: { id: /vite\/preload-helper/ },
    handler: (code) => code.replace("document.head.appendChild", "document.body.appendChild"),
  },
  transformIndexHtml: {
    order: "post",
    handler: (html) => {
      if (!html.includes("<style>")) return html;
      const take = (links: RegExp): string => (html.match(links) ?? []).join("");
      const fonts = take(/ *<link [^>]*as="font"[^>]*>\n/g);
      const sheets = take(/ *<link rel="stylesheet"[^>]*>\n/g);
      return html
        .replace(fonts, "")
        .replace(sheets, sheets.replaceAll('rel="stylesheet"', 'rel="preload" as="style"'))
        .replace("  </body>", `${fonts}${sheets}  </body>`);
    },
  },
};

/**
 * Puts the styles of all parts that load late into one sheet. Each sheet that comes with layers has the engine lay the
 * whole page out anew, and what that leaves behind lies in memory for long.
 */
const oneLateSheet: Plugin = {
  name: "one-late-sheet",
  generateBundle: {
    order: "post",
    handler(_, bundle) {
      const chunks = Object.values(bundle).filter((part) => part.type === "chunk");
      const seen = new Set<string>();
      /** The sheets of some chunks, each behind those of the chunks that it builds on. */
      const sheetsOf = (files: readonly string[]): readonly string[] =>
        files.flatMap((file) => {
          const chunk = bundle[file];
          if (chunk?.type !== "chunk" || seen.has(file)) return [];
          seen.add(file);
          return [...sheetsOf(chunk.imports), ...(chunk.viteMetadata?.importedCss ?? [])];
        });
      const atOnce = chunks.filter(({ isEntry }) => isEntry).map(({ fileName }) => fileName);
      const early = new Set(sheetsOf(atOnce));
      const late = new Set(sheetsOf(chunks.map(({ fileName }) => fileName))).difference(early);

      const sources = [...late].map((file) => (bundle[file]?.type === "asset" ? bundle[file].source : ""));
      const joined = this.getFileName(this.emitFile({ type: "asset", name: "late.css", source: sources.join("\n") }));
      for (const file of late) {
        for (const chunk of chunks) chunk.code = chunk.code.replaceAll(basename(file), basename(joined));
        delete bundle[file];
      }
    },
  },
};

/** Builds the windows' pages into a folder. They load from any origin with nothing but that folder. */
export async function buildPages(outDir: string): Promise<void> {
  rmSync(outDir, { recursive: true, force: true });
  await buildPage(outDir, "startup");
  await buildPage(outDir, "renderer", oneLateSheet, startScript);
}

async function buildPage(outDir: string, name: string, ...plugins: readonly Plugin[]): Promise<void> {
  const composition = resolve(root, "src/composition");
  await buildAsShipped({
    ...SHARED,
    root: composition,
    base: "./",
    plugins: [SHARED.plugins, react(), holdPolicy, fontsAhead, drawAtOnce, ...plugins],
    build: {
      target: "chrome130",
      outDir,
      emptyOutDir: false,
      chunkSizeWarningLimit: 2000,
      rolldownOptions: {
        checks: { pluginTimings: false },
        input: { [name]: resolve(composition, name, "index.html") },
      },
    },
  });
}
