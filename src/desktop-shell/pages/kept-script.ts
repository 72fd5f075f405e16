import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import type { ProtocolRecord, ProtocolSession } from "../engine/protocol-link.ts";

const log = new Logger("desktop-shell/pages/kept-script");

const FILE = "compiled-script";

/** How long the engine may take to hand over what it has made of a script. */
const MADE_WITHIN_MS = 10_000;

/**
 * Adds an empty frame to the page. Only a script that a document's own text asks for is the same script to the engine, so
 * it is asked for once more where it does nothing.
 */
const ADD_FRAME = `(() => {
  const frame = document.createElement("iframe");
  frame.hidden = true;
  document.body.append(frame);
  return frame;
})()`;
const LOAD_IN_FRAME = `function (address) {
  this.contentDocument.write(\`<script src="\${address}"></script>\`);
  this.contentDocument.close();
}`;

interface Kept {
  /** The script's address, whose name changes with its text. */
  readonly address: string;
  readonly engine: string;
  /** Only until it was handed over. */
  readonly code?: Uint8Array;
}

const digestOf = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");

/** The engine trusts what it made once: half of it, or a damaged one, would crash the page. */
function readKept(file: string): Kept | undefined {
  try {
    const bytes = readFileSync(file);
    const end = bytes.indexOf("\n");
    const { address, engine, digest } = JSON.parse(bytes.toString("utf8", 0, end)) as Record<string, string>;
    const code = bytes.subarray(end + 1);
    return address && engine && digest === digestOf(code) ? { address, engine, code } : undefined;
  } catch {
    return undefined;
  }
}

/**
 * The code cache: what the engine has made of the page's script, kept for the next start. Reading and compiling it anew
 * takes a tenth of a second, while its reader waits.
 */
export class KeptScript {
  readonly #file: string;
  #kept: Kept | undefined;

  constructor(profile: string) {
    this.#file = join(profile, FILE);
    this.#kept = readKept(this.#file);
  }

  /**
   * Hands it to a page that is about to get its script: earlier, it would hold up what the page draws without that. Answers
   * whether the engine has what it needs of the script. The engine keeps it for one load, and may begin the first page twice.
   */
  give(session: ProtocolSession, script: string): boolean {
    if (this.#kept?.address !== script) return false;
    const { address, engine, code = readKept(this.#file)?.code } = this.#kept;
    this.#kept = { address, engine };
    if (code !== undefined) session.post("Page.addCompilationCache", { url: address, data: code });
    return code !== undefined;
  }

  /**
   * Keeps what the engine has made of a page's script so far, unless that was done before. `admit` lets a frame load the
   * page's files until the function that it answers runs.
   */
  async keep(session: ProtocolSession, engine: string, admit: (frame: string) => () => void): Promise<void> {
    const { result } = await session.call("Runtime.evaluate", {
      expression: 'document.querySelector("script[defer]")?.src',
    });
    const address: string | undefined = result.value;
    if (address === undefined || (this.#kept?.address === address && this.#kept.engine === engine)) return;
    const code = await this.#made(session, address, admit);
    if (code === undefined) {
      log.warn("the engine doesn't tell what it has made of the page's script, so the next start makes it anew");
      return;
    }
    this.#kept = { address, engine };
    const head = `${JSON.stringify({ address, engine, digest: digestOf(code) })}\n`;
    await writeFile(`${this.#file}.new`, Buffer.concat([Buffer.from(head), code]));
    await rename(`${this.#file}.new`, this.#file);
  }

  async #made(
    session: ProtocolSession,
    address: string,
    admit: (frame: string) => () => void,
  ): Promise<Uint8Array | undefined> {
    const made = Promise.withResolvers<Uint8Array>();
    const stop = session.on("Page.compilationCacheProduced", ({ url, data }: ProtocolRecord) => {
      if (url === address) made.resolve(data);
    });
    const { result: frame } = await session.call("Runtime.evaluate", { expression: ADD_FRAME });
    const onFrame = (functionDeclaration: string, ...values: readonly string[]): Promise<ProtocolRecord> =>
      session.call("Runtime.callFunctionOn", {
        objectId: frame.objectId,
        functionDeclaration,
        arguments: values.map((value) => ({ value })),
      });
    const { node } = await session.call("DOM.describeNode", { objectId: frame.objectId });
    const leave = admit(node.frameId);
    try {
      await session.call("Page.produceCompilationCache", { scripts: [{ url: address }] });
      await onFrame(LOAD_IN_FRAME, address);
      return (await within(MADE_WITHIN_MS, made.promise)) ? await made.promise : undefined;
    } finally {
      stop();
      leave();
      await onFrame("function () { this.remove(); }");
    }
  }
}
