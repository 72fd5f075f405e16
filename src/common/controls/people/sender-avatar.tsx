import { Avatar } from "./avatar.tsx";
import { type SenderFaceSource, useSenderFace } from "./avatar-content.ts";
import { AVATAR_SIZES, type AvatarSizeName } from "./face-geometry.ts";

interface SenderAvatarProps {
  readonly item: SenderFaceSource;
  readonly size?: AvatarSizeName | undefined;
  readonly className?: string | undefined;
}

/** The face of whoever sent a message. */
export function SenderAvatar({ item, size = "Message", className }: SenderAvatarProps) {
  const pixels = AVATAR_SIZES[size];
  const content = useSenderFace(item, pixels);
  return <Avatar content={content} size={pixels} shape="Circle" className={className} />;
}
