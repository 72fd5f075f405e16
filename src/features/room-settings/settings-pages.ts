/** The pages of a room's settings, in the order of the navigation; each is titled by its name. */
export const SETTINGS_PAGES = ["Overview", "Permissions", "Invites", "Bans"] as const;
export type SettingsPage = (typeof SETTINGS_PAGES)[number];

const kindOf = (isSpace: boolean): string => (isSpace ? "Space" : "Channel");

export const pageTitleOf = (page: SettingsPage, isSpace: boolean): string =>
  page === "Permissions" ? `${kindOf(isSpace)} Permissions` : page;

export const pageLeadOf = (page: SettingsPage, isSpace: boolean): string | undefined =>
  page === "Permissions"
    ? `Use permissions to customise who can do what in this ${kindOf(isSpace).toLowerCase()}.`
    : undefined;
