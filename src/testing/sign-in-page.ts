import { createHash } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse, request as send } from "node:http";
import type { AddressInfo } from "node:net";
import type { TestAccount } from "./homeserver.ts";

/** A homeserver whose sign-in happens on a page of its own, in front of a real one that knows passwords only. */
export interface SignInPage {
  readonly address: string;
  /** How often tokens were renewed, and which kinds were revoked. */
  readonly renewals: () => number;
  readonly revoked: readonly string[];
  /** The access tokens that were given out so far are void, unless they are renewed. */
  expire(): void;
  /** The reader is signed out on the server: nothing renews the session. */
  forget(): void;
  close(): Promise<void>;
}

interface Grant {
  readonly challenge: string;
  readonly deviceId: string;
}

/** `account` is who signs in whenever the page is opened. */
export async function openSignInPage(homeserver: string, account: TestAccount): Promise<SignInPage> {
  const target = new URL(homeserver);
  const grants = new Map<string, Grant>();
  const revoked: string[] = [];
  let tokenBehind = "";
  let number = 0;
  let renewals = 0;
  let valid = "";
  let renewing = "";

  const tell = (answer: ServerResponse, status: number, body: object): void => {
    answer.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
  };
  const newTokens = (answer: ServerResponse): void => {
    number += 1;
    [valid, renewing] = [`access-${number}`, `renewal-${number}`];
    tell(answer, 200, { access_token: valid, refresh_token: renewing, token_type: "Bearer", expires_in: 300 });
  };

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
      if (form.get("refresh_token") !== renewing) return tell(answer, 400, { error: "invalid_grant" });
      renewals += 1;
      return newTokens(answer);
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
    if (given !== undefined && given !== `Bearer ${valid}`) {
      question.resume();
      tell(answer, 401, { errcode: "M_UNKNOWN_TOKEN", error: "expired", soft_logout: true });
      return;
    }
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
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    address,
    renewals: () => renewals,
    revoked,
    expire() {
      valid = "none";
    },
    forget() {
      [valid, renewing] = ["none", "none"];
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
