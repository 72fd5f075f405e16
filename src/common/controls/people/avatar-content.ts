import { createContext, use } from "react";
import type { Face } from "../../../shared/core-port/people.ts";
import type { ReadableStore } from "../../core/readable-store.ts";
import { useStore } from "../../core/use-store.ts";
import type { AvatarContent } from "./avatar-face.tsx";

/** The face of a member who is not there. */
export const NO_FACE: Face = { avatarIndex: 0, initials: "" };

/** The page's avatar pictures: a picture's object URL, or nothing while there is none to draw. */
export interface AvatarPictures {
  readonly picture: (url: string, drawnSize: number) => ReadableStore<string | undefined>;
  /** The picture in whichever size is there already. */
  readonly atHand: (url: string) => string | undefined;
}

export const AvatarsContext = createContext<AvatarPictures | undefined>(undefined);

export function useAvatars(): AvatarPictures {
  const avatars = use(AvatarsContext);
  if (!avatars) throw new Error("a view asked for an avatar outside the page's pictures");
  return avatars;
}

const NO_PICTURE: ReadableStore<string | undefined> = { subscribe: () => () => {}, snapshot: () => undefined };

/** What a face draws for its owner, following the owner's picture at the size at which it is drawn. */
export function useAvatarContent(source: Face, drawnSize: number): AvatarContent {
  const avatars = useAvatars();
  const { avatarIndex, initials, avatarUrl } = source;
  const pictureUrl = useStore(avatarUrl ? avatars.picture(avatarUrl, drawnSize) : NO_PICTURE);
  return { paletteIndex: avatarIndex, initials, pictureUrl, hasPicture: avatarUrl !== undefined };
}
