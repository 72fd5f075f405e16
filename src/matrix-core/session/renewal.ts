import { Logger } from "../../shared/log.ts";
import { record, text } from "../matrix-event.ts";
import { HomeserverError } from "./homeserver-error.ts";
import { trustingFetch } from "./trusting-fetch.ts";
import { waitAfter } from "./wait-after.ts";

const log = new Logger("matrix-core/session/renewal");

/** What signs the session's requests. */
export interface Tokens {
  readonly accessToken: string;
  readonly refreshToken?: string | undefined;
  /** The refresh token was handed in and the new ones didn't come: it may be used up. */
  readonly isHandedIn?: boolean | undefined;
}

interface RenewalOptions {
  readonly tokens: Tokens;
  /** As whom this app is known where tokens are renewed. */
  readonly clientId: string | undefined;
  /** Where tokens are renewed, and where they are given back. Fails with a `HomeserverError`. */
  readonly place: (name: "token_endpoint" | "revocation_endpoint") => Promise<string>;
  /** Ends a request to these places early. */
  readonly cut: () => AbortSignal;
  /** Has them on the disk when it completes. */
  readonly keep: (tokens: Tokens) => Promise<void>;
}

/** What a homeserver does at its worst: it renews the session, and takes no request under the new tokens either. */
const REFUSED_ALL = new HomeserverError({ kind: "Server", message: "the homeserver refuses the tokens that it gave" });

/** How long the place may take: a request that is broken off may be answered all the same. */
const RENEWAL_MS = 30_000;

/** The session is over; `soft` when the reader may sign in to it again. */
interface Over {
  readonly kind: "Over";
  readonly soft: boolean;
}

/** How it stands with the session's tokens. */
type Standing =
  /** The homeserver takes them, as far as anybody knows. */
  | { readonly kind: "Valid" }
  /** It takes the access token no more. */
  | { readonly kind: "Refused" }
  /** New ones came in their place, but the disk didn't take them yet. */
  | { readonly kind: "Unkept"; readonly fresh: Tokens }
  | Over;

/**
 * Renews the tokens of a session that was signed in by the browser. Homeservers say of a token that has run out what they
 * say of a session that is over, so only the place that renews it is believed, and no clock. A refresh token is good for one
 * time, and for another one where the answer was lost, as long as nobody has used what that brought. Not every homeserver
 * is so kind: where it refuses one that was handed in before, the reader signs in again, and nothing is deleted.
 */
