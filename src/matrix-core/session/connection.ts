import { AsyncLocalStorage } from "node:async_hooks";
import type { CryptoCallbacks } from "matrix-js-sdk/lib/crypto-api/index.js";
import type { ResumeWay } from "../../shared/core-port/account.ts";
import { present } from "../../shared/core-port/present.ts";
import type { Fields } from "../../shared/is-record.ts";
import { Logger } from "../../shared/log.ts";
import { number, record, text } from "../matrix-event.ts";
import { drawableText } from "../text/drawable.ts";
import { readUploaded } from "./answers.ts";
import type { Query, Transport } from "./homeserver.ts";
import { HomeserverError, type Refusal, waitLine } from "./homeserver-error.ts";
import { firstKeys, KEY_LISTS, OneTimeKeys, readableKeys } from "./key-lists.ts";
import { Network } from "./network.ts";
import { openRenewal, postForm, type Tokens } from "./renewal.ts";
import { type SdkClient, sdkClient } from "./sdk-client.ts";
import { isBadCertificate, trustingFetch } from "./trusting-fetch.ts";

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
  readonly cryptoCallbacks?: CryptoCallbacks;
  readonly network?: Network;
  /** The first call waits until this completes. */
  readonly begin?: Promise<void>;
}

/**
 * The line to one homeserver. The SDK stands behind it and loads at the first request; requests of the encryption layer go
 * the same way.
 */
