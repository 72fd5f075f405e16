import type { SyncState } from "../../shared/core-port/account.ts";

/** What the reader is told of the connection to their homeserver. */
export const SYNC_LINES: Readonly<Record<SyncState, string | undefined>> = {
  Running: undefined,
  Idle: "Connecting to the homeserver.",
  Offline: "Offline. Talvero reconnects when the network is back.",
  DiskFull: "Your disk is full. Talvero can keep nothing new until there is room again.",
  Error: "The sync stopped with an error. See the log for details.",
  Terminated: "The sync has stopped.",
};
