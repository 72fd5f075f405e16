import { resolve } from "node:path";
import react from "@vitejs/plugin-react";
import { createServer, type ViteDevServer } from "vite";

const folder = import.meta.dirname;

interface GalleryServerOptions {
  /** The port to listen on; 0 takes a free one. */
  readonly port: number;
  /** Whether the page follows changes of the files while it is open. */
  readonly live: boolean;
  /** Tells apart the folders in which servers that run at once keep their prepared packages. */
  readonly cache: string;
}

/** Serves the controls' gallery until the server is closed. */
export async function serveGallery({ port, live, cache }: GalleryServerOptions): Promise<ViteDevServer> {
  const server = await createServer({
    root: folder,
    configFile: false,
    logLevel: "warn",
    cacheDir: resolve(folder, "../../../node_modules/.cache", `gallery-${cache}`),
    plugins: [react()],
    optimizeDeps: { include: ["react", "react/jsx-dev-runtime", "react-dom", "react-dom/client"] },
    server: {
      host: "127.0.0.1",
      port,
      fs: { allow: [resolve(folder, "../../..")] },
      ...(live ? {} : { hmr: false as const, watch: null }),
    },
  });
  return server.listen();
}

/** The address at which a served gallery answers. */
export function addressOf(server: ViteDevServer): string {
  const address = server.resolvedUrls?.local[0];
  if (!address) throw new Error("the gallery's server does not listen");
  return address;
}
