import { CoreError, type Rejection, reasonOf } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("composition/core-host/rejection");

/** The kind of a failure; none where nobody foresaw it. The Matrix core is built apart and has an error class of its own. */
export function kindOf(failure: unknown): string | undefined {
  const { kind } = Object(failure) as { readonly kind?: unknown };
  return typeof kind === "string" ? kind : undefined;
}

/** Any failure as it leaves this process. */
export function rejectionOf(failure: unknown): Rejection {
  const kind = kindOf(failure);
  if (kind === undefined) logger.warn("something failed unforeseen", { error: failure });
  return { kind: kind ?? "Failed", message: reasonOf(failure) };
}

/** A refusal of the core host's own. */
export function refusal(message: string, kind = "Failed"): CoreError {
  return new CoreError({ kind, message });
}
