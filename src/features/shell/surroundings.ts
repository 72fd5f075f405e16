import type { Core } from "../../common/core/core.ts";
import type { PageStores } from "../../common/core/page-stores.ts";
import type { System } from "../../common/core/system.ts";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";

/** What the page's start hands the shell, and the shell the workspace. All of it stays the same for the page's life. */
export interface Surroundings extends Pick<PageStores, "chosenPlace" | "opener" | "threads" | "memberList"> {
  readonly core: Core;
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
  readonly notifications: PageBridge;
  readonly changelog: string;
  /** The time now, in milliseconds since the epoch. */
  readonly clock: () => number;
}
