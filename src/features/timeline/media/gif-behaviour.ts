import type { GifPlay } from "../../../common/controls/messages/message-parts.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";

/** "First" and "Current" rest: on the first picture, and on the one that was there when the GIF stopped. */
export type GifFrame = "Playing" | "First" | "Current";

interface GifBehaviour {
  readonly frame: GifFrame;
  /** A GIF that rests because the reader is elsewhere says that it is one. */
  readonly isLabelled: boolean;
}

export const isGif = ({ mimetype }: Pick<MediaInfo, "mimetype">): boolean => mimetype === "image/gif";

export function gifBehaviour(play: GifPlay, isWindowActive: boolean, isPointed: boolean): GifBehaviour {
  const moves = play === "WhenFocused" || isPointed;
  if (isWindowActive) return { frame: moves ? "Playing" : "First", isLabelled: false };
  return { frame: moves ? "Current" : "First", isLabelled: true };
}
