import { readFileSync } from "node:fs";
import { join } from "node:path";
import { Logger } from "../../shared/log.ts";
import type { ProtocolLink, ProtocolRecord, ProtocolSession } from "../engine/protocol-link.ts";
import type { PortRelay } from "../ports/port-relay.ts";
import { BLANK_PATH, HOST } from "./page-address.ts";
import type { PageFile, PageFiles } from "./page-files.ts";
import { PART_LENGTH, PORT_PATH, WORKER_PATH } from "./page-wire.ts";

const log = new Logger("desktop-shell/pages/page-server");

/**
 * The worker may fetch the bytes of the ports, which the page's own content security policy (CSP) doesn't let the page
 * do.
 */
const WORKER_POLICY = "default-src 'none'; connect-src 'self'";

/** Frames inside the page that show somebody else's player. */
export interface PlayerFrames {
  readonly origins: readonly string[];
  /** Requests for addresses that begin so carry `referer` as where they come from. */
  readonly embedPath: string;
  readonly referer: string;
}

interface PageServerOptions {
  readonly files: PageFiles;
  /** The folder of the shell's own page scripts. */
  readonly scriptFolder: string;
  readonly players: PlayerFrames;
}

/**
 * The engine reads through a long script before the page runs it, also where it has been made already. It can't do so in
 * this encoding, which leaves plain letters as they are.
 */
const NOT_READ_AHEAD = "text/javascript; charset=x-user-defined";

/** What a page's text asks for at once: the engine gets to know of it with the answer's head, before it reads the text. */
const FIRST_LOADS = [
  [/<script defer src="([^"]*)"/, "as=script"],
  [/<link rel="preload" as="style" crossorigin href="([^"]*)"/, "as=style;crossorigin"],
] as const;

function linksOf({ bytes, type }: PageFile): string | undefined {
  if (!type.startsWith("text/html")) return undefined;
  const text = Buffer.from(bytes).toString();
  const links = FIRST_LOADS.flatMap(([tag, how]) => {
    const address = tag.exec(text)?.[1];
    return address === undefined ? [] : [`<${address}>;rel=preload;${how}`];
  });
  return links.length === 0 ? undefined : links.join();
}

const BLANK: PageFile = { bytes: new Uint8Array(), type: "text/html" };

/** The main frame of a window. */
interface MainFrame {
  readonly address: string;
  /** Hears of each other address that the frame was about to go to. */
  readonly leaves: (url: string) => void;
  /** Completes with its first frame, where that needs none of the page's files: they would hold it up. */
  readonly begun?: Promise<void> | undefined;
  /** Completes with the last frame that the page draws without its script, which would hold that up. */
  readonly drawing?: Promise<void>;
  /** Hands the engine what it has made of a script before; answers whether there was anything. */
  readonly giveMade?: (script: string) => boolean;
}

/** Answers the pages' requests and decides which documents the engine may load at all. */
export class PageServer {
  readonly #engine: ProtocolSession;
  readonly #options: PageServerOptions;
  readonly #relay: PortRelay;
  readonly #frames = new Map<string, MainFrame>();
  readonly #worker: PageFile;

  constructor(link: ProtocolLink, relay: PortRelay, options: PageServerOptions) {
    this.#engine = link.browser;
    this.#relay = relay;
    this.#options = options;
    const bytes = readFileSync(join(options.scriptFolder, "port-worker.js"));
    this.#worker = { bytes, type: "text/javascript; charset=utf-8" };
  }

  async start(): Promise<void> {
    this.#engine.on("Fetch.requestPaused", (request) => {
      this.#answer(request).catch((error) => {
        log.warn("a page's request could not be answered", { url: request.request.url, error });
        this.#refuse(request);
      });
    });
    const patterns = [
      { urlPattern: `https://*.${HOST}/*` },
      { urlPattern: "http://*", resourceType: "Document" },
      { urlPattern: "https://*", resourceType: "Document" },
    ];
    await this.#engine.call("Fetch.enable", { patterns });
  }

  /** Lets a window's main frame load its one address; answers what forgets the frame. */
  allow(id: string, frame: MainFrame): () => void {
    this.#frames.set(id, frame);
    return () => this.#frames.delete(id);
  }

  /** Lets a frame of a page load the page's files, but no document; answers what ends that. */
  admit(id: string): () => void {
    return this.allow(id, { address: "", leaves: () => undefined });
  }

  async #answer(request: ProtocolRecord): Promise<void> {
    const url = new URL(request.request.url);
    const isDocument = request.resourceType === "Document";
    const main = this.#frames.get(request.frameId);
    if (url.hostname === HOST || url.hostname.endsWith(`.${HOST}`)) {
      // A player's frame gets nothing of ours, least of all the bytes of a port.
      if (main === undefined || (isDocument && main.address !== url.href)) return this.#refuse(request);
      if (!isDocument) await (request.resourceType === "Script" ? main.drawing : main.begun);
      return this.#serve(request, url.pathname, main);
    }
    if (isDocument && main === undefined && this.#options.players.origins.includes(url.origin))
      return this.#loadPlayer(request, url);
    this.#refuse(request);
    main?.leaves(url.href);
  }

  async #serve(request: ProtocolRecord, path: string, frame: MainFrame): Promise<void> {
    if (path.startsWith(PORT_PATH)) {
      const [port = 0, id = 0, offset = 0] = path.slice(PORT_PATH.length).split("/").map(Number);
      const bytes = this.#relay.part(port, id, offset, PART_LENGTH);
      return this.#fulfil(request, bytes && { bytes, type: "application/octet-stream" });
    }
    if (path === WORKER_PATH) return this.#fulfil(request, this.#worker, WORKER_POLICY);
    const file = path === BLANK_PATH ? BLANK : await this.#options.files(path);
    if (file === undefined && request.resourceType === "Document")
      log.error("the page could not be loaded", { entry: path.split("/")[1], error: "its file is missing" });
    const isMade = file !== undefined && frame.giveMade?.(request.request.url);
    this.#fulfil(request, isMade ? { ...file, type: NOT_READ_AHEAD } : file);
  }

  #loadPlayer(request: ProtocolRecord, url: URL): void {
    const { embedPath, referer } = this.#options.players;
    if (!url.pathname.startsWith(embedPath)) {
      this.#engine.post("Fetch.continueRequest", { requestId: request.requestId });
      return;
    }
    const kept = Object.entries(request.request.headers as Record<string, string>)
      .filter(([name]) => name.toLowerCase() !== "referer")
      .map(([name, value]) => ({ name, value }));
    const headers = [...kept, { name: "Referer", value: referer }];
    this.#engine.post("Fetch.continueRequest", { requestId: request.requestId, headers });
  }

  /** The old document stays, as if nothing had been asked. */
  #refuse({ requestId }: ProtocolRecord): void {
    this.#engine.post("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  }

  #fulfil({ requestId }: ProtocolRecord, file: PageFile | undefined, policy?: string): void {
    const links = file && linksOf(file);
    const headers = [
      { name: "content-type", value: file?.type ?? "text/plain" },
      { name: "cache-control", value: "no-store" },
      { name: "x-content-type-options", value: "nosniff" },
      ...(links === undefined ? [] : [{ name: "link", value: links }]),
      ...(policy === undefined ? [] : [{ name: "content-security-policy", value: policy }]),
    ];
    this.#engine.post("Fetch.fulfillRequest", {
      requestId,
      responseCode: file === undefined ? 404 : 200,
      responseHeaders: headers,
      body: file?.bytes ?? new Uint8Array(),
    });
  }
}
