import { readFileSync } from "node:fs";
import { extname, join, normalize, sep } from "node:path";

export interface PageFile {
  readonly bytes: Uint8Array;
  readonly type: string;
}

/** Finds a page's file by its path below the pages' root, such as "/renderer/index.html"; none when it is missing. */
export type PageFiles = (path: string) => Promise<PageFile | undefined>;

const TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".wasm": "application/wasm",
};

/**
 * The files of a folder, and nothing outside it. They are read at once: the first paint waits for each, and on a busy
 * machine the steps of a read in the background take longer than the read.
 */
export function pageFilesIn(folder: string): PageFiles {
  return async (path) => {
    const file = normalize(join(folder, decodeURIComponent(path)));
    if (!file.startsWith(normalize(folder) + sep)) return undefined;
    try {
      return { bytes: readFileSync(file), type: TYPES[extname(file)] ?? "application/octet-stream" };
    } catch {
      return undefined;
    }
  };
}

/** The files that a development server makes, fetched by the main process: the page itself connects nowhere. */
export function pageFilesOf(server: string): PageFiles {
  return async (path) => {
    const response = await fetch(Object.assign(new URL(server), { pathname: path }));
    if (!response.ok) return undefined;
    const type = response.headers.get("content-type") ?? "application/octet-stream";
    return { bytes: new Uint8Array(await response.arrayBuffer()), type };
  };
}
