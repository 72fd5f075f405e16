import type { Face } from "../../../shared/core-port/people.ts";
import { Avatar, type StatusDotRequest } from "./avatar.tsx";
import { useAvatarContent } from "./avatar-content.ts";
import type { AvatarShape } from "./avatar-face.tsx";

interface FacePictureProps {
  /** Of a person, a room or a space. */
  readonly face: Face;
  /** One of `AVATAR_SIZES`. */
  readonly size: number;
  readonly shape?: AvatarShape;
  readonly statusDot?: StatusDotRequest | undefined;
  readonly className?: string | undefined;
}

/** The picture of a person, room or space, or their initials. */
export function FacePicture({ face, size, shape = "Circle", statusDot, className }: FacePictureProps) {
  const content = useAvatarContent(face, size);
  return <Avatar content={content} size={size} shape={shape} statusDot={statusDot} className={className} />;
}