export interface Connection extends Transport {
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

const log = new Logger("matrix-core/session/connection");

const CALL_TIMEOUT_MS = 60_000;
/** The same for a question to a homeserver that is out of reach: it may be back, but the reader hardly waits for that. */
const OUT_TIMEOUT_MS = 5000;
/** After this most calls have been answered. */
const LATE_MS = 3000;
/** Calls that may take any time; whoever makes them sets a limit. */
const SLOW = /\/(sync|upload|media\/(v3\/)?(download|thumbnail)\/.*)$/;
/**
 * Calls of the encryption layer, which tries again by itself: after up to 16 seconds, wherever the network is by then, and
 * one after the other. So they wait here for the network.
 */
const PATIENT = /\/v3\/(keys\/(?!device_signing)|sendToDevice\/|rooms\/[^/]+\/send\/m\.key\.verification\.)/;
const PATIENT_TRY_MS = 2000;
const CLIENT_V3 = "/_matrix/client/v3";
/** So much of a homeserver's own words is told. */
const LONGEST_REASON = 300;

interface Download {
  /** The most bytes that it may bring. */
  readonly most: number | undefined;
  /** Hears of each piece that comes. */
  readonly heard: () => void;
  /** Breaks it off at any time. The SDK hands a signal on only until an answer begins. */
  readonly end: AbortSignal;
}

/** The download under way. The SDK has no place to hand it through. */
const downloading = new AsyncLocalStorage<Download>();

export function connect(options: ConnectionOptions): Connection {
  const { network = new Network() } = options;
  const calls = new AbortController();
  const all = new AbortController();
  const oneTimeKeys = new OneTimeKeys();
  let made: Promise<SdkClient> | undefined;

  /** Who wants to hear how an upload goes, by its bytes. */
  const uploads = new WeakMap<Uint8Array, (bytes: number) => void>();

  const client = (): Promise<SdkClient> => {
    made ??= make();
    return made;
  };

  const fetchOn: typeof fetch = async (resource, init) => {
    const { pathname } = new URL(String(resource));
    const isKeyUpload = pathname.endsWith("/keys/upload");
    const first = isKeyUpload ? firstKeys(init?.body) : undefined;
    if (first) {
      const [keys, device] = first;
      const answer = await fetchOn(resource, { ...init, body: keys });
      await answer.body?.cancel();
      if (answer.ok) return fetchOn(resource, { ...init, body: device });
    }
    const ends = [all.signal];
    if (!pathname.includes("/room_keys/")) ends.push(calls.signal);
    const isSlow = SLOW.test(pathname);
    // What was only asked for can be asked for again. A change may be made although its answer is late.
    const isQuestion = !isSlow && init?.method === "GET";
    if (!isSlow) ends.push(AbortSignal.timeout(isQuestion && network.isOut ? OUT_TIMEOUT_MS : CALL_TIMEOUT_MS));
    if (init?.signal) ends.push(init.signal);
    // The SDK may renew the session's token on the way, which nothing may break off.
    const download = isSlow ? downloading.getStore() : undefined;
    if (download) ends.push(download.end);
    const end = AbortSignal.any(ends);
    const onProgress = init?.body instanceof Uint8Array ? uploads.get(init.body) : undefined;
    const told = (bytes: number): void => {
      network.heard();
      onProgress?.(bytes);
    };
    const request = onProgress ? watchedUpload(init, told) : init;
    const began = performance.now();
    const note = (outcome: Fields): void =>
      log.debug("a request", {
        method: init?.method,
        path: pathname,
        ms: Math.round(performance.now() - began),
        ...outcome,
      });
    for (;;) {
      const late = isSlow ? undefined : setTimeout(() => network.late(), LATE_MS);
      const unanswered = new AbortController();
      const giveUp = (): void => unanswered.abort();
      const { silence } = network;
      if (isQuestion) silence.addEventListener("abort", giveUp);
      try {
        const signal = AbortSignal.any([end, network.cut, unanswered.signal]);
        const keys = isKeyUpload ? oneTimeKeys.take(String(init?.body)) : undefined;
        const answer = await trustingFetch(resource, { ...request, ...present({ body: keys }), signal });
        network.answered();
        note({ status: answer.status });
        if (keys !== undefined && answer.status >= 400 && answer.status < 500) oneTimeKeys.refused(keys);
        if (answer.ok && KEY_LISTS.test(pathname)) return new Response(readableKeys(await answer.text()), answer);
        return isSlow ? watchedAnswer(answer, download, network) : answer;
      } catch (error) {
        note({ error });
        if (isBadCertificate(error)) network.distrusted();
        if (!PATIENT.test(pathname)) throw error;
        await network.wait(PATIENT_TRY_MS, end);
        // The one failure after which the layer does not wait on.
        if (end.aborted) throw new DOMException("the network did not come back in time", "AbortError");
      } finally {
        clearTimeout(late);
        silence.removeEventListener("abort", giveUp);
      }
    }
  };

  const signInPlace = async (name: "token_endpoint" | "revocation_endpoint"): Promise<string> => {
    try {
      return (await (await client()).getAuthMetadata())[name];
    } catch (error) {
      if (isRequestFailure(error)) throw homeserverError(error);
      throw new HomeserverError({ kind: "Server", message: "the homeserver doesn't tell how it signs people in" });
    }
  };
  const { tokens, oauthClientId: clientId, onTokens } = options;
  const renewal =
    tokens &&
    options.way === "Browser" &&
    openRenewal({
      tokens,
      clientId,
      place: () => signInPlace("token_endpoint"),
      cut: () => AbortSignal.any([all.signal, network.cut]),
      keep: async (tokens) => onTokens?.(tokens),
    });

  const make = async (): Promise<SdkClient> => {
    const { baseUrl, userId, deviceId, cryptoCallbacks, onLoggedOut, begin } = options;
    await begin;
    return sdkClient(
      present({
        baseUrl,
        userId,
        deviceId,
        accessToken: tokens?.accessToken,
        cryptoCallbacks,
        onLoggedOut: (soft: boolean) => onLoggedOut?.(soft),
        fetchFn: renewal ? renewal.over(fetchOn) : fetchOn,
      }),
    );
  };

  const send: Transport["request"] = async (method, path, { query, body, prefix, timeoutMs, signal } = {}) => {
    const { http } = await client();
    try {
      return await http.authedRequest(method as never, path, plainQuery(query), body, {
        prefix: prefix ?? CLIENT_V3,
        ...endOf(timeoutMs, signal),
      });
    } catch (error) {
      throw homeserverError(error);
    }
  };

  return {
    client,
    async settled() {
      if (renewal) await renewal.settled();
    },
    async revoke() {
      if (!renewal || !clientId) return;
      const [place, { accessToken, refreshToken }] = await Promise.all([
        signInPlace("revocation_endpoint"),
        renewal.settled(),
      ]);
      const revoke = async (token: string | undefined, token_type_hint: string): Promise<void> => {
        if (token === undefined) return;
        const { ok, status } = await postForm(place, { token, token_type_hint, client_id: clientId }, all.signal);
        if (!ok) throw new Error(`the homeserver answered with ${status}`);
      };
      await Promise.all([revoke(accessToken, "access_token"), revoke(refreshToken, "refresh_token")]);
    },
    oneTimeKeys,
    request: send,
    async download(path, { query, prefix, timeoutMs, signal, most } = {}) {
      const { http } = await client();
      const silence = new AbortController();
      const timer = timeoutMs === undefined ? undefined : setTimeout(() => silence.abort(), timeoutMs);
      const end = signal ? AbortSignal.any([signal, silence.signal]) : silence.signal;
      try {
        const blob = await downloading.run({ most, heard: () => timer?.refresh(), end }, () =>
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
      if (onProgress) uploads.set(bytes, onProgress);
      try {
        const answer = await http.authedRequest(
          "POST" as never,
          "/upload",
          name === undefined ? {} : { filename: name },
          bytes,
          {
            prefix: "/_matrix/media/v3",
            headers: { "Content-Type": mimeType },
            ...endOf(undefined, signal),
          },
        );
        return readUploaded(answer);
      } catch (error) {
        throw homeserverError(error);
      }
    },
    endCalls: () => calls.abort(),
    close: () => all.abort(),
  };
}

/** What ends a call early. The SDK's own time limit would leave its timer running after the answer. */
function endOf(timeoutMs: number | undefined, signal: AbortSignal | undefined): { abortSignal?: AbortSignal } {
  const ends = signal ? [signal] : [];
  if (timeoutMs !== undefined) ends.push(AbortSignal.timeout(timeoutMs));
  return ends.length === 0 ? {} : { abortSignal: AbortSignal.any(ends) };
}

/**
 * The same answer, which breaks off once it has brought more bytes than `most`. A long one can fill the line so that
 * nothing else comes through: the homeserver is heard of with each of its pieces.
 */
function watchedAnswer(answer: Response, download: Download | undefined, network: Network): Response {
  if (!answer.ok || !answer.body) return answer;
  const most = download?.most;
  let left = most ?? Number.POSITIVE_INFINITY;
  if (Number(answer.headers.get("content-length")) > left) left = -1;
  const count = new TransformStream<Uint8Array, Uint8Array>({
    transform(part, controller) {
      network.heard();
      download?.heard();
      left -= part.length;
      if (left >= 0) controller.enqueue(part);
      else controller.error(new HomeserverError({ kind: "Failed", message: `the file has more than ${most} bytes` }));
    },
  });
  return new Response(answer.body.pipeThrough(count), answer);
}

const CHUNK_BYTES = 64 * 1024;

/** The same request with its body in pieces, each told of when it is taken. Homeservers want to know the length before. */
function watchedUpload(init: RequestInit | undefined, onProgress: (bytes: number) => void): RequestInit {
  const bytes = init?.body as Uint8Array;
  let sent = 0;
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      onProgress(Math.min(sent, bytes.length));
      if (sent >= bytes.length) return controller.close();
      controller.enqueue(bytes.subarray(sent, sent + CHUNK_BYTES));
      sent += CHUNK_BYTES;
    },
  });
  const headers = new Headers(init?.headers);
  headers.set("content-length", `${bytes.length}`);
  return { ...init, body, headers, duplex: "half" } as RequestInit;
}

