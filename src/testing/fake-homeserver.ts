import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

/** A question to the homeserver: its path begins behind `/_matrix/client/v3` or another version. */
export interface Question {
  readonly method: string;
  readonly path: string;
  readonly query: URLSearchParams;
  readonly body: string;
}

/** What a homeserver answers: a record as JSON, a text as it is, or a refusal. A promise keeps the question waiting. */
type Answer = object | string | { readonly status: number; readonly body: object };

/** A homeserver that says whatever a test wants it to say, also what no real one would. */
export interface FakeHomeserver {
  readonly address: string;
  close(): Promise<void>;
}

const USER = { user_id: "@kim:test", device_id: "DEVICE", access_token: "token" };

/** What a sign-in with a password asks for, and every start of the encryption. */
const ALWAYS = new Map<string, object>([
  ["GET /versions", { versions: ["v1.11"] }],
  ["GET /login", { flows: [{ type: "m.login.password" }] }],
  ["POST /login", USER],
  ["POST /keys/upload", { one_time_key_counts: { signed_curve25519: 50 } }],
  ["POST /keys/query", { device_keys: { [USER.user_id]: {} } }],
  ["GET /room_keys/version", { status: 404, body: { errcode: "M_NOT_FOUND" } }],
]);

/** Starts one. What `answer` leaves open is answered with an empty record. */
export async function openFakeHomeserver(
  answer: (question: Question) => Answer | undefined | Promise<Answer | undefined>,
): Promise<FakeHomeserver> {
  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? "/", "http://test");
    const path = decodeURIComponent(url.pathname).replace(/^\/_matrix\/(client|media)(\/v\d+|\/unstable)?/, "");
    const method = request.method ?? "GET";
    let body = "";
    for await (const part of request.setEncoding("utf8")) body += part;
    const said =
      (await answer({ method, path, query: url.searchParams, body })) ?? ALWAYS.get(`${method} ${path}`) ?? {};
    const { status, body: refusal } = said as { readonly status?: unknown; readonly body?: object };
    const isRefusal = typeof status === "number";
    response.writeHead(isRefusal ? status : 200, { "content-type": "application/json" });
    response.end(typeof said === "string" ? said : JSON.stringify(isRefusal ? refusal : said));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    async close() {
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}
