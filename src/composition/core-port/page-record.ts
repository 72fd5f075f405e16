import type { OnPage, RememberedPlaces } from "../../common/core/page-records.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import type { Place, RememberedPlaces as PortRememberedPlaces } from "../../shared/core-port/rooms.ts";

/**
 * A value of the core port as the page reads it: a field without a value is gone, and a room's `inviter` is its
 * `inviterName`. What needs no change is the same object.
 */
export function pageRecord<Value>(value: Value): OnPage<Value> {
  return converted(value) as OnPage<Value>;
}

const isEmpty = (value: unknown): boolean => value === undefined || value === null;

function converted(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value ?? undefined;
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return value;
  if (Array.isArray(value)) {
    const elements = value.map(converted);
    return elements.every((element, index) => element === value[index]) ? value : elements;
  }
  const fields = Object.entries(value);
  const next = fields.flatMap(([name, field]): [string, unknown][] =>
    isEmpty(field) ? [] : [[name === "inviter" ? "inviterName" : name, converted(field)]],
  );
  const isSame =
    next.length === fields.length &&
    next.every(([name, field], at) => name === fields[at]?.[0] && field === fields[at][1]);
  return isSame ? value : Object.fromEntries(next);
}

/** A place without anything but what names it, since places are compared and kept. */
function barePlace(place: Place): Place {
  return place.kind === "Space" ? { kind: "Space", spaceId: place.spaceId } : { kind: place.kind };
}

export function rememberedPlacesFrom({ shown, spaceRooms, ...rooms }: PortRememberedPlaces): RememberedPlaces {
  const entries = Object.entries(spaceRooms) as [SpaceId, RoomId][];
  return { ...rooms, shown: barePlace(shown), spaceRooms: new Map(entries) };
}
