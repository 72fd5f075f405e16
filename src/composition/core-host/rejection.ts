import { CoreError, type Rejection, reasonOf } from "../../shared/core-error.ts";

/** Any failure as it leaves this process. The Matrix core fails with a rejection's JSON text as the message. */
export function decodeRejection(failure: unknown): Rejection {
  if (failure instanceof CoreError) return { kind: failure.kind, message: failure.message };
  const text = reasonOf(failure);
  return rejectionIn(text) ?? { kind: "Failed", message: text };
}

/** A refusal of the core host's own. */
export function refusal(message: string, kind = "Failed"): CoreError {
  return new CoreError({ kind, message });
}

function rejectionIn(text: string): Rejection | undefined {
  try {
    const { kind, message } = JSON.parse(text);
    return typeof kind === "string" && typeof message === "string" ? { kind, message } : undefined;
  } catch {
    return undefined;
  }
}
