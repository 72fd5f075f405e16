import type { ResumeWay } from "../../shared/core-port/account.ts";
import { present } from "../../shared/core-port/present.ts";
import { readUploaded } from "./answers.ts";
import type { Query, Transport } from "./homeserver.ts";
import { HomeserverError } from "./homeserver-error.ts";
import { withReadableKeys } from "./key-lists.ts";
import { OneTimeKeys } from "./key-uploads.ts";
import { Network } from "./network.ts";
import { openRenewal, type Tokens } from "./renewal.ts";
import { homeserverError, isRequestFailure } from "./request-failure.ts";
import { withinLimits } from "./request-limits.ts";
import { type SdkClient, sdkClient } from "./sdk-client.ts";
import { transfer, watchTransfers } from "./transfers.ts";
import { isBadCertificate, trustingFetch } from "./trusting-fetch.ts";
import { verifyingInOrder } from "./verifying-in-order.ts";

interface ConnectionOptions {
  readonly baseUrl: string;
  readonly userId?: string;
  readonly deviceId?: string;
  readonly tokens?: Tokens;
  /** How the session was signed in: the tokens of one in the browser are renewed. */
  readonly way?: ResumeWay;
  /** The client id of a browser sign-in, with which tokens are renewed. */
  readonly oauthClientId?: string | undefined;
  /** Must have kept them when it completes: others may be void then. */
  readonly onTokens?: (tokens: Tokens) => Promise<void>;
  /** The homeserver does not know the session any more; `soft` when the reader may sign in to it again. */
  readonly onLoggedOut?: (soft: boolean) => void;
  readonly network?: Network;
  /** The first call waits until this completes. */
  readonly begin?: Promise<void>;
}

/**
 * The line to one homeserver. The SDK stands behind it and loads at the first request; requests of the encryption layer go
 * the same way.
 */
export interface Connection extends Transport, Disposable {
  client(): Promise<SdkClient>;
  /** Completes once no new tokens are on their way. */
  settled(): Promise<void>;
  /** Ends a session that was signed in by the browser. */
  revoke(): Promise<void>;
  readonly oneTimeKeys: OneTimeKeys;
  /** Every call under way fails at once, and every later one, but those of the key backup. */
  endCalls(): void;
  /** Every call fails from now on. */
  close(): void;
}

const CLIENT_V3 = "/_matrix/client/v3";

