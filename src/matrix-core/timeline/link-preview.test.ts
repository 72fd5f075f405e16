/*
 * Gives linkPreviewOf a link with what its page says of itself, and compares the preview. The rows
 * turn on which addresses lead to a player.
 */
import { expect, test } from "vitest";
import { linkPreviewOf } from "./link-preview.ts";

const PLAYER = { url: "https://www.youtube-nocookie.com/embed/dQw4w9WgXcQ" };

test.each([
  ["https://example.org/", {}, undefined],
  [
    "https://example.org/",
    { "og:title": " A page ", "og:description": "of words", "og:image": "mxc://x/y", "theme-color": "red;} body {" },
    { url: "https://example.org/", title: "A page", description: "of words", hasPicture: true, isVideo: false },
  ],
  ["https://www.youtube.com/watch?list=a&v=dQw4w9WgXcQ&t=1", { "og:title": "Song" }, { isVideo: true, player: PLAYER }],
  ["https://youtu.be/dQw4w9WgXcQ", { "og:title": "Song" }, { player: PLAYER }],
  [
    "https://evil.example/youtube.com/embed/dQw4w9WgXcQ",
    { "og:title": "x", "og:video": "https://evil.example/v" },
    { isVideo: true },
  ],
])("%s with %j", (link, page, preview) => {
  const found = linkPreviewOf(link, page);
  if (preview === undefined) expect(found).toBeUndefined();
  else expect(found).toMatchObject(preview);
  // The one theme-color given here is no # with hex digits, so it is dropped.
  expect(found?.themeColour).toBeUndefined();
  // The row with youtube.com/embed in the path of another host is a video by its og:video, yet
  // gets no player.
  if (!(preview && "player" in preview)) expect(found?.player).toBeUndefined();
});
