/** What the page's look goes by until the core has answered. */
export const FLAG_DEFAULTS = { SyncContrast: true, ReducedMotion: false, SyncMotion: false } as const;
