import { resolve } from "node:path";
import react from "@vitejs/plugin-react";
import { createServer, type InlineConfig, preview } from "vite";
import { buildAsShipped } from "../../../scripts/build-pages.ts";

const folder = import.meta.dirname;

const shared: InlineConfig = { root: folder, configFile: false, logLevel: "warn", plugins: [react()] };

const addressOf = (server: { readonly resolvedUrls: { readonly local: readonly string[] } | null }): string => {
  const address = server.resolvedUrls?.local[0];
  if (!address) throw new Error("the gallery's server does not listen");
  return address;
};

/** Serves the gallery's sources; an open page follows their changes. */
export async function serveGallery(port: number): Promise<string> {
  const server = await createServer({
    ...shared,
    cacheDir: resolve(folder, "../../../node_modules/.cache/gallery"),
    server: { host: "127.0.0.1", port, fs: { allow: [resolve(folder, "../../..")] } },
  });
  return addressOf(await server.listen());
}

/** Builds the gallery into a folder and serves it on a free port until it is closed. */
export async function serveBuiltGallery(outDir: string) {
  await buildAsShipped({
    ...shared,
    build: { outDir, emptyOutDir: true, minify: false, target: "esnext", chunkSizeWarningLimit: 1e5 },
  });
  const server = await preview({ ...shared, build: { outDir }, preview: { host: "127.0.0.1", port: 0 } });
  return { address: addressOf(server), close: () => server.close() };
}
