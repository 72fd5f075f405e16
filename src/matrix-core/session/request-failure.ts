import { present } from "../../shared/core-port/present.ts";
import { number, record, text } from "../matrix-event.ts";
import { drawableText } from "../text/drawable.ts";
import { HomeserverError, type Refusal, waitLine } from "./homeserver-error.ts";

/** So much of a homeserver's own words is told. */
const LONGEST_REASON = 300;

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
  return code === "M_UNRECOGNIZED" || (code === undefined && [404, 405, 501].includes(status));
}

/** The header says it in seconds, or names the time. */
function retryAfter(error: unknown): number | undefined {
  const said = (error as { httpHeaders?: Headers }).httpHeaders?.get("Retry-After") ?? "";
  const ms = /^\d+$/.test(said) ? Number(said) * 1000 : Date.parse(said) - Date.now();
  return Number.isFinite(ms) ? ms : undefined;
}
