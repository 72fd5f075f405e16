import type { Core } from "../../common/core/core.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { SyncState } from "../../shared/core-port/account.ts";

/** What the reader is told of the connection to their homeserver. */
export const SYNC_LINES: Readonly<Record<SyncState, string | undefined>> = {
  Running: undefined,
  Idle: "Connecting to the homeserver.",
  Offline: "Offline. Talvero reconnects when the network is back.",
  Untrusted: "Your homeserver's certificate can't be trusted. Nothing is sent or read until that is mended.",
  DiskFull: "Your disk is full. Talvero can keep nothing new until there is room again.",
  Error: "The sync met an error. Talvero tries again by itself.",
  Terminated: "The sync has stopped.",
};

/** Why a page that waits for the homeserver may wait in vain. */
export function useSyncTrouble(core: Core): string | undefined {
  const account = useStore(core.account);
  return account.kind === "SignedIn" && account.sync !== "Idle" ? SYNC_LINES[account.sync] : undefined;
}
