import type { MemberFace, MemberGroups, Verification } from "../../shared/core-port/people.ts";
import { nameToldApart, profileFace } from "../events/face.ts";
import { isFriendsName } from "../events/friends.ts";
import { levelOf, type Powers, powersIn, powersOf, ROLE_LEVELS, roleOf } from "../events/power-levels.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Member } from "../storage/room-store.ts";
import { inOrder } from "./member-order.ts";

/** So many at once are read quicker with all the others than one by one. */
const MANY = 500;

/** The members of one room as the store has them, sorted by names within the groups of the roles. */
export class RoomMembers {
  readonly #context: SessionContext;
  readonly #book: RoomBook;
  readonly #roomId: string;
  /** In the order of the last list, so that the next one is hardly any work to sort. */
  #faces = new Map<string, MemberFace>();
  readonly #verifications = new Map<string, Verification>();
  #isDirect = false;
  /** All have to be read anew before there can be a list. */
  #isOutdated = true;
  /** None while something has changed since. */
  #list: MemberGroups | undefined;

  constructor(context: SessionContext, book: RoomBook, roomId: string) {
    this.#context = context;
    this.#book = book;
    this.#roomId = roomId;
  }

  get count(): number {
    return this.#faces.size;
  }

  get userIds(): readonly string[] {
    return [...this.#faces.keys()];
  }

  has(userId: string): boolean {
    return this.#faces.has(userId);
  }

  /** Whether there may be another list than the last one. */
  get mayDiffer(): boolean {
    return this.#isOutdated || !this.#list;
  }

  /** The members as their list shows them; while nothing has changed, that is one and the same object. */
  list(): MemberGroups {
    const isDirect = this.#book.entries.get(this.#roomId)?.summary.isDm ?? false;
    if (isDirect !== this.#isDirect) {
      this.#isDirect = isDirect;
      this.#outdate();
    }
    if (this.#isOutdated) this.#readAll();
    this.#list ??= this.#sorted();
    return this.#list;
  }

  /** Takes in what a step changed, and gives the members among it of whom nobody knows whether they are verified. */
  take({ room, state }: RoomChange): readonly string[] {
    const { rooms, userId: ownId } = this.#context;
    const people = state.filter(({ type }) => type === "m.room.member").map(({ state_key }) => state_key);
    // Nobody tells who is no longer known of a room that the reader has left.
    const isAway = people.includes(ownId) && rooms.room(this.#roomId)?.membership !== "join";
    if (state.some(({ type }) => type === "m.room.power_levels")) this.#outdate();
    else if (isAway || people.length > MANY) this.#isOutdated = true;
    else if (people.length > 0 && !this.#isOutdated) {
      const powers = powersIn(rooms, room);
      for (const userId of people) this.#read(room, userId, rooms.member(room, userId), powers);
    }
    if (people.length > MANY) return [];
    const isThere = (userId: string): boolean => rooms.member(room, userId)?.membership === "join" || this.has(userId);
    return people.filter((userId) => isThere(userId) && !this.#verifications.has(userId));
  }

  verified(userId: string, verification: Verification): void {
    this.#verifications.set(userId, verification);
    const face = this.#faces.get(userId);
    if (face) this.#put(userId, { ...face, verification });
  }

  /** The next list is another one even where it has the same people. */
  #outdate(): void {
    this.#isOutdated = true;
    this.#list = undefined;
  }

  #readAll(): void {
    this.#isOutdated = false;
    const { rooms } = this.#context;
    const room = rooms.numberOf(this.#roomId);
    if (room === undefined) return;
    const powers = powersIn(rooms, room);
    const gone = new Set(this.#faces.keys());
    for (const member of rooms.members(room, "join", "invite")) {
      gone.delete(member.userId);
      this.#read(room, member.userId, member, powers);
    }
    for (const userId of gone) this.#put(userId, undefined);
  }

  #read(room: number, userId: string, member: Member | undefined, powers: Powers): void {
    // In a conversation those count who were asked into it; a channel's list holds whoever is there.
    const isThere = member?.membership === "join" || (member?.membership === "invite" && this.#isDirect);
    if (!member || !isThere || this.#context.rooms.isExpectedGone(room, userId)) {
      this.#put(userId, undefined);
      return;
    }
    const face = profileFace(userId, member.event.content);
    const isReader = userId === this.#context.userId;
    const isTaken = !isReader && isFriendsName(this.#context.rooms, face.displayName, userId);
    this.#put(userId, {
      ...face,
      displayName: nameToldApart(face.displayName, userId, isTaken),
      verification: this.#verifications.get(userId) ?? "NotVerified",
      isCrowned: powers.makers.includes(userId) && levelOf(powers, userId) >= ROLE_LEVELS.Admin,
      isReader,
    });
  }

  #put(userId: string, face: MemberFace | undefined): void {
    if (isSame(this.#faces.get(userId), face)) return;
    this.#list = undefined;
    if (face) this.#faces.set(userId, face);
    else this.#faces.delete(userId);
  }

  #sorted(): MemberGroups {
    const { rooms } = this.#context;
    const room = rooms.numberOf(this.#roomId);
    const powers = room === undefined ? powersOf({}, undefined) : powersIn(rooms, room);
    const groups = inOrder(this.#faces.values(), (userId) => roleOf(levelOf(powers, userId)));
    const sorted: MemberGroups = { isDirect: this.#isDirect, groups };
    // Faces that lie in memory as they are sorted are written for the page in a third of the time.
    const list = JSON.parse(JSON.stringify(sorted)) as MemberGroups;
    this.#faces = new Map(list.groups.flatMap((group) => group.members).map((face) => [face.userId, face]));
    return list;
  }
}

function isSame(one: MemberFace | undefined, other: MemberFace | undefined): boolean {
  if (!one || !other) return one === other;
  const names = Object.keys(other) as (keyof MemberFace)[];
  return names.length === Object.keys(one).length && names.every((name) => one[name] === other[name]);
}