export function connect(options: ConnectionOptions): Connection {
  const { network = new Network() } = options;
  const calls = new AbortController();
  const all = new AbortController();
  const oneTimeKeys = new OneTimeKeys();
  let made: Promise<SdkClient> | undefined;

  const client = (): Promise<SdkClient> => {
    made ??= make();
    return made;
  };

  // Each of these sends by the one before it: a request goes from the last one to the network.
  const overNetwork: typeof fetch = async (resource, init) => {
    const askedAt = performance.now();
    try {
      const answer = await trustingFetch(resource, init);
      if (isOthersPage(answer)) {
        await answer.body?.cancel();
        throw new Error("something on the way answered in the homeserver's place");
      }
      network.answered(answer.status < 500, askedAt);
      return answer;
    } catch (error) {
      if (isBadCertificate(error)) network.distrusted();
      throw error;
    }
  };
  const either = AbortSignal.any([all.signal, calls.signal]);
  const endOf = (path: string): AbortSignal => (path.includes("/room_keys/") ? all.signal : either);
  const limited = withinLimits(withReadableKeys(oneTimeKeys.over(overNetwork)), network, endOf);
  const fetchOn = oneTimeKeys.firstOnesFirst(watchTransfers(verifyingInOrder(limited), network));

  const signInPlace = async (name: "token_endpoint" | "revocation_endpoint"): Promise<string> => {
    try {
      return (await (await client()).getAuthMetadata())[name];
    } catch (error) {
      if (isRequestFailure(error)) throw homeserverError(error);
      throw new HomeserverError({ kind: "Server", message: "the homeserver doesn't tell how it signs people in" });
    }
  };
  const { tokens, onTokens } = options;
  const renewal =
    tokens &&
    options.way === "Browser" &&
    openRenewal({
      tokens,
      clientId: options.oauthClientId,
      place: signInPlace,
      cut: () => AbortSignal.any([all.signal, network.cut]),
      keep: async (tokens) => onTokens?.(tokens),
    });

  const make = async (): Promise<SdkClient> => {
    const { baseUrl, userId, deviceId, onLoggedOut, begin } = options;
    await begin;
    return sdkClient(
      present({
        baseUrl,
        userId,
        deviceId,
        accessToken: tokens?.accessToken,
        onLoggedOut: (soft: boolean) => onLoggedOut?.(soft),
        fetchFn: renewal ? renewal.over(fetchOn) : fetchOn,
      }),
    );
  };

  return {
    client,
    async settled() {
      if (renewal) await renewal.settled();
    },
    async revoke() {
      if (renewal) await renewal.revoke();
    },
    oneTimeKeys,
    async request(method, path, { query, body, prefix, timeoutMs, signal } = {}) {
      const { http } = await client();
      try {
        return await http.authedRequest(method as never, path, plainQuery(query), body, {
          prefix: prefix ?? CLIENT_V3,
          ...endedBy(timeoutMs, signal),
        });
      } catch (error) {
        throw homeserverError(error);
      }
    },
    async download(path, { query, prefix, timeoutMs, signal, most } = {}) {
      const { http } = await client();
      const silence = new AbortController();
      const timer = timeoutMs === undefined ? undefined : setTimeout(() => silence.abort(), timeoutMs);
      const end = signal ? AbortSignal.any([signal, silence.signal]) : silence.signal;
      try {
        const blob = await transfer({ most, onCame: () => timer?.refresh(), end }, () =>
          http.authedRequest<Blob>("GET" as never, path, plainQuery(query), undefined, {
            prefix: prefix ?? CLIENT_V3,
            rawResponseBody: true,
          }),
        );
        return new Uint8Array(await blob.arrayBuffer());
      } catch (error) {
        throw homeserverError(error);
      } finally {
        clearTimeout(timer);
      }
    },
    async upload(bytes, { mimeType, name, signal, onProgress }) {
      const { http } = await client();
      try {
        const answer = await transfer({ onSent: onProgress }, () =>
          http.authedRequest("POST" as never, "/upload", name === undefined ? {} : { filename: name }, bytes, {
            prefix: "/_matrix/media/v3",
            headers: { "Content-Type": mimeType },
            ...endedBy(undefined, signal),
          }),
        );
        return readUploaded(answer);
      } catch (error) {
        throw homeserverError(error);
      }
    },
    endCalls: () => calls.abort(),
    close: () => all.abort(),
    [Symbol.dispose]: () => all.abort(),
  };
}

/**
 * Whether an answer is a web page, such as a network's own where one has to log in first. Taken for the homeserver's, it would
 * stand for a success: the encryption layer reads no answer to the keys that it hands out. A file that is a page has a name, or
 * says at least how it is to be shown.
 */
const isOthersPage = ({ ok, headers }: Response): boolean =>
  ok && /^text\/html\b/i.test(headers.get("content-type") ?? "") && !headers.has("content-disposition");

/** What ends a call early. The SDK's own time limit would leave its timer running after the answer. */
function endedBy(timeoutMs: number | undefined, signal: AbortSignal | undefined): { abortSignal?: AbortSignal } {
  const ends = signal ? [signal] : [];
  if (timeoutMs !== undefined) ends.push(AbortSignal.timeout(timeoutMs));
  return ends.length === 0 ? {} : { abortSignal: AbortSignal.any(ends) };
}

function plainQuery(query: Query = {}): Record<string, string | string[]> {
  const plain: Record<string, string | string[]> = {};
  for (const [name, value] of Object.entries(query)) {
    if (value === undefined) continue;
    plain[name] = Array.isArray(value) ? [...value] : String(value);
  }
  return plain;
}
