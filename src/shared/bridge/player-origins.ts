/** The only pages that the window may frame: the video players of link cards. The page's content policy repeats them. */
export const PLAYER_ORIGINS = ["https://www.youtube-nocookie.com"] as const;
