import { Avatar } from "./avatar.tsx";
import { type AvatarPictures, type SenderFaceSource, useSenderFace } from "./avatar-content.ts";
import { AVATAR_SIZES, type AvatarSizeName } from "./face-geometry.ts";

interface SenderAvatarProps {
  readonly item: SenderFaceSource;
  readonly avatars: AvatarPictures;
  readonly size?: AvatarSizeName | undefined;
  readonly className?: string | undefined;
}

/** The face of whoever sent a message. */
export function SenderAvatar({ item, avatars, size = "Message", className }: SenderAvatarProps) {
  const pixels = AVATAR_SIZES[size];
  const content = useSenderFace(avatars, item, pixels);
  return <Avatar content={content} size={pixels} shape="Circle" className={className} />;
}
