/** The only pages that the window may frame: the video players of link cards. */
export const PLAYER_ORIGINS = ["https://www.youtube-nocookie.com"] as const;

/** Every address of a player's page begins with its origin and this. */
export const PLAYER_EMBED_PATH = "/embed/";

/** Where a player's page is told that it was framed: players refuse to play for nobody. */
export const PLAYER_REFERER = "https://talvero.invalid/";

/** The hosts that the players load their scripts, pictures and videos from. */
export const PLAYER_HOSTS = [
  "www.youtube-nocookie.com",
  "www.youtube.com",
  "*.googlevideo.com",
  "*.ytimg.com",
  "*.ggpht.com",
  "fonts.gstatic.com",
  "www.gstatic.com",
] as const;
