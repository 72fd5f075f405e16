import { PLAYER_EMBED_PATH, PLAYER_ORIGINS } from "../../shared/bridge/player-origins.ts";
import { present } from "../../shared/core-port/present.ts";
import type { LinkPreview } from "../../shared/core-port/reading.ts";
import { type Content, text } from "../matrix-event.ts";
import { givenName } from "../text/given-name.ts";

/** What a homeserver found out about a web page, by the page's own description. None when that says nothing. */
export function linkPreviewOf(link: string, page: Content): LinkPreview | undefined {
  const words = (name: string): string | undefined => givenName(page[name]);
  const video = words("og:video:secure_url") ?? words("og:video:url") ?? words("og:video");
  const player = playerOf(link) ?? playerOf(video ?? "");
  const preview = {
    siteName: words("og:site_name"),
    author: words("article:author") ?? words("author"),
    title: words("og:title"),
    description: words("og:description"),
  };
  const hasPicture = pictureOf(page) !== undefined;
  if (!hasPicture && preview.title === undefined && preview.description === undefined) return undefined;
  return present({
    url: link,
    ...preview,
    themeColour: /^#[0-9a-f]{3,8}$/i.test(words("theme-color") ?? "") ? words("theme-color") : undefined,
    hasPicture,
    isVideo: player !== undefined || video !== undefined || (words("og:type") ?? "").startsWith("video"),
    player: player === undefined ? undefined : { url: player },
  });
}

/** The page that plays a video by itself, for the one service whose players the window may frame. */
function playerOf(address: string): string | undefined {
  const [, id] =
    /^https?:\/\/(?:(?:www|m)\.)?youtube(?:-nocookie)?\.com\/(?:watch\?(?:.*&)?v=|embed\/|shorts\/|live\/)([\w-]{11})(?![\w-])/.exec(
      address,
    ) ??
    /^https?:\/\/youtu\.be\/([\w-]{11})(?![\w-])/.exec(address) ??
    [];
  return id === undefined ? undefined : `${PLAYER_ORIGINS[0]}${PLAYER_EMBED_PATH}${id}`;
}

/** Where the homeserver keeps the page's picture. */
export function pictureOf(page: Content): string | undefined {
  const address = text(page["og:image"]);
  return address?.startsWith("mxc://") ? address : undefined;
}
