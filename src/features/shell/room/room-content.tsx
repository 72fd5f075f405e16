import { roomDrawingIn } from "../../../common/controls/room-drawing.ts";
import type { RoomListReading, SessionReading } from "../../../common/core/core.ts";
import { placementListsOf } from "../../../common/core/places/places.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { SpaceTree } from "../../../shared/core-port/rooms.ts";
import { roomInTree } from "./room-in-tree.ts";
import { ShownRoom, type ShownRoomProps } from "./shown-room.tsx";

/** A list that never holds a room. */
const NO_ROOMS: RoomListReading = (() => {
  const none = [] as const;
  return { subscribe: () => () => {}, snapshot: () => none };
})();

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
  const { homeDirect, homeRooms } = lists;
  const [first, second] =
    place.kind === "Home"
      ? [core[homeDirect], homeRooms === undefined ? NO_ROOMS : core[homeRooms]]
      : [core.roomsByName, NO_ROOMS];
  return <ListedRoom {...props} drawing={drawing} spaceId={undefined} first={first} second={second} />;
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
