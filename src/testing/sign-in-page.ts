import { createHash } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse, request as send } from "node:http";
import type { AddressInfo } from "node:net";
import type { TestAccount } from "./homeserver.ts";

/**
 * A homeserver whose sign-in happens on a page of its own, in front of a real one that knows passwords only. It says of a
 * token that has run out what it says of a session that is over, as real ones do. A test that changes its answers puts a
 * proxy (`homeserver-proxy.ts`) before it.
 */
export interface SignInPage {
  readonly address: string;
  /** How often tokens were renewed, and which kinds were revoked. */
  readonly renewals: () => number;
  readonly revoked: readonly string[];
  /** The access tokens that were given out so far are void, unless they are renewed. */
  expire(): void;
  /**
   * From now on a refresh token is used up once it is handed in. Otherwise it is good until the tokens that it brought are
   * used, for whoever lost the answer.
   */
  beStrict(): void;
  /** The reader signs the device out from elsewhere. */
  signOut(): Promise<void>;
  close(): Promise<void>;
}

interface Grant {
  readonly challenge: string;
  readonly deviceId: string;
}

interface TokenPair {
  readonly access: string;
  readonly refresh: string;
  /** What they were given for. */
  readonly before: string | undefined;
  isUsed: boolean;
  isExpired: boolean;
}

/** `account` is who signs in whenever the page is opened. */
export async function openSignInPage(homeserver: string, account: TestAccount): Promise<SignInPage> {
  const target = new URL(homeserver);
  const grants = new Map<string, Grant>();
  const revoked: string[] = [];
  let tokenBehind = "";
  let number = 0;
  let renewals = 0;
  let isStrict = false;
  let pair: TokenPair | undefined;

  const tell = (answer: ServerResponse, status: number, body: object): void => {
    answer.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
  };
  const newTokens = (answer: ServerResponse, before?: string): void => {
    number += 1;
    const [access, refresh] = [`access-${number}`, `renewal-${number}`];
    pair = { access, refresh, before, isUsed: false, isExpired: false };
    tell(answer, 200, { access_token: access, refresh_token: refresh, token_type: "Bearer", expires_in: 300 });
  };
  const isGood = (refresh: string | null): boolean =>
    refresh !== null && (refresh === pair?.refresh || (refresh === pair?.before && !pair.isUsed && !isStrict));

  /** The device named in the scope signs in behind the page. */
  const signIn = async ({ deviceId }: Grant): Promise<void> => {
    const login = await account.call<{ access_token: string }>("POST", "/login", {
      type: "m.login.password",
      identifier: { type: "m.id.user", user: account.userName },
      password: account.password,
      device_id: deviceId,
    });
    tokenBehind = login.access_token;
  };

  const exchange = async (form: URLSearchParams, answer: ServerResponse): Promise<void> => {
    if (form.get("grant_type") === "refresh_token") {
      const refresh = form.get("refresh_token");
      if (!isGood(refresh)) return tell(answer, 400, { error: "invalid_grant" });
      renewals += 1;
      return newTokens(answer, refresh ?? undefined);
    }
    const grant = grants.get(form.get("code") ?? "");
    grants.delete(form.get("code") ?? "");
    const proof = createHash("sha256")
      .update(form.get("code_verifier") ?? "")
      .digest("base64url");
    if (grant?.challenge !== proof) return tell(answer, 400, { error: "invalid_grant" });
    await signIn(grant);
    newTokens(answer);
  };

  const forward = (question: IncomingMessage, answer: ServerResponse): void => {
    const given = question.headers.authorization;
    if (given !== undefined && (given !== `Bearer ${pair?.access}` || pair?.isExpired)) {
      question.resume();
      tell(answer, 401, { errcode: "M_UNKNOWN_TOKEN", error: "Token is not active", soft_logout: false });
      return;
    }
    if (given !== undefined && pair) pair.isUsed = true;
    const headers = { ...question.headers, ...(given ? { authorization: `Bearer ${tokenBehind}` } : {}) };
    const { method, url: path } = question;
    const onward = send({ host: target.hostname, port: target.port, method, path, headers }, (reply) => {
      answer.writeHead(reply.statusCode ?? 502, reply.headers);
      reply.pipe(answer);
    });
    onward.on("error", () => answer.destroy());
    answer.on("close", () => onward.destroy());
    question.pipe(onward);
  };

  const server = createServer(async (question, answer) => {
    // Whoever came by a proxy is sent on by it.
    const address = `http://${question.headers.host}`;
    const url = new URL(question.url ?? "/", address);
    switch (url.pathname) {
      case "/_matrix/client/v1/auth_metadata":
        return tell(answer, 200, {
          issuer: `${address}/`,
          authorization_endpoint: `${address}/authorize`,
          token_endpoint: `${address}/token`,
          registration_endpoint: `${address}/register`,
          revocation_endpoint: `${address}/revoke`,
          account_management_uri: `${address}/account`,
          response_types_supported: ["code"],
          response_modes_supported: ["query", "fragment"],
          grant_types_supported: ["authorization_code", "refresh_token"],
          code_challenge_methods_supported: ["S256"],
        });
      case "/register":
        return tell(answer, 201, { client_id: "talvero" });
      case "/authorize": {
        const asked = url.searchParams;
        const deviceId = /device:(\S+)/.exec(asked.get("scope") ?? "")?.[1] ?? "";
        const code = `code-${grants.size}-${deviceId}`;
        grants.set(code, { challenge: asked.get("code_challenge") ?? "", deviceId });
        const back = new URL(asked.get("redirect_uri") ?? "");
        back.search = new URLSearchParams({ code, state: asked.get("state") ?? "" }).toString();
        return answer.writeHead(302, { location: back.href }).end();
      }
      case "/token":
        return exchange(await formOf(question), answer);
      case "/revoke":
        revoked.push((await formOf(question)).get("token_type_hint") ?? "");
        return tell(answer, 200, {});
      default:
        return forward(question, answer);
    }
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));

  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    renewals: () => renewals,
    revoked,
    expire() {
      if (pair) pair.isExpired = true;
    },
    beStrict() {
      isStrict = true;
    },
    async signOut() {
      pair = undefined;
      await fetch(`${homeserver}/_matrix/client/v3/logout`, {
        method: "POST",
        headers: { authorization: `Bearer ${tokenBehind}` },
      });
    },
    async close() {
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}

async function formOf(question: IncomingMessage): Promise<URLSearchParams> {
  let body = "";
  for await (const part of question) body += part;
  return new URLSearchParams(body);
}
