import { wordListOf } from "../../common/controls/word-list.ts";
import type { Core } from "../../common/core/core.ts";
import { CountStore } from "../../common/core/count-store.ts";
import { reasonOf } from "../../shared/core-error.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { RoomSettings, RoomSettingsChange } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import type { PendingMove } from "./settings-draft.ts";

const logger = new Logger("features/room-settings/settings-saving");

/**
 * How many saves have ended on this page, each counted once what it has told is taken in. Settings that were opened while
 * one ran read again then.
 */
export const settingsSaves = new CountStore();

type UnsavedPart = "Name" | "Topic" | "Picture" | "Category";

const PART_WORDS: Readonly<Record<UnsavedPart, string>> = {
  Name: "name",
  Topic: "topic",
  Picture: "picture",
  Category: "category",
};

/** How a save ended. A failed one tells what failed, in the reader's words, and the settings as read afterwards. */
export type SaveOutcome =
  | { readonly kind: "Saved" }
  | {
      readonly kind: "Failed";
      readonly failure: "Settings" | "Move";
      readonly line: string;
      readonly fresh: RoomSettings | undefined;
    };

function sentPartsOf({ name, topic, picture }: RoomSettingsChange): readonly UnsavedPart[] {
  const parts: UnsavedPart[] = [];
  if (name !== undefined) parts.push("Name");
  if (topic !== undefined) parts.push("Topic");
  if (picture.kind !== "Keep") parts.push("Picture");
  return parts;
}

/** What of a refused change is not there, as far as a fresh read tells; it says nothing of pictures. */
export function unsavedPartsOf(change: RoomSettingsChange, fresh: RoomSettings | undefined): readonly UnsavedPart[] {
  const sent = sentPartsOf(change);
  if (!fresh) return sent;
  const unsaved = sent.filter(
    (part) =>
      part === "Picture" ||
      (part === "Name" && fresh.name !== change.name) ||
      (part === "Topic" && fresh.topic !== change.topic),
  );
  return unsaved.length > 0 ? unsaved : sent;
}

const unsavedLine = (parts: readonly UnsavedPart[], error: unknown): string =>
  `The ${wordListOf(parts.map((part) => PART_WORDS[part]))} could not be saved: ${reasonOf(error)}.`;

async function freshRead(core: Pick<Core, "roomSettings">, roomId: RoomId): Promise<RoomSettings | undefined> {
  try {
    return await core.roomSettings(roomId);
  } catch (error) {
    logger.warn("the settings could not be read after a refused save", { roomId, error });
    return undefined;
  }
}

/** Changes the settings, then moves the channel; a refused change leaves it where it is. Never fails. */
export async function saveSettings(
  core: Pick<Core, "roomSettings" | "updateRoomSettings" | "moveChannel">,
  roomId: RoomId,
  change: RoomSettingsChange | undefined,
  move: PendingMove | undefined,
): Promise<SaveOutcome> {
  if (change) {
    try {
      await core.updateRoomSettings(roomId, change);
    } catch (error) {
      logger.warn("a room's settings could not be saved", { roomId, error });
      const fresh = await freshRead(core, roomId);
      return { kind: "Failed", failure: "Settings", line: unsavedLine(unsavedPartsOf(change, fresh), error), fresh };
    }
  }
  if (move) {
    try {
      await core.moveChannel(roomId, move.fromId, move.toId);
    } catch (error) {
      logger.warn("a channel could not be moved", { roomId, move, error });
      const fresh = await freshRead(core, roomId);
      return { kind: "Failed", failure: "Move", line: unsavedLine(["Category"], error), fresh };
    }
  }
  return { kind: "Saved" };
}
