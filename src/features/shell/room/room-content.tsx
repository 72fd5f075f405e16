import { roomDrawingIn } from "../../../common/controls/room-drawing.ts";
import type { RoomListReading, SessionReading } from "../../../common/core/core.ts";
import { placementListsOf } from "../../../common/core/places/places.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { SpaceTree } from "../../../shared/core-port/rooms.ts";
import { homeStoresOf, NO_ROOMS } from "../../rooms/lists/home-lists.ts";
import { roomInTree } from "./room-in-tree.ts";
import { ShownRoom, type ShownRoomProps } from "./shown-room.tsx";

type RoomContentProps = Omit<ShownRoomProps, "room" | "spaceId" | "drawing">;
type PlacedRoomProps = Omit<ShownRoomProps, "room">;

/** Finds the open room in the lists of its place. */
export function RoomContent(props: RoomContentProps) {
  const { core, place } = props;
  const lists = placementListsOf(useStore(core.roomsPlacement));
  const drawing = roomDrawingIn(place, lists);
  if (place.kind === "Space") {
    const { spaceId } = place;
    return <SpaceRoom key={spaceId} {...props} drawing={drawing} spaceId={spaceId} tree={core.spaceTree(spaceId)} />;
  }
  const { direct, rooms } =
    place.kind === "Home" ? homeStoresOf(core, lists) : { direct: core.roomsByName, rooms: NO_ROOMS };
  return <ListedRoom {...props} drawing={drawing} spaceId={undefined} first={direct} second={rooms} />;
}

interface ListedRoomProps extends PlacedRoomProps {
  readonly first: RoomListReading;
  readonly second: RoomListReading;
}

function ListedRoom({ first, second, ...props }: ListedRoomProps) {
  const rooms = [useStore(first), useStore(second)].flat();
  return <ShownRoom {...props} room={rooms.find(({ roomId }) => roomId === props.roomId)} />;
}

function SpaceRoom({ tree, ...props }: PlacedRoomProps & { readonly tree: SessionReading<SpaceTree> }) {
  return <ShownRoom {...props} room={roomInTree(useStore(tree), props.roomId)} />;
}
