import { PART_LENGTH, PORT_PATH } from "./page-wire.ts";

/** What the relay asks for: a long byte array of a port; the answer carries the same name. */
export interface BytesWanted {
  readonly port: number;
  readonly id: number;
  readonly length: number;
}

export interface BytesFetched extends BytesWanted {
  /** None when the port closed meanwhile. */
  readonly bytes?: Uint8Array<ArrayBuffer>;
}

/** How many parts are under way at once. */
const AT_ONCE = 4;

/** Fetches a byte array in parts; a worker may, since the page's own policy lets the page connect nowhere. */
async function fetchBytes({ port, id, length }: BytesWanted): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = new Uint8Array(length);
  let next = 0;
  const fetchParts = async (): Promise<void> => {
    while (next < length) {
      const offset = next;
      next += PART_LENGTH;
      const response = await fetch(`${PORT_PATH}${port}/${id}/${offset}`);
      if (!response.ok) throw new Error("the port has closed");
      bytes.set(new Uint8Array(await response.arrayBuffer()), offset);
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, fetchParts));
  return bytes;
}

const worker = self as unknown as {
  onmessage: (event: MessageEvent<BytesWanted>) => void;
  postMessage(message: BytesFetched, transfer: readonly Transferable[]): void;
};
worker.onmessage = ({ data }) => {
  fetchBytes(data).then(
    (bytes) => worker.postMessage({ ...data, bytes }, [bytes.buffer]),
    () => worker.postMessage(data, []),
  );
};
