import type { MessageLine } from "../../../shared/core-port/messages.ts";
import type { Face } from "../../../shared/core-port/people.ts";
import type { ReadableStore } from "../../core/readable-store.ts";
import { useStore } from "../../core/use-store.ts";
import type { AvatarContent } from "./avatar-face.tsx";

/** The face fields that rooms, people and spaces carry. */
export type FaceSource = Face;

/** The face of a member who is not there. */
export const NO_FACE: FaceSource = { avatarIndex: 0, initials: "" };

/** The page's store of avatar pictures: a picture's object URL, or nothing while there is none to draw. */
export interface AvatarPictures {
  readonly picture: (url: string, drawnSize: number) => ReadableStore<string | undefined>;
}

const NO_PICTURE: ReadableStore<string | undefined> = { subscribe: () => () => {}, snapshot: () => undefined };

/** What a face draws for its owner, following the owner's picture at the size at which it is drawn. */
export function useAvatarContent(pictures: AvatarPictures, source: FaceSource, drawnSize: number): AvatarContent {
  const { avatarIndex, initials, avatarUrl } = source;
  const pictureUrl = useStore(avatarUrl ? pictures.picture(avatarUrl, drawnSize) : NO_PICTURE);
  return { paletteIndex: avatarIndex, initials, pictureUrl };
}

/** The sender's fields of a message line or a timeline item. */
export type SenderFaceSource = Partial<Pick<MessageLine, "senderAvatarIndex" | "senderInitials" | "senderAvatarUrl">>;

/** The face source of whoever sent a message. */
function senderFaceOf({ senderAvatarIndex, senderInitials, senderAvatarUrl }: SenderFaceSource): FaceSource {
  return {
    avatarIndex: senderAvatarIndex ?? 0,
    initials: senderInitials ?? "",
    ...(senderAvatarUrl !== undefined && { avatarUrl: senderAvatarUrl }),
  };
}

/** What the face of a message's sender draws. */
export function useSenderFace(avatars: AvatarPictures, line: SenderFaceSource, size: number): AvatarContent {
  return useAvatarContent(avatars, senderFaceOf(line), size);
}
