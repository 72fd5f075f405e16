import { nameToldApart, personName } from "../events/face.ts";
import { text } from "../matrix-event.ts";
import type { Changes } from "../session/changes.ts";
import type { RoomStore } from "../storage/room-store.ts";
import { shapeOf } from "../text/name-shape.ts";

/** Several people bear a name of that shape. */
const SEVERAL = "";

/**
 * The names of everybody in the reader's rooms, by what they look like. They are read once somebody from outside has a name,
 * which may be never; whoever comes or takes another name after that is added.
 */
export class KnownNames {
  readonly #rooms: RoomStore;
  #bearers: Map<string, string> | undefined;

  constructor(rooms: RoomStore) {
    this.#rooms = rooms;
  }

  /** A person's name, with their id behind it where it can be taken for that of somebody else whom the reader knows. */
  distinct(name: string, userId: string): string {
    const bearer = this.#known().get(shapeOf(name));
    return nameToldApart(name, userId, bearer !== undefined && bearer !== userId);
  }

  take({ rooms: changed }: Changes): void {
    if (!this.#bearers) return;
    for (const { roomId, room, state } of changed.values()) {
      if (this.#rooms.room(roomId)?.membership !== "join") continue;
      for (const { type, state_key: userId } of state) {
        const member = type === "m.room.member" ? this.#rooms.member(room, userId) : undefined;
        if (member?.membership === "join") add(this.#bearers, userId, member.event.content.displayname);
      }
    }
  }

  #known(): ReadonlyMap<string, string> {
    if (this.#bearers) return this.#bearers;
    const bearers = new Map<string, string>();
    for (const { number } of this.#rooms.rooms("join")) {
      for (const { userId, name } of this.#rooms.memberNames(number, "join")) add(bearers, userId, name);
    }
    this.#bearers = bearers;
    return bearers;
  }
}

function add(bearers: Map<string, string>, userId: string, name: unknown): void {
  const shape = shapeOf(personName(userId, text(name)));
  const bearer = bearers.get(shape) ?? userId;
  bearers.set(shape, bearer === userId ? userId : SEVERAL);
}
