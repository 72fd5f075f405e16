import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import type {
  RememberedPlaces as PortRememberedPlaces,
  RoomSummary as PortRoomSummary,
} from "../../shared/core-port/rooms.ts";

/**
 * The few records that read otherwise on the page than on the core port. Every other record is the port's own, so a
 * function that reads none of these fields takes either.
 */
export type RoomSummary = Omit<PortRoomSummary, "inviter"> & {
  /** The name of the person who invited the reader. */
  readonly inviterName?: string;
};

export type RememberedPlaces = Omit<PortRememberedPlaces, "spaceRooms"> & {
  readonly spaceRooms: ReadonlyMap<SpaceId, RoomId>;
};

/** What the page makes of a value of the core port, however deep a room lies in it. */
export type OnPage<Value> = Value extends PortRoomSummary
  ? RoomSummary
  : Value extends PortRememberedPlaces
    ? RememberedPlaces
    : Value extends string | Uint8Array
      ? Value
      : Value extends object
        ? { readonly [Field in keyof Value]: OnPage<Value[Field]> }
        : Value;
