/** What each version brought, newest first, as the settings' Changelog page shows it. */
export const bundledChangelog = "";
