import type { PersonFace, RoomAction } from "../../shared/core-port/people.ts";
import type { MatrixEvent } from "../matrix-event.ts";
import type { RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import { LOOSE, type StoredEvent } from "../storage/event-store.ts";
import type { Member } from "../storage/room-store.ts";
import { shapeOf } from "../text/name-shape.ts";
import { nameAmongOthers, nameToldApart, personFace, personOf } from "./face.ts";
import { isFriendsName } from "./friends.ts";
import { actionLevel, eventLevel, levelOf, ownLevels, type Powers, powersIn, ROLE_LEVELS } from "./power-levels.ts";

const POWER_LEVELS = "m.room.power_levels";
const MEMBER = "m.room.member";
const ENCRYPTION = "m.room.encryption";

/** What the rows of a room's timeline need to know of the room: how it shows people, and what the reader may do. */
export interface RoomView {
  readonly room: number;
  readonly roomId: string;
  readonly userId: string;
  /**
   * Somebody whom the room does not know goes by their id. Whoever bears the name of a moderator above them, or of a friend of
   * the reader's, has their id behind it, as they are not to pass for that one.
   */
  face(userId: string): PersonFace;
  /** Somebody by a name that they had, in the same way. */
  called(userId: string, name: string): string;
  /** Somebody whom the room does not know goes by what others call them, if anything, in the same way. */
  nameOf(userId: string, called?: string): string | undefined;
  readonly maySend: boolean;
  /** Whether the reader may do something in the room, or somebody else. */
  may(action: RoomAction, userId?: string): boolean;
  /** Whether the reader stands above somebody. */
  outranks(userId: string): boolean;
  /** Whether another room, which the reader is in, says that it went on in this one. */
  continues(earlierRoomId: string): boolean;
  /** Whether the room was encrypted when an event was sent. */
  wasEncrypted(stored: StoredEvent): boolean;
  /** When the reader joined; 0 when that is not known. */
  readonly joinedAt: number;
  /** Takes a step's changes in; gives the people who look different now, "everybody" when the rights changed. */
  take(change: RoomChange): ReadonlySet<string> | "everybody";
}

export function viewRoom({ rooms, events, userId }: SessionContext, room: number, roomId: string): RoomView {
  const faces = new Map<string, PersonFace>();
  const names = new Map<string, string | undefined>();
  let powers: Powers | undefined;
  let own: { readonly member: Member | undefined } | undefined;
  /** Whether the room is encrypted, and the event that said so last. */
  let encryption: { readonly isOn: boolean; readonly begin: MatrixEvent | undefined } | undefined;

  /** What the moderators' names look like, each with the level of the highest who bears it. */
  let leaders: ReadonlyMap<string, number> | undefined;

  const isLeader = (person: string): boolean => levelOf(powersNow(), person) >= ROLE_LEVELS.Moderator;
  const leadersNow = (): ReadonlyMap<string, number> => {
    if (leaders) return leaders;
    const found = new Map<string, number>();
    for (const person of Object.keys(ownLevels(powersNow()))) {
      if (!isLeader(person) || rooms.member(room, person)?.membership !== "join") continue;
      const level = levelOf(powersNow(), person);
      const name = shapeOf(nameAmongOthers(personOf(room, person, rooms)));
      found.set(name, Math.max(level, found.get(name) ?? level));
    }
    leaders = found;
    return found;
  };
  const toldApart = (person: string, named: PersonFace): string => {
    const name = nameAmongOthers(named);
    const above = leadersNow().get(shapeOf(name));
    const isLeaders = above !== undefined && above > levelOf(powersNow(), person);
    const isTaken = isLeaders || (person !== userId && isFriendsName(rooms, name, person));
    return nameToldApart(name, person, isTaken);
  };
  const called = (person: string, name: string): string => toldApart(person, personFace(person, name));
  const look = (person: string): PersonFace => {
    const own = personOf(room, person, rooms);
    const face = { ...own, displayName: toldApart(person, own) };
    faces.set(person, face);
    names.set(person, rooms.member(room, person) && face.displayName);
    return face;
  };
  const powersNow = (): Powers => {
    powers ??= powersIn(rooms, room);
    return powers;
  };
  const ownMember = (): Member | undefined => {
    own ??= { member: rooms.member(room, userId) };
    return own.member;
  };

  return {
    room,
    roomId,
    userId,
    face: (person) => faces.get(person) ?? look(person),
    called,
    nameOf(person, name) {
      if (!names.has(person)) look(person);
      return names.get(person) ?? (name === undefined ? undefined : called(person, name));
    },
    get maySend() {
      return (
        ownMember()?.membership === "join" &&
        levelOf(powersNow(), userId) >= eventLevel(powersNow().levels, "m.room.message", false)
      );
    },
    may: (action, person = userId) => levelOf(powersNow(), person) >= actionLevel(powersNow().levels, action),
    outranks: (person) => levelOf(powersNow(), userId) > levelOf(powersNow(), person),
    continues(earlierRoomId) {
      const earlier = rooms.room(earlierRoomId);
      if (earlier?.membership !== "join") return false;
      return rooms.stateContent(earlier.number, "m.room.tombstone").replacement_room === roomId;
    },
    wasEncrypted({ segment, position, event }) {
      encryption ??= { isOn: rooms.room(roomId)?.encryption !== undefined, begin: rooms.state(room, ENCRYPTION) };
      const { isOn, begin } = encryption;
      if (!isOn || !begin) return isOn;
      const place = events.placeOf(begin.event_id);
      if (place && segment !== LOOSE && place.segment === segment) return position > place.position;
      // What is new can't be from before, whatever time it bears.
      return segment === events.live(room)?.segment || event.origin_server_ts >= begin.origin_server_ts;
    },
    get joinedAt() {
      return ownMember()?.event.origin_server_ts ?? 0;
    },
    take(change) {
      const people = new Set<string>();
      let rightsChanged = false;
      for (const { type, state_key } of change.state) {
        if (type === POWER_LEVELS) {
          powers = undefined;
          rightsChanged = true;
        } else if (type === ENCRYPTION) {
          encryption = undefined;
        } else if (type === MEMBER) {
          const before = faces.get(state_key);
          if (state_key === userId) {
            own = undefined;
            rightsChanged ||= change.summary;
          }
          if (!before) {
            names.delete(state_key);
            continue;
          }
          const after = look(state_key);
          if (after.displayName !== before.displayName || after.avatarUrl !== before.avatarUrl) people.add(state_key);
        }
      }
      const isAboutLeaders =
        rightsChanged || change.state.some(({ type, state_key }) => type === MEMBER && isLeader(state_key));
      if (isAboutLeaders && leaders) {
        const before = leaders;
        leaders = undefined;
        // Their names are nobody else's now, and earlier ones are free.
        rightsChanged ||= String([...before]) !== String([...leadersNow()]);
      }
      if (!rightsChanged) return people;
      faces.clear();
      names.clear();
      return "everybody";
    },
  };
}
