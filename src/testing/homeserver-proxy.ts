import { createServer, type IncomingMessage, type Server, type ServerResponse, request as send } from "node:http";
import type { AddressInfo, Socket } from "node:net";

/** What the proxy says instead of the homeserver. */
interface StandInAnswer {
  readonly status: number;
  readonly body: object;
}

/** Answers a request itself, lets it through, or lets it through and loses the homeserver's answer. */
type Interception = (method: string, path: string) => StandInAnswer | "Lost" | undefined;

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

  const forward = (question: IncomingMessage, answer: ServerResponse, loses: boolean): void => {
    const onward = send(
      {
        host: target.hostname,
        port: target.port,
        method: question.method,
        path: question.url,
        headers: question.headers,
      },
      (reply) => {
        if (loses) return void answer.destroy();
        answer.writeHead(reply.statusCode ?? 502, reply.headers);
        reply.pipe(answer);
      },
    );
    onward.on("error", () => answer.destroy());
    answer.on("close", () => onward.destroy());
    question.pipe(onward);
  };

  const server: Server = createServer((question, answer) => {
    const method = question.method ?? "GET";
    const path = (question.url ?? "/").replace(/\?.*/, "");
    requests.push(`${method} ${path}`);
    const instead = interception?.(method, path);
    if (!instead || instead === "Lost") return forward(question, answer, instead === "Lost");
    question.resume();
    answer.writeHead(instead.status, { "content-type": "application/json" }).end(JSON.stringify(instead.body));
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
