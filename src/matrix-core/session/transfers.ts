import { AsyncLocalStorage } from "node:async_hooks";
import { HomeserverError } from "./homeserver-error.ts";
import type { Network } from "./network.ts";
import { natureOf, pathOf } from "./request-nature.ts";

/** A file on its way up or down. */
interface Transfer {
  /** Hears of each piece that goes up, and how many bytes went before it. */
  readonly onSent?: ((bytes: number) => void) | undefined;
  /** Hears of each piece that comes down. */
  readonly onCame?: () => void;
  /** The most bytes that may come. */
  readonly most?: number | undefined;
  /** Breaks it off at any time. The SDK hands a signal on only until an answer begins. */
  readonly end?: AbortSignal;
}

/** The SDK has no place to hand a transfer through. */
const underWay = new AsyncLocalStorage<Transfer>();

/** Makes the request of a transfer, which goes out by way of `watchTransfers`. */
export const transfer = <Answer>(one: Transfer, request: () => Promise<Answer>): Promise<Answer> =>
  underWay.run(one, request);

/**
 * Requests by `send`, of which the long ones are heard of piece by piece: they can fill the line so that nothing else comes
 * through, and the homeserver is there all the same.
 */
export function watchTransfers(send: typeof fetch, network: Network): typeof fetch {
  return async (resource, init) => {
    // The SDK may renew the session's token on the way, which nothing may break off.
    if (natureOf(pathOf(resource), init?.method) !== "Long") return send(resource, init);
    const { onSent, onCame, most, end } = underWay.getStore() ?? {};
    const ends = [init?.signal, end].filter((signal) => !!signal);
    const request = { ...init, signal: AbortSignal.any(ends) };
    const sent = (bytes: number): void => {
      network.heard();
      onSent?.(bytes);
    };
    const answer = await send(resource, onSent ? inPieces(request, sent) : request);
    const came = (): void => {
      network.heard();
      onCame?.();
    };
    return answer.ok && answer.body ? counted(answer, answer.body, came, most) : answer;
  };
}

/** An answer that breaks off once it has brought more bytes than `most`. */
function counted(
  answer: Response,
  body: NonNullable<Response["body"]>,
  onCame: () => void,
  most = Number.POSITIVE_INFINITY,
): Response {
  let left = Number(answer.headers.get("content-length")) > most ? -1 : most;
  const count = new TransformStream<Uint8Array, Uint8Array>({
    transform(part, controller) {
      onCame();
      left -= part.length;
      if (left >= 0) controller.enqueue(part);
      else controller.error(new HomeserverError({ kind: "Failed", message: `the file has more than ${most} bytes` }));
    },
  });
  return new Response(body.pipeThrough(count), answer);
}

const CHUNK_BYTES = 64 * 1024;

/** A request with its body in pieces, each told of when it is taken. Homeservers want to know the length before. */
function inPieces(init: RequestInit, onSent: (bytes: number) => void): RequestInit {
  const bytes = init.body as Uint8Array;
  let sent = 0;
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      onSent(Math.min(sent, bytes.length));
      if (sent >= bytes.length) return controller.close();
      controller.enqueue(bytes.subarray(sent, sent + CHUNK_BYTES));
      sent += CHUNK_BYTES;
    },
  });
  const headers = new Headers(init.headers);
  headers.set("content-length", `${bytes.length}`);
  return { ...init, body, headers, duplex: "half" } as RequestInit;
}
