import { createServer, type IncomingMessage, type Server, type ServerResponse, request as send } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";

const LATE_MS = 1000;

/** What the proxy says instead of the homeserver. */
interface StandInAnswer {
  readonly status: number;
  /** A text is no JSON, as a server before the homeserver answers. */
  readonly body: object | string;
}

/**
 * Answers a request itself or lets it through: as it is, to another address, a second late or after something else, or with
 * the homeserver's answer lost on its way, or still to come. What is held is taken and never answered.
 */
type Interception = (
  method: string,
  path: string,
) =>
  | StandInAnswer
  | { readonly path: string }
  | { readonly after: Promise<unknown> }
  | "Late"
  | "Lost"
  | "Unanswered"
  | "Held"
  | undefined;

/** The way to a homeserver, which a test can cut, or on which it can answer in the homeserver's place. */
export interface HomeserverProxy {
  readonly address: string;
  /** Every request so far, as "GET /_matrix/client/v3/sync". */
  readonly requests: readonly string[];
  intercept(interception: Interception | undefined): void;
  /** Ends every connection and refuses new ones until `connect`. */
  disconnect(): void;
  connect(): void;
  close(): Promise<void>;
}

export async function openHomeserverProxy(homeserver: string): Promise<HomeserverProxy> {
  const target = new URL(homeserver);
  const sockets = new Set<Socket>();
  const requests: string[] = [];
  let interception: Interception | undefined;
  let isCut = false;

  const forward = (
    question: IncomingMessage,
    answer: ServerResponse,
    path = question.url,
    loss?: "Lost" | "Unanswered",
    body: Readable = question,
  ): void => {
    const onward = send(
      {
        host: target.hostname,
        port: target.port,
        method: question.method,
        path,
        headers: question.headers,
      },
      (reply) => {
        if (loss === "Lost") return void answer.destroy();
        if (loss) return void reply.resume();
        answer.writeHead(reply.statusCode ?? 502, reply.headers);
        reply.pipe(answer);
      },
    );
    onward.on("error", () => answer.destroy());
    answer.on("close", () => onward.destroy());
    body.pipe(onward);
  };
  /** Nobody calls back what is on its way. */
  const forwardLate = async (
    question: IncomingMessage,
    answer: ServerResponse,
    awaited: Promise<unknown>,
  ): Promise<void> => {
    const [body] = await Promise.all([buffer(question), awaited]);
    forward(question, answer, question.url, undefined, Readable.from([body]));
  };

  const server: Server = createServer((question, answer) => {
    const method = question.method ?? "GET";
    const path = (question.url ?? "/").replace(/\?.*/, "");
    requests.push(`${method} ${path}`);
    const instead = interception?.(method, path);
    if (!instead) return forward(question, answer);
    if (instead === "Late") return void forwardLate(question, answer, sleep(LATE_MS));
    if (instead === "Lost" || instead === "Unanswered") return forward(question, answer, question.url, instead);
    if (instead === "Held") return void question.resume();
    if ("after" in instead) return void forwardLate(question, answer, instead.after);
    if ("path" in instead) return forward(question, answer, question.url?.replace(path, instead.path));
    question.resume();
    const { status, body } = instead;
    const isText = typeof body === "string";
    answer.writeHead(status, { "content-type": isText ? "text/html" : "application/json" });
    answer.end(isText ? body : JSON.stringify(body));
  });
  server.on("connection", (socket) => {
    if (isCut) return socket.destroy();
    sockets.add(socket);
    socket.on("close", () => sockets.delete(socket));
  });
  const cut = (): void => {
    for (const socket of sockets) socket.destroy();
  };
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));

  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    intercept(next) {
      interception = next;
    },
    disconnect() {
      isCut = true;
      cut();
    },
    connect() {
      isCut = false;
    },
    async close() {
      const closed = new Promise((resolve) => server.close(resolve));
      cut();
      await closed;
    },
  };
}
