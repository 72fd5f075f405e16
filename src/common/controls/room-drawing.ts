/** How a place draws its rooms: each by what it is, or all as conversations, with their pictures. */
export type RoomDrawing = "ByRoom" | "AsConversation";

/** How the names of a room's people are coloured: all as headings, or each in the colour of its face. */
export type NameColouring = "Heading" | "Palette";

/** Whether a room shows its picture and bare name, as conversations do, in place of a channel's hash mark. */
export function isConversation(
  room: { readonly isDm: boolean; readonly isBridged: boolean },
  drawing: RoomDrawing = "ByRoom",
): boolean {
  return drawing === "AsConversation" || room.isDm || room.isBridged;
}

/** How rooms are drawn in a place; Home draws every room as a conversation when it lists them all as such. */
export function roomDrawingIn(place: { readonly kind: string }, lists: { readonly homeDirect: string }): RoomDrawing {
  return place.kind === "Home" && lists.homeDirect === "conversations" ? "AsConversation" : "ByRoom";
}

/** How names are coloured in a room; one not yet known counts as a channel. */
export function nameColouringIn(room: { readonly isDm: boolean } | undefined): NameColouring {
  return room?.isDm ? "Heading" : "Palette";
}

/** A room's name as fields that write to it or search it name it. */
export function roomAddress(
  room: {
    readonly isDm: boolean;
    readonly isGroupDm: boolean;
    readonly isBridged: boolean;
    readonly displayName: string;
  },
  drawing?: RoomDrawing,
): string {
  if (room.isDm && !room.isGroupDm) return `@${room.displayName}`;
  return isConversation(room, drawing) ? room.displayName : `#${room.displayName}`;
}