/** Whether the SDK failed at a request, and not at something of its own. */
export function isRequestFailure(error: unknown): boolean {
  const { name, httpStatus } = record(error) ?? {};
  return httpStatus !== undefined || name === "ConnectionError" || name === "AbortError";
}

/** Any failure of the SDK's requests as ours. */
export function homeserverError(error: unknown): HomeserverError {
  if (error instanceof HomeserverError) return error;
  const { errcode, httpStatus, data } = record(error) ?? {};
  const code = text(errcode);
  const status = number(httpStatus);
  if (status === undefined && code === undefined) {
    return new HomeserverError({ kind: "Network", message: "the homeserver could not be reached" });
  }
  const body = record(data) ?? {};
  const retryAfterMs = number(body.retry_after_ms) ?? retryAfter(error);
  // Whoever tells the reader ends the sentence.
  const reason = drawableText(text(body.error) ?? "", LONGEST_REASON).replace(/[.\s]+$/, "");
  const kind = kindOf(code, status ?? 0, reason !== "");
  const message =
    kind === "RateLimited" ? waitLine(retryAfterMs) : reason || `the homeserver answered with ${status ?? code}`;
  return new HomeserverError(present({ kind, message, body, code, status, retryAfterMs }));
}

function kindOf(code: string | undefined, status: number, hasReason: boolean): Refusal["kind"] {
  if (code === "M_LIMIT_EXCEEDED" || status === 429) return "RateLimited";
  if (isUnknownEndpoint(code, status)) return "NotOffered";
  // What stands before a homeserver answers so for it, and without a code.
  if ((status === 502 || status === 504) && code !== undefined) return "OtherServer";
  if (status >= 500) return "Server";
  const isForbidden = status === 403 && (code === undefined || code === "M_UNKNOWN");
  if (code === "M_FORBIDDEN" || isForbidden) return "Forbidden";
  if (code === "M_NOT_FOUND" || status === 404) return "NotFound";
  return hasReason ? "Refused" : "Failed";
}

/** Older homeservers, and what stands before them, say in several ways that nobody answers at an address. */
function isUnknownEndpoint(code: string | undefined, status: number): boolean {
  return code === "M_UNRECOGNIZED" || (code === undefined && (status === 404 || status === 405));
}

/** The header says it in seconds, or names the time. */
function retryAfter(error: unknown): number | undefined {
  const said = (error as { httpHeaders?: Headers }).httpHeaders?.get("Retry-After") ?? "";
  const ms = /^\d+$/.test(said) ? Number(said) * 1000 : Date.parse(said) - Date.now();
  return Number.isFinite(ms) ? ms : undefined;
}

function plainQuery(query: Query = {}): Record<string, string | string[]> {
  const plain: Record<string, string | string[]> = {};
  for (const [name, value] of Object.entries(query)) {
    if (value === undefined) continue;
    plain[name] = Array.isArray(value) ? [...value] : String(value);
  }
  return plain;
}
