import { portWriter, type ReadMessage, readPortText } from "../child/port-codec.ts";
import { PAGE_BASE64 } from "./page-base64.ts";
import { CHANNELS_PORT, PORT_CLOSED, PORT_PIECE, PORT_TEXT, WORKER_PATH } from "./page-wire.ts";
import type { BytesFetched, BytesWanted } from "./port-worker.ts";

/** One call of the binding carries this many bytes at most: larger texts cost it far more than their share. */
const PIECE_LENGTH = 48_000;

let worker: Worker | undefined;
const fetching = new Map<string, (bytes: Uint8Array | undefined) => void>();

function fetchBytes(wanted: BytesWanted): Promise<Uint8Array | undefined> {
  if (worker === undefined) {
    worker = new Worker(WORKER_PATH);
    worker.onmessage = ({ data }: MessageEvent<BytesFetched>) => {
      const name = `${data.port}/${data.id}`;
      fetching.get(name)?.(data.bytes);
      fetching.delete(name);
    };
  }
  worker.postMessage(wanted);
  return new Promise((resolve) => fetching.set(`${wanted.port}/${wanted.id}`, resolve));
}

/** The relay's half of a port: the page holds the other end of a message channel, the main process the rest. */
export class PagePort {
  readonly #up: (text: string) => void;
  readonly #number: number;
  readonly #end: MessagePort;
  readonly #write = portWriter(PAGE_BASE64);
  /** The delivery under way while a message waits for its long bytes: later messages wait behind it. */
  #delivery: Promise<void> | undefined;

  /** `number` is the port's towards the main process, or that of the bridge object's channels. */
  constructor(number: number, end: MessagePort, up: (text: string) => void) {
    this.#number = number;
    this.#end = end;
    this.#up = up;
    end.onmessage = ({ data }) => this.#send(data);
    if (number !== CHANNELS_PORT) end.addEventListener("close", () => up(`${PORT_CLOSED}${number}`));
  }

  /** Takes a text of the main process; `port` names the port that holds its long bytes. */
  take(port: number, text: string): void {
    const read = readPortText(text, PAGE_BASE64);
    if (this.#delivery === undefined && read.wanted.length === 0) {
      this.#end.postMessage(read.message(() => new Uint8Array()));
      return;
    }
    const fetched = Promise.all(read.wanted.map((wanted) => fetchBytes({ port, ...wanted })));
    const delivery = (this.#delivery ?? Promise.resolve())
      .then(() => fetched)
      .then((bytes) => this.#deliver(read, bytes))
      .finally(() => {
        if (this.#delivery === delivery) this.#delivery = undefined;
      });
    this.#delivery = delivery;
  }

  close(): void {
    this.#end.close();
  }

  #deliver(read: ReadMessage, fetched: readonly (Uint8Array | undefined)[]): void {
    const bytes = new Map(read.wanted.map(({ id }, at) => [id, fetched[at]]));
    // Bytes are missing only when the port has closed, and then nobody waits for the message.
    if ([...bytes.values()].includes(undefined)) return;
    this.#end.postMessage(read.message((id) => bytes.get(id) as Uint8Array));
  }

  #send(message: unknown): void {
    const { text, long } = this.#write(message);
    for (const { id, bytes } of long) {
      for (let at = 0; at < bytes.length; at += PIECE_LENGTH) {
        const piece = PAGE_BASE64.encode(bytes.subarray(at, at + PIECE_LENGTH));
        this.#up(`${PORT_PIECE}${this.#number}:${id}:${piece}`);
      }
    }
    this.#up(`${PORT_TEXT}${this.#number}:${text}`);
  }
}
