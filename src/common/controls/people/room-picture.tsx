import type { Face } from "../../../shared/core-port/people.ts";
import { RoomAvatar, type StatusDotRequest } from "./avatar.tsx";
import { NO_FACE, useAvatarContent } from "./avatar-content.ts";
import { stackedFacesPlace } from "./face-geometry.ts";

interface RoomPictureProps {
  /** A room summary, or any face source with the members who stand for it. */
  readonly room: Face & { readonly faces: readonly Face[] };
  readonly size: number;
  readonly statusDot?: StatusDotRequest | undefined;
  readonly className?: string | undefined;
}

/** A room's picture: its own, or the faces of the first two members who stand for it. */
export function RoomPicture({ room, size, statusDot, className }: RoomPictureProps) {
  const [back, front] = room.faces;
  const { face } = stackedFacesPlace(size);
  const own = useAvatarContent(room, size);
  const backContent = useAvatarContent(back ?? NO_FACE, face);
  const frontContent = useAvatarContent(front ?? NO_FACE, face);
  return (
    <RoomAvatar
      room={own}
      faces={back && front ? [backContent, frontContent] : []}
      size={size}
      statusDot={statusDot}
      className={className}
    />
  );
}
