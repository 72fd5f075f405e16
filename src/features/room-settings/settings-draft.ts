import type { PictureChoice } from "../../common/controls/pictures/picture-choice.ts";
import type { SpaceId } from "../../shared/core-port/identifiers.ts";
import type { RoomPicture, RoomRights, RoomSettings, RoomSettingsChange } from "../../shared/core-port/rooms.ts";

/** What the settings use of the reader's rights in their room. */
export type SettingsRights = Pick<
  RoomRights,
  "canRename" | "canChangeTopic" | "canChangePicture" | "canInvite" | "canKick" | "canUnban"
>;

/** Stands in where the rights can't be read. */
export const NO_RIGHTS: SettingsRights = {
  canRename: false,
  canChangeTopic: false,
  canChangePicture: false,
  canInvite: false,
  canKick: false,
  canUnban: false,
};

/** A room's settings as they were read, or saved since. */
export interface SavedSettings extends RoomSettings {
  /** Shows the picture that was saved here, until its copy has come from the homeserver. */
  readonly previewUrl?: string;
}

/** What the reader has changed and not saved. */
export interface SettingsDraft {
  /** As typed. */
  readonly name?: string;
  readonly topic?: string;
  readonly picture: PictureChoice;
  /** The category to which the channel is to go, or the space itself. */
  readonly parentId?: SpaceId;
}

export const UNTOUCHED: SettingsDraft = { picture: { kind: "Kept" } };

/** A channel's way from one place in its space to another. */
export interface PendingMove {
  readonly fromId: SpaceId;
  readonly toId: SpaceId;
}

/** The longest topic that can be saved. */
export const TOPIC_LIMIT = 1024;

export const topicLeft = (topic: string): number => TOPIC_LIMIT - topic.length;

export function shownFieldsOf(saved: SavedSettings, { name, topic }: SettingsDraft) {
  return { name: name ?? saved.name, topic: topic ?? saved.topic };
}

const hasPicture = ({ avatarUrl, previewUrl }: SavedSettings): boolean =>
  avatarUrl !== undefined || previewUrl !== undefined;

/** Whether a picture shows that could be taken away. */
export const pictureShows = (saved: SavedSettings, picture: PictureChoice): boolean =>
  picture.kind === "Chosen" || (picture.kind === "Kept" && hasPicture(saved));

/** The picture part of a change; nothing where the picture stays. */
function pictureOf(saved: SavedSettings, { picture }: SettingsDraft): RoomPicture | undefined {
  switch (picture.kind) {
    case "Kept":
      return undefined;
    case "Chosen":
      return { kind: "Set", bytes: picture.picture.bytes, mimeType: picture.picture.mimeType };
    case "Removed":
      return hasPicture(saved) ? { kind: "Remove" } : undefined;
  }
}

/** What a save is to send; nothing where all is as it was. */
export function settingsChangeOf(
  saved: SavedSettings,
  draft: SettingsDraft,
  rights: SettingsRights,
): RoomSettingsChange | undefined {
  const name = draft.name?.trim();
  const topic = draft.topic?.trim();
  const picture = rights.canChangePicture ? pictureOf(saved, draft) : undefined;
  const change = {
    ...(rights.canRename && name && name !== saved.name ? { name } : {}),
    ...(rights.canChangeTopic && topic !== undefined && topic !== saved.topic.trim() ? { topic } : {}),
  };
  if (Object.keys(change).length === 0 && !picture) return undefined;
  return { ...change, picture: picture ?? { kind: "Keep" } };
}

export function moveOf(
  presentId: SpaceId | undefined,
  { parentId }: SettingsDraft,
  mayMove: boolean,
): PendingMove | undefined {
  if (!mayMove || presentId === undefined || parentId === undefined || parentId === presentId) return undefined;
  return { fromId: presentId, toId: parentId };
}

/** A room that never had a name can go without one. */
const isNameEmptied = (saved: SavedSettings, { name }: SettingsDraft, { canRename }: SettingsRights): boolean =>
  canRename && saved.name !== "" && name?.trim() === "";

export function isUnsaved(
  saved: SavedSettings,
  draft: SettingsDraft,
  rights: SettingsRights,
  move: PendingMove | undefined,
): boolean {
  return (
    isNameEmptied(saved, draft, rights) || move !== undefined || settingsChangeOf(saved, draft, rights) !== undefined
  );
}

export function canSave(
  saved: SavedSettings,
  draft: SettingsDraft,
  rights: SettingsRights,
  move: PendingMove | undefined,
): boolean {
  // Whoever may not shorten a topic that is too long can still save the rest.
  const isTopicTooLong = rights.canChangeTopic && topicLeft(shownFieldsOf(saved, draft).topic) < 0;
  return isUnsaved(saved, draft, rights, move) && !isNameEmptied(saved, draft, rights) && !isTopicTooLong;
}

type SentDraft = { readonly [Field in keyof SettingsDraft]?: SettingsDraft[Field] | undefined };

/** The draft once a part of it was saved: what the reader has changed since the save was sent stays. */
export function withoutSent(draft: SettingsDraft, sent: SentDraft): SettingsDraft {
  const { name, topic, parentId } = draft;
  return {
    ...(name !== undefined && name !== sent.name && { name }),
    ...(topic !== undefined && topic !== sent.topic && { topic }),
    ...(parentId !== undefined && parentId !== sent.parentId && { parentId }),
    picture: draft.picture === sent.picture ? UNTOUCHED.picture : draft.picture,
  };
}

/** The settings once the change is saved, before they are read again. */
export function withSaved(
  saved: SavedSettings,
  { name, topic, picture }: RoomSettingsChange,
  chosen: PictureChoice,
): SavedSettings {
  const { avatarUrl: _, previewUrl: __, ...others } = saved;
  const texts = {
    ...others,
    ...(name !== undefined && { name, displayName: name }),
    ...(topic !== undefined && { topic }),
  };
  if (picture.kind === "Keep") return { ...saved, ...texts };
  return { ...texts, ...(chosen.kind === "Chosen" && { previewUrl: chosen.picture.previewUrl }) };
}

/** The settings as read again. The preview of a picture that was saved here goes on standing in for its copy. */
export function withRead({ avatarUrl, previewUrl }: SavedSettings, read: RoomSettings): SavedSettings {
  const isSamePicture = avatarUrl === undefined || avatarUrl === read.avatarUrl;
  return previewUrl !== undefined && read.avatarUrl !== undefined && isSamePicture ? { ...read, previewUrl } : read;
}
