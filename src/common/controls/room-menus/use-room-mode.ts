import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { RoomMode } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import { type MenuItem, menuItem } from "../menus/menu-entries.ts";
import type { ShowToast } from "../toasts/use-toast.ts";
import { useRead } from "../use-read.ts";
import type { ReadOf } from "./room-rights.ts";

const logger = new Logger("common/controls/room-menus/use-room-mode");

async function readMode(core: Pick<Core, "roomMode">, roomId: RoomId | undefined): Promise<ReadOf<RoomMode>> {
  if (roomId === undefined) return "Reading";
  try {
    return await core.roomMode(roomId);
  } catch (error) {
    logger.warn("the room's mode could not be read", { roomId, error });
    return "Reading";
  }
}

/** The room's own mode; nothing where it follows the default. It stays "Reading" without a room and after a failed read. */
export function useRoomMode(core: Pick<Core, "roomMode">, roomId: RoomId | undefined): ReadOf<RoomMode> {
  return useRead(core, [roomId], readMode);
}

/** Sets the room's mode; none goes back to the default. Never fails: the reader is told. */
export async function setRoomMode(
  core: Pick<Core, "setRoomMode">,
  toast: ShowToast,
  roomId: RoomId,
  mode: RoomMode | undefined,
): Promise<void> {
  try {
    await core.setRoomMode(roomId, mode);
  } catch (error) {
    logger.warn("the room's mode could not be set", { roomId, mode, error });
    toast({ kind: "Failure", text: "The room's notifications could not be changed." });
  }
}

const MODES: readonly { readonly label: string; readonly mode: RoomMode | undefined }[] = [
  { label: "Default", mode: undefined },
  { label: "All messages", mode: "AllMessages" },
  { label: "Mentions only", mode: "MentionsOnly" },
  { label: "Muted", mode: "Muted" },
];

/** The menu items that pick a room's mode. */
export function notificationModeEntries(
  current: ReadOf<RoomMode>,
  pick: (mode: RoomMode | undefined) => void,
): readonly MenuItem[] {
  return MODES.map(({ label, mode }) => menuItem(label, label, () => pick(mode), { checked: current === mode }));
}
