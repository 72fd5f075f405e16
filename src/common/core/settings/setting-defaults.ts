import type { RoomsPlacement, SearchScope } from "../../../shared/core-port/settings.ts";

/** What the page goes by until the core has answered. */
export const DEFAULT_ROOMS_PLACEMENT: RoomsPlacement = "Server";
export const DEFAULT_SEARCH_SCOPE: SearchScope = "Room";
export const FLAG_DEFAULTS = { SyncContrast: true, ReducedMotion: false, SyncMotion: false } as const;
