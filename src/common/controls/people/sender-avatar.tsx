import type { MessageLine } from "../../../shared/core-port/messages.ts";
import { present } from "../../../shared/core-port/present.ts";
import { AVATAR_SIZES, type AvatarSizeName } from "./face-geometry.ts";
import { FacePicture } from "./face-picture.tsx";

/** The sender's fields of a message line or a timeline item. */
export type SenderFaceSource = Partial<Pick<MessageLine, "senderAvatarIndex" | "senderInitials" | "senderAvatarUrl">>;

interface SenderAvatarProps {
  readonly item: SenderFaceSource;
  readonly size?: AvatarSizeName | undefined;
  readonly className?: string | undefined;
}

/** The face of whoever sent a message. */
export function SenderAvatar({ item, size = "Message", className }: SenderAvatarProps) {
  const { senderAvatarIndex: avatarIndex = 0, senderInitials: initials = "", senderAvatarUrl: avatarUrl } = item;
  const face = present({ avatarIndex, initials, avatarUrl });
  return <FacePicture face={face} size={AVATAR_SIZES[size]} className={className} />;
}
