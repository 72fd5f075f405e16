import { useEffect, useState } from "react";
import type { Core } from "../core/core.ts";
import { followReturns } from "../core/signed-in-user.ts";

/** Counts how often the homeserver answers again after it did not: what failed meanwhile is read anew then. */
export function useReturns(account: Core["account"]): number {
  const [count, setCount] = useState(0);
  useEffect(() => followReturns(account, () => setCount((before) => before + 1)), [account]);
  return count;
}
