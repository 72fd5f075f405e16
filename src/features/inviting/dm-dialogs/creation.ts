import type { PictureChoice } from "../../../common/controls/pictures/picture-choice.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { NewPicture, PersonFace } from "../../../shared/core-port/people.ts";

/** The dialogue that starts a conversation, and the one that makes a group of a conversation of two. */
export type MessageDialogKind = "NewMessage" | "AddToDm";

/** What the dialogue's button does: open one person's conversation, or create a group. */
export type Creation =
  | { readonly kind: "Open"; readonly person: PersonFace }
  | {
      readonly kind: "Group";
      readonly userIds: readonly UserId[];
      readonly name: string;
      readonly picture?: NewPicture;
    };

type Picked = readonly PersonFace[];

/** Adding to a conversation of two begins with its partner picked, and takes one more. */
const LEAST_PICKED: Readonly<Record<MessageDialogKind, number>> = {
  NewMessage: 1,
  AddToDm: 2,
};

export const canCreate = (kind: MessageDialogKind, picked: Picked): boolean => picked.length >= LEAST_PICKED[kind];

export const createLabelOf = (kind: MessageDialogKind, picked: Picked): string =>
  kind === "AddToDm" || picked.length > 1 ? "Create Group Message" : "Create Message";

export const showsGroupRow = (kind: MessageDialogKind, picked: Picked): boolean =>
  kind === "NewMessage" && picked.length > 1;

export const groupPlaceholderOf = (picked: Picked): string => picked.map(({ displayName }) => displayName).join(", ");

function groupPictureOf(choice: PictureChoice): NewPicture | undefined {
  if (choice.kind !== "Chosen") return undefined;
  const { bytes, mimeType } = choice.picture;
  return { bytes, mimeType };
}

/** Nothing while too few people are picked. */
export function creationOf(
  kind: MessageDialogKind,
  picked: Picked,
  name: string,
  choice: PictureChoice,
): Creation | undefined {
  if (!canCreate(kind, picked)) return undefined;
  const [first, ...others] = picked;
  if (kind === "NewMessage" && first && others.length === 0) return { kind: "Open", person: first };
  const picture = groupPictureOf(choice);
  return {
    kind: "Group",
    userIds: picked.map(({ userId }) => userId),
    name,
    ...(picture && { picture }),
  };
}
