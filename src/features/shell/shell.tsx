import type { Core } from "../../common/core/core.ts";
import type { PageStores } from "../../common/core/page-stores.ts";
import type { System } from "../../common/core/system.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";

declare const TALVERO_VERSION: string;

/** What the page's start hands the shell. */
export interface ShellProps extends Pick<PageStores, "avatars" | "chosenPlace" | "opener" | "threads" | "memberList"> {
  readonly core: Core;
  readonly bridge: PageBridge;
  /** The page's stores, by what their readers take of them. */
  readonly reading: PageStores;
  readonly composing: PageStores;
  readonly profiles: PageStores;
  readonly encryption: PageStores;
  readonly settings: PageStores;
  readonly system: System;
  readonly diagnostics: PageBridge;
  readonly updates: PageBridge;
  readonly startSettings: PageBridge;
  readonly changelog: string;
  /** The time now, in milliseconds since the epoch. */
  readonly clock: () => number;
}

/** Stands in for the window's views until they are there: it names the account's state. */
export function Shell({ core }: ShellProps) {
  const account = useStore(core.account);
  return (
    <main>
      <p>Talvero {TALVERO_VERSION}</p>
      <p>{account.kind}</p>
    </main>
  );
}