export function openRenewal({ tokens: stored, clientId, place, cut, keep }: RenewalOptions) {
  let tokens = stored;
  let standing: Standing = { kind: "Valid" };
  let renewing: Promise<void> | undefined;
  /** Renewals in a row that failed, or brought nothing that the homeserver took. */
  let failures = 0;
  /** Until when no other one is tried, and why. */
  let wait = { untilMs: 0, reason: REFUSED_ALL };

  const ask = async (): Promise<Tokens | Over> => {
    const { refreshToken, isHandedIn } = tokens;
    if (refreshToken === undefined || clientId === undefined) return { kind: "Over", soft: true };
    const url = await place("token_endpoint");
    if (!isHandedIn) await keep({ ...tokens, isHandedIn: true });
    tokens = { ...tokens, isHandedIn: true };
    const form = { grant_type: "refresh_token", client_id: clientId, refresh_token: refreshToken };
    const answer = await postForm(url, form, cut());
    const { access_token, refresh_token, error } = record(await answer.json().catch(() => undefined)) ?? {};
    const accessToken = text(access_token);
    if (answer.ok && accessToken) return { accessToken, refreshToken: text(refresh_token) ?? refreshToken };
    const isRefusal = answer.status >= 400 && answer.status < 500;
    if (isRefusal && !isHandedIn) {
      // It did nothing with the token.
      tokens = { ...tokens, isHandedIn: false };
      await keep(tokens);
    }
    if (isRefusal && error === "invalid_grant") return { kind: "Over", soft: isHandedIn === true };
    // It doesn't know this app any more, which says nothing of the reader.
    if (isRefusal && (error === "invalid_client" || error === "unauthorized_client"))
      return { kind: "Over", soft: true };
    const { status } = answer;
    const seconds = Number(answer.headers.get("retry-after") ?? Number.NaN);
    throw new HomeserverError({
      kind: status === 429 ? "RateLimited" : "Server",
      message: `the homeserver could not renew the session: ${status} ${text(error) ?? ""}`,
      ...(Number.isFinite(seconds) ? { retryAfterMs: seconds * 1000 } : {}),
    });
  };

  const renew = async (): Promise<void> => {
    failures += 1;
    try {
      const answer = standing.kind === "Unkept" ? standing.fresh : await ask();
      if ("soft" in answer) {
        log.warn("the session can't be renewed any more", { soft: answer.soft });
        standing = answer;
        return;
      }
      standing = { kind: "Unkept", fresh: answer };
      await keep(answer);
      tokens = answer;
      standing = { kind: "Valid" };
      wait = { untilMs: performance.now() + waitAfter(undefined, failures), reason: REFUSED_ALL };
    } catch (error) {
      if (failures === 1) log.warn("the session could not be renewed", { error });
      const reason =
        error instanceof HomeserverError
          ? error
          : new HomeserverError({ kind: "Server", message: "the new tokens could not be kept" });
      // Where there is no network the next request tells when it is back.
      wait = { untilMs: reason.kind === "Network" ? 0 : performance.now() + waitAfter(reason, failures), reason };
    }
  };

  /** Renews what the homeserver takes no more, if now is the time for that. */
  const renewed = async (signal: AbortSignal | null | undefined): Promise<void> => {
    if (!renewing && (performance.now() < wait.untilMs || standing.kind === "Over")) return;
    renewing ??= renew().finally(() => {
      renewing = undefined;
    });
    // Whoever made the request may stop waiting, but nothing breaks a renewal off.
    await Promise.race([renewing, aborted(signal)]);
  };

  const notNow = ({ untilMs, reason }: typeof wait): Response => {
    if (reason.kind === "Network") throw reason;
    const status = reason.kind === "RateLimited" ? 429 : 503;
    return Response.json(
      { error: reason.message, retry_after_ms: Math.max(0, untilMs - performance.now()) },
      { status },
    );
  };

  /** The newest tokens, once none are on their way any more. */
  const settled = async (): Promise<Tokens> => {
    await renewing;
    return standing.kind === "Unkept" ? standing.fresh : tokens;
  };

  return {
    settled,
    /** Requests by `send` under the session's newest token. What can't be signed now fails as one that may succeed later. */
    over:
      (send: typeof fetch): typeof fetch =>
      async (resource, init) => {
        const headers = new Headers(init?.headers);
        if (!headers.has("authorization")) return send(resource, init);
        for (;;) {
          if (standing.kind !== "Valid") await renewed(init?.signal);
          if (standing.kind === "Over")
            return Response.json(
              { errcode: "M_UNKNOWN_TOKEN", error: "the session is over", soft_logout: standing.soft },
              { status: 401 },
            );
          if (standing.kind !== "Valid") return notNow(wait);
          const { accessToken } = tokens;
          headers.set("authorization", `Bearer ${accessToken}`);
          const answer = await send(resource, { ...init, headers });
          const said = answer.status === 401 ? await answer.text() : undefined;
          // What was sent before a renewal says nothing of the tokens that it brought.
          const isOfNow = accessToken === tokens.accessToken;
          if (said === undefined || !isUnknownToken(said)) {
            if (isOfNow) [failures, wait] = [0, { ...wait, untilMs: 0 }];
            return said === undefined ? answer : new Response(said, answer);
          }
          if (isOfNow && standing.kind === "Valid") standing = { kind: "Refused" };
        }
      },
    /** Ends the session: gives the tokens back. */
    async revoke(): Promise<void> {
      if (clientId === undefined) return;
      const [url, { accessToken, refreshToken }] = await Promise.all([place("revocation_endpoint"), settled()]);
      const revoke = async (token: string | undefined, token_type_hint: string): Promise<void> => {
        if (token === undefined) return;
        const { ok, status } = await postForm(url, { token, token_type_hint, client_id: clientId }, cut());
        if (!ok) throw new Error(`the homeserver answered with ${status}`);
      };
      await Promise.all([revoke(accessToken, "access_token"), revoke(refreshToken, "refresh_token")]);
    },
  };
}

/** Sends a form to a place of the homeserver's sign-in. Fails with a `HomeserverError` when no answer comes. */
async function postForm(url: string, form: Readonly<Record<string, string>>, cut: AbortSignal): Promise<Response> {
  try {
    return await trustingFetch(url, {
      method: "POST",
      headers: { accept: "application/json" },
      body: new URLSearchParams(form),
      // It holds secrets that are for this place only.
      redirect: "manual",
      signal: AbortSignal.any([cut, AbortSignal.timeout(RENEWAL_MS)]),
    });
  } catch {
    throw new HomeserverError({ kind: "Network", message: "the homeserver's sign-in could not be reached" });
  }
}

function isUnknownToken(said: string): boolean {
  try {
    return record(JSON.parse(said))?.errcode === "M_UNKNOWN_TOKEN";
  } catch {
    return false;
  }
}

function aborted(signal: AbortSignal | null | undefined): Promise<never> {
  return new Promise((_, reject) => {
    if (signal?.aborted) reject(signal.reason);
    signal?.addEventListener("abort", () => reject(signal.reason), { once: true });
  });
}
