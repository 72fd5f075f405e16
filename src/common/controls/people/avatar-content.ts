import { createContext, use } from "react";
import type { MessageLine } from "../../../shared/core-port/messages.ts";
import type { Face } from "../../../shared/core-port/people.ts";
import type { ReadableStore } from "../../core/readable-store.ts";
import { useStore } from "../../core/use-store.ts";
import type { AvatarContent } from "./avatar-face.tsx";

/** The face fields that rooms, people and spaces carry. */
export type FaceSource = Face;

/** The face of a member who is not there. */
export const NO_FACE: FaceSource = { avatarIndex: 0, initials: "" };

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
export function useAvatarContent(source: FaceSource, drawnSize: number): AvatarContent {
  const avatars = useAvatars();
  const { avatarIndex, initials, avatarUrl } = source;
  const pictureUrl = useStore(avatarUrl ? avatars.picture(avatarUrl, drawnSize) : NO_PICTURE);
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
export function useSenderFace(line: SenderFaceSource, size: number): AvatarContent {
  return useAvatarContent(senderFaceOf(line), size);
}
