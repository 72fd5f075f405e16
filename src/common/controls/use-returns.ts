import { useEffect, useEffectEvent, useState } from "react";
import type { Core } from "../core/core.ts";
import { followReturns } from "../core/signed-in-user.ts";

/** Runs whenever the homeserver answers again after it did not: what failed meanwhile can be asked for anew then. */
export function useReturned(account: Core["account"], returned: () => void): void {
  const run = useEffectEvent(returned);
  useEffect(() => followReturns(account, () => run()), [account]);
}

/**
 * Counts how often the homeserver answers again after it did not, or only those times at which something `hasFailed`: it is
 * read anew then.
 */
export function useReturns(account: Core["account"], hasFailed = true): number {
  const [count, setCount] = useState(0);
  useReturned(account, () => {
    if (hasFailed) setCount((before) => before + 1);
  });
  return count;
}
