import { randomBytes } from "node:crypto";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import type { BrowserLogin, CoreSession } from "../interface.ts";
import { readSignedIn } from "../session/answers.ts";
import { connect } from "../session/connection.ts";
import type { Tokens } from "../session/renewal.ts";
import { homeserverError } from "../session/request-failure.ts";
import { sdk } from "../session/sdk.ts";
import { askAgain } from "../session/wait-after.ts";
import type { SignedIn } from "./password-login.ts";

const log = new Logger("matrix-core/account/browser-login");

/** How long the reader has to sign in. */
const LIMIT_MS = 10 * 60_000;
/** How often the homeserver is asked who that was. Without an answer they would have to do it once more. */
const WHO_TRIES = 6;

/** What the sign-in page tells the reader of this app. The name ".example" belongs to nobody: there is no site yet. */
const ABOUT = {
  client_name: "Talvero",
  client_uri: "https://talvero.example/",
  redirect_uris: ["http://127.0.0.1/"],
  application_type: "native",
} as const;

const DONE_PAGE = `<!doctype html><meta charset="utf-8"><title>Talvero</title>
<body style="font:16px system-ui;display:grid;place-items:center;height:90vh;margin:0">
<p>You can close this page and go back to Talvero.</p>`;

interface BrowserAnswer extends SignedIn {
  readonly oauthClientId: string;
}

const cancelled = (): CoreError => new CoreError({ kind: "LoginCancelled", message: "the sign-in was cancelled" });

/**
 * Begins a sign-in on the homeserver's own page, by OAuth. The browser comes back to a listener of ours on this machine,
 * which takes one answer with the right state, refuses everything else and closes whatever happens. With a device id the
 * session of that device goes on. `begin` opens the session of whoever has signed in.
 */
export async function startBrowserLogin(
  baseUrl: string,
  deviceId: string | undefined,
  begin: (answer: BrowserAnswer) => Promise<CoreSession>,
): Promise<BrowserLogin> {
  const { OAuth2 } = await sdk();
  using connection = connect({ baseUrl });
  try {
    const client = await connection.client();
    const metadata = await client.getAuthMetadata();
    // Each time: the homeserver may have forgotten this app since.
    const clientId = await OAuth2.registerClient(metadata, { ...ABOUT } as never);
    const oauth = new OAuth2(metadata, { clientId, ...(deviceId === undefined ? {} : { deviceId }) });
    const state = randomBytes(24).toString("base64url");
    const listener = await listenForCode(state);
    const url = await oauth.generateAuthorizationCodeGrantUrl(state, listener.address, "query").catch((error) => {
      listener.close();
      throw error;
    });
    const signedIn = async (code: string): Promise<BrowserAnswer> => {
      const answer = await oauth.completeAuthorizationCodeGrant(code, listener.address);
      const tokens: Tokens = { accessToken: answer.access_token, refreshToken: answer.refresh_token };
      return { ...(await whoIs(baseUrl, tokens)), tokens, oauthClientId: clientId };
    };
    return {
      authorisationUrl: () => String(url),
      async finish() {
        const code = await listener.code;
        const answer = await signedIn(code).catch((error: unknown) => {
          throw loginFailure(error);
        });
        return begin(answer);
      },
      cancel: async () => listener.close(),
    };
  } catch (error) {
    throw loginFailure(error);
  }
}

async function whoIs(baseUrl: string, tokens: Tokens): Promise<{ userId: string; deviceId: string }> {
  using connection = connect({ baseUrl, tokens });
  const ask = () => connection.request("GET", "/account/whoami");
  return readSignedIn(await askAgain(ask, { tries: WHO_TRIES, after: ["Network", "RateLimited", "Server"] }));
}

function loginFailure(error: unknown): unknown {
  if (error instanceof CoreError && error.kind !== "Failed") return error;
  const failure = homeserverError(error);
  if (failure.status !== undefined && failure.mayPass) return failure;
  log.warn("a sign-in in the browser failed", { reason: (error as Error).name });
  return new CoreError({ kind: "LoginFailed", message: "the homeserver refused the sign-in" });
}

/** Waits on a free port of this machine for the browser to come back. */
async function listenForCode(state: string) {
  // Its import loads Node's whole web client, half of what the core would take to load. Few starts need it.
  const { createServer } = await import("node:http");
  const { promise: code, resolve: take, reject: refuse } = Promise.withResolvers<string>();
  // Whoever waits for the code hears of the failure; nobody has to.
  code.catch(() => {});

  const server: Server = createServer((request, answer) => {
    const url = URL.parse(request.url ?? "", "http://127.0.0.1");
    const isOurs = request.method === "GET" && url?.pathname === "/" && url.searchParams.get("state") === state;
    const given = url?.searchParams.get("code");
    if (!isOurs || (!given && !url.searchParams.has("error"))) {
      answer.writeHead(404).end();
      return;
    }
    answer.once("close", close);
    answer.writeHead(200, { "content-type": "text/html; charset=utf-8", connection: "close" }).end(DONE_PAGE);
    if (given) take(given);
    else refuse(url.searchParams.get("error") === "access_denied" ? cancelled() : refusedThere());
  });
  const close = (): void => {
    clearTimeout(limit);
    server.close();
    refuse(cancelled());
  };
  const limit = setTimeout(close, LIMIT_MS);

  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", resolve);
  });
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, code, close };
}

const refusedThere = (): CoreError =>
  new CoreError({ kind: "LoginFailed", message: "the homeserver's page refused the sign-in" });
