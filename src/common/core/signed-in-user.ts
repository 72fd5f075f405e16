import type { Account } from "../../shared/core-port/account.ts";
import type { UserId } from "../../shared/core-port/identifiers.ts";
import type { ReadableStore } from "./readable-store.ts";

/** Who is signed in; nobody in every other state of the account. */
export function signedInUser(account: Account): UserId | undefined {
  return account.kind === "SignedIn" ? account.userId : undefined;
}

/** Tells when somebody else is signed in than before, or nobody, so that a store forgets what was the other's. */
export function followUser(account: ReadableStore<Account>, changed: (user: UserId | undefined) => void): () => void {
  let user = signedInUser(account.snapshot());
  return account.subscribe(() => {
    const next = signedInUser(account.snapshot());
    if (next === user) return;
    user = next;
    changed(next);
  });
}

/** Tells when the homeserver answers again after it did not, so that a store asks anew for what failed meanwhile. */
export function followReturns(account: ReadableStore<Account>, returned: () => void): () => void {
  const isReached = (): boolean => {
    const now = account.snapshot();
    return now.kind === "SignedIn" && now.sync === "Running";
  };
  let was = isReached();
  return account.subscribe(() => {
    const before = was;
    was = isReached();
    if (was && !before) returned();
  });
}
