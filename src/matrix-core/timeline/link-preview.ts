import { present } from "../../shared/core-port/present.ts";
import type { LinkPreview } from "../../shared/core-port/reading.ts";
import { type Content, text } from "../matrix-event.ts";

/** What a homeserver found out about a web page, by the page's own description. None when that says nothing. */
export function linkPreviewOf(link: string, page: Content): LinkPreview | undefined {
  const words = (name: string): string | undefined => text(page[name])?.trim() || undefined;
  const player = words("og:video:secure_url") ?? words("og:video:url") ?? words("og:video");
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
    isVideo: player !== undefined || (words("og:type") ?? "").startsWith("video"),
    player: player?.startsWith("https://") ? { url: player } : undefined,
  });
}

/** Where the homeserver keeps the page's picture. */
export function pictureOf(page: Content): string | undefined {
  const address = text(page["og:image"]);
  return address?.startsWith("mxc://") ? address : undefined;
}
