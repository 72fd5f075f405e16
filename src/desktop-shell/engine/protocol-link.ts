import type { Readable, Writable } from "node:stream";
import { Listeners } from "../../shared/listeners.ts";
import type { Stop } from "../interface.ts";
import { type CborValue, cborMessageLength, readCbor, writeCbor } from "./cbor.ts";

export type ProtocolParams = { readonly [name: string]: CborValue };

/** The engine's answer or event, as loosely typed as the protocol is: each caller names the fields that it reads. */
// biome-ignore lint/suspicious/noExplicitAny: the protocol's own description is not ours to repeat.
export type ProtocolRecord = any;

interface ProtocolMessage {
  readonly id?: number;
  readonly method?: string;
  readonly sessionId?: string;
  readonly params?: ProtocolRecord;
  readonly result?: ProtocolRecord;
  readonly error?: { readonly message: string; readonly data?: string };
}

interface Waiting {
  readonly method: string;
  readonly sessionId: string | undefined;
  readonly complete: (result: ProtocolRecord) => void;
  readonly fail: (error: Error) => void;
}

/** One target of the engine (the browser itself, a page, a worker) as its protocol session sees it. */
export interface ProtocolSession {
  readonly id: string | undefined;
  /** Calls the method; fails with the engine's own words, or when the session or the engine ends meanwhile. */
  call(method: string, params?: ProtocolParams): Promise<ProtocolRecord>;
  /** Calls the method without waiting for it; a failure goes to the link's `onFailedPost`. */
  post(method: string, params?: ProtocolParams): void;
  on(event: string, listener: (params: ProtocolRecord) => void): Stop;
}

/** The link to the engine over its protocol pipe: numbered calls, their answers, and events by session. */
export class ProtocolLink {
  readonly browser: ProtocolSession;
  readonly #toEngine: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #events = new Map<string, Listeners<[params: ProtocolRecord]>>();
  readonly #failedPosts = new Listeners<[method: string, error: unknown]>();
  #chunks: Buffer[] = [];
  #received = 0;
  #nextId = 1;
  #open = true;

  constructor(toEngine: Writable, fromEngine: Readable) {
    this.#toEngine = toEngine;
    this.browser = this.session(undefined);
    fromEngine.on("data", (chunk: Buffer) => this.#take(chunk));
    fromEngine.on("close", () => this.#end());
    // Both pipes break when the engine ends; the close above tells of it.
    toEngine.on("error", () => undefined);
    fromEngine.on("error", () => undefined);
  }

  onFailedPost(listener: (method: string, error: unknown) => void): Stop {
    return this.#failedPosts.add(listener);
  }

  session(sessionId: string | undefined): ProtocolSession {
    return {
      id: sessionId,
      call: (method, params) => this.#call(method, params, sessionId),
      post: (method, params) => {
        this.#call(method, params, sessionId).catch((error) => {
          if (this.#open) this.#failedPosts.tell(method, error);
        });
      },
      on: (event, listener) => {
        const key = `${sessionId ?? ""} ${event}`;
        const listeners = this.#events.get(key) ?? new Listeners();
        this.#events.set(key, listeners);
        return listeners.add(listener);
      },
    };
  }

  /** Whether the engine still answers; what fails once it doesn't is only a consequence. */
  get isOpen(): boolean {
    return this.#open;
  }

  /** Forgets a session that has ended: its calls under way fail. */
  drop(sessionId: string): void {
    this.#refuse((waiting) => waiting.sessionId === sessionId);
    for (const key of [...this.#events.keys()]) if (key.startsWith(`${sessionId} `)) this.#events.delete(key);
  }

  #call(method: string, params: ProtocolParams = {}, sessionId?: string): Promise<ProtocolRecord> {
    return new Promise((complete, fail) => {
      if (!this.#open) return fail(new Error(`${method}: the engine has ended`));
      const id = this.#nextId++;
      this.#waiting.set(id, { method, sessionId, complete, fail });
      this.#toEngine.cork();
      for (const piece of writeCbor({ id, method, params, sessionId })) this.#toEngine.write(piece);
      this.#toEngine.uncork();
    });
  }

  #take(chunk: Buffer): void {
    this.#chunks.push(chunk);
    this.#received += chunk.length;
    for (;;) {
      const first = this.#chunks[0];
      if (first === undefined) return;
      const start = first.length < 16 && this.#chunks.length > 1 ? this.#joined() : first;
      const length = cborMessageLength(start);
      if (length === undefined || this.#received < length) return;
      const all = this.#joined();
      this.#received -= length;
      this.#chunks = this.#received > 0 ? [all.subarray(length)] : [];
      this.#handle(readCbor(all.subarray(0, length)) as ProtocolMessage);
    }
  }

  #joined(): Buffer {
    if (this.#chunks.length > 1) this.#chunks = [Buffer.concat(this.#chunks)];
    return this.#chunks[0] ?? Buffer.alloc(0);
  }

  #handle(message: ProtocolMessage): void {
    if (message.id === undefined) {
      this.#events.get(`${message.sessionId ?? ""} ${message.method}`)?.tell(message.params);
      return;
    }
    const waiting = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error === undefined) waiting?.complete(message.result);
    else
      waiting?.fail(new Error([waiting.method, message.error.message, message.error.data].filter(Boolean).join(": ")));
  }

  #refuse(which: (waiting: Waiting) => boolean): void {
    for (const [id, waiting] of [...this.#waiting]) {
      if (!which(waiting)) continue;
      this.#waiting.delete(id);
      waiting.fail(new Error(`${waiting.method}: its target has gone`));
    }
  }

  #end(): void {
    if (!this.#open) return;
    this.#open = false;
    this.#refuse(() => true);
  }
}
