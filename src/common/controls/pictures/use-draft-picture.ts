import type { Face } from "../../../shared/core-port/people.ts";
import { NO_FACE, useAvatarContent, useAvatars } from "../people/avatar-content.ts";
import type { AvatarContent } from "../people/avatar-face.tsx";
import { type PictureChoice, previewUrlOf } from "./picture-choice.ts";

/** How a profile looks as it is saved, and once its picture is removed. */
interface DraftFace {
  readonly picture: Face;
  readonly removedPicture: Face;
}

/** The face of a profile that is being edited; a chosen picture is drawn over it. */
export function draftSourceOf(face: DraftFace | undefined, choice: PictureChoice): Face {
  if (!face) return NO_FACE;
  return choice.kind === "Removed" ? face.removedPicture : face.picture;
}

/** What the avatar of a profile that is being edited draws, before it is saved as after. */
export function useDraftPicture(face: DraftFace | undefined, choice: PictureChoice, size: number): AvatarContent {
  const avatars = useAvatars();
  const source = draftSourceOf(face, choice);
  const content = useAvatarContent(source, size);
  const previewUrl = source.avatarUrl && avatars.atHand(source.avatarUrl);
  return { ...content, previewUrl, pictureUrl: previewUrlOf(choice) ?? content.pictureUrl };
}
