import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

const POSITION = "quiet";

/** What a homeserver answered, by method and path. */
export type KeptAnswers = Readonly<Record<string, unknown>>;

interface QuietHomeserver {
  readonly address: string;
  close(): void;
}

/**
 * A homeserver on which nothing happens: it gives kept answers, and to the first sync, whose position isn't its own, the
 * one answer that is given here. The answers are no work for the machine, so a start can be measured beside it.
 */
export function openQuietHomeserver(port: number, answers: KeptAnswers, firstSync: object): Promise<QuietHomeserver> {
  const waiting = new Set<ServerResponse>();
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? "/", "http://quiet");
    const answer = (status: number, value: unknown): void => {
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(value));
    };
    request.resume();
    const kept = answers[`${request.method} ${pathname}`];
    if (kept !== undefined) answer(200, kept);
    else if (!pathname.endsWith("/sync")) answer(404, { errcode: "M_NOT_FOUND", error: "nothing here" });
    else if (searchParams.get("since") !== POSITION) answer(200, { ...firstSync, next_batch: POSITION });
    else if (searchParams.get("timeout") === "0") answer(200, { next_batch: POSITION });
    else waiting.add(response);
  });
  return new Promise((resolve, reject) => {
    server.on("error", reject);
    server.listen(port, "127.0.0.1", () => {
      resolve({
        address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
        close: () => {
          for (const response of waiting) response.destroy();
          server.close();
          server.closeAllConnections();
        },
      });
    });
  });
}
