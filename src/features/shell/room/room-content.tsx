/*
 * Resolves the open room's id to its summary and passes that on to ShownRoom with the space id and
 * the drawing, which callers therefore do not supply.
 */
import { roomDrawingIn } from "../../../common/controls/room-drawing.ts";
import { placementListsOf } from "../../../common/core/places/places.ts";
import { roomInTree } from "../../../common/core/places/room-in-tree.ts";
import { useSpaceTree } from "../../../common/core/places/use-space-tree.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { homeStoresOf, NO_ROOMS } from "../../rooms/lists/home-lists.ts";
import { ShownRoom } from "./shown-room.tsx";
import type { ShownRoomProps } from "./shown-room-props.ts";

type RoomContentProps = Omit<ShownRoomProps, "room" | "spaceId" | "drawing">;

/** Finds the open room in the lists of its place. The view of the room stays from one place to the next. */
export function RoomContent(props: RoomContentProps) {
  const { core, place, roomId } = props;
  const lists = placementListsOf(useStore(core.setting("roomsPlacement")));
  const spaceId = place.kind === "Space" ? place.spaceId : undefined;
  // Called for every kind of place, with undefined outside a space, because a hook may not be
  // skipped.
  const tree = useSpaceTree(core, spaceId);
  // Home reads two stores, Rooms reads one, and a space reads none and relies on its tree.
  // NO_ROOMS fills the gaps so that useStore still runs twice.
  const { direct, rooms } =
    place.kind === "Home"
      ? homeStoresOf(core, lists)
      : { direct: place.kind === "Rooms" ? core.roomsByName : NO_ROOMS, rooms: NO_ROOMS };
  const listed = [useStore(direct), useStore(rooms)].flat();
  // The tree wins over the lists; if neither holds the room, it is undefined and the view still
  // opens by roomId.
  const room = roomInTree(tree, roomId) ?? listed.find((each) => each.roomId === roomId);
  return <ShownRoom {...props} room={room} spaceId={spaceId} drawing={roomDrawingIn(place, lists)} />;
}
