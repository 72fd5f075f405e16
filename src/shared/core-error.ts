/** A failure as it crosses a process boundary. */
export interface Rejection {
  /** What failed; the only part that code branches on. */
  readonly kind: string;
  /** The failing side's own words, for the log and, where a view says so, for the reader. */
  readonly message: string;
}

/** A failure that another process reported. */
export class CoreError extends Error {
  override readonly name: string = "CoreError";
  readonly kind: string;

  constructor({ kind, message }: Rejection) {
    super(message);
    this.kind = kind;
  }
}

/** Whether the core has taken a choice but can't keep it for the next start. */
export const holdsForThisRun = (failure: unknown): boolean => failure instanceof CoreError && failure.kind === "Store";

/** The words of any failure. A core error gives its message without its kind. */
export function reasonOf(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure);
}
