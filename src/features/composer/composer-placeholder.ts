import { type RoomDrawing, roomAddress } from "../../common/controls/room-drawing.ts";

/** The words of an empty room box; they name the field too. */
export function composerPlaceholder(
  room: (Parameters<typeof roomAddress>[0] & { readonly isReadOnly?: true }) | undefined,
  drawing?: RoomDrawing,
): string {
  if (room?.isReadOnly) return "You can't write in this room.";
  return room ? placeholderFor(roomAddress(room, drawing)) : "Message";
}

export const placeholderFor = (name: string): string => `Message ${name}`;
