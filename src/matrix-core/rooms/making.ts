import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { ownLevels, powersIn, ROLE_LEVELS } from "../events/power-levels.ts";
import { type Content, record, text, texts } from "../matrix-event.ts";
import { uploadPicture } from "../media/avatar-upload.ts";
import { type Errand, notedErrands, openErrands } from "../session/errands.ts";
import { HomeserverError, whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeState, writeState } from "../sync/own-step.ts";
import { unknownHere } from "../unknown-here.ts";
import { type Arrivals, cameAbout } from "./arrivals.ts";
import type { Invitations } from "./invitations.ts";
import type { RoomBook } from "./room-book.ts";

const log = new Logger("matrix-core/rooms/making");

const POWER_LEVELS = "m.room.power_levels";
const CHILD = "m.space.child";
/** In a room's first event: the errand that it was made for, by which it is found again after a lost answer. */
const MADE_FOR = "io.talvero.made_for";
/** How long a room whose answer was lost is looked for while the reader waits. */
const LOST_LIMIT_MS = 5000;
/** How long it is looked for where the app's end broke the making off, and the homeserver may be at it yet. */
const BROKEN_OFF_LIMIT_MS = 12_000;

/** The versions of rooms that can open to a space's members, in the order in which they are chosen. */
const OPEN_TO_MEMBERS = ["10", "11", "12", "9", "8"];

/** A room as it is asked for. */
export interface Making {
  /** What the homeserver is asked to make. */
  readonly body: Content & {
    readonly name?: string;
    readonly creation_content?: object;
    readonly initial_state?: readonly object[];
  };
  /** Its picture, which is uploaded first. */
  readonly picture?: string;
  /** What lists it: a space, or a category of that space. */
  readonly place?: { readonly spaceId: string; readonly listId: string; readonly isForMembers: boolean };
  /** Whom it is a direct conversation with. They lead it too, and are being invited once it is made. */
  readonly people?: readonly string[];
}

/** A room that the reader made, and who leads it with them: the others of a conversation, or whoever leads its space. */
type Lead = { readonly roomId: string } & ({ readonly people: readonly string[] } | { readonly spaceId: string });

const LEADS = "room-leads";

/** Whether the homeserver has yet to let others lead a room that the reader made a moment ago. */
export const isLeadOnItsWay = (files: Parameters<typeof notedErrands>[0], roomId: string): boolean =>
  notedErrands<Lead>(files, LEADS).some(({ ask }) => ask.roomId === roomId);

/**
 * What opens a new room to a space's members. Some homeservers make rooms of an older version by themselves, which nobody
 * could join then: they are asked for a newer one. Where there is none, whoever knows the room may join it.
 */
async function openedToMembers(
  { homeserver }: Errand,
  spaceId: string,
): Promise<{ readonly rule?: object; readonly room_version?: string }> {
  const { capabilities } = await homeserver.capabilities().catch(whereRefusedForGood(() => ({ capabilities: {} })));
  const { default: usual, available } = record(record(capabilities)?.["m.room_versions"]) ?? {};
  const rule = { join_rule: "restricted", allow: [{ type: "m.room_membership", room_id: spaceId }] };
  if (!(Number(text(usual)) < 8)) return { rule };
  const room_version = OPEN_TO_MEMBERS.find((version) => record(available)?.[version] === "stable");
  return room_version === undefined ? { rule: { join_rule: "public" } } : { rule, room_version };
}

const mayPass = (error: unknown): error is HomeserverError => error instanceof HomeserverError && error.mayPass;

/** Makes a room, and gives its id once its place lists it. However often the same one is asked for, it is made once. */
export type MakeRoom = (making: Making) => Promise<string>;

export function openMaking(
  context: SessionContext,
  book: RoomBook,
  arrivals: Arrivals,
  invitations: Invitations,
): MakeRoom {
  const { rooms, userId, serverName } = context;
  /** By the errand. The sync may take its time to tell of a room. */
  const answered = new Map<string, string>();
  const madeFor = ({ id }: Errand): string | undefined =>
    answered.get(id) ??
    rooms.rooms("join").find(
      ({ number }) =>
        rooms.stateContent(number, "m.room.create")[MADE_FOR] === id &&
        // The homeserver may be making it yet, and what is written before them would take their place.
        rooms.state(number, POWER_LEVELS, "") !== undefined,
    )?.roomId;

  const leads = openErrands<Lead>(context, LEADS, {
    async work(lead, errand) {
      const levels =
        "people" in lead
          ? Object.fromEntries(lead.people.map((person) => [person, ROLE_LEVELS.Admin]))
          : ownLevels(powersIn(rooms, rooms.ensure(lead.spaceId)));
      // The reader's own place in what they made is for the homeserver to say.
      const { [userId]: _, ...others } = levels;
      if (Object.keys(others).length === 0) return;
      await changeState(errand.context, lead.roomId, POWER_LEVELS, "", (before) => {
        const users = record(before.users) ?? {};
        const isShared = Object.keys(others).every((id) => id in users);
        // Whoever has a place in it already keeps that one.
        return isShared ? undefined : { ...before, users: { ...others, ...users } };
      });
    },
  });

  const putInPlace = async (errand: Errand, roomId: string, place: NonNullable<Making["place"]>): Promise<void> => {
    const { spaceId, listId, isForMembers } = place;
    try {
      if (texts(rooms.contentIn(listId, CHILD, roomId).via).length === 0) {
        const child = { via: [serverName], ...(isForMembers ? { suggested: true } : {}) };
        await writeState(errand.context, listId, CHILD, roomId, child);
      }
      void leads.runInBackground({ roomId, spaceId });
      // The reader may have left it meanwhile.
      if (book.entries.get(spaceId)?.membership !== "join") throw unknownHere("space");
    } catch (error) {
      // Outside of its space nobody would find it.
      if (error instanceof CoreError && !mayPass(error)) {
        await errand.homeserver.leaveRoom(roomId).catch(whereRefusedForGood(() => undefined));
      }
      throw error;
    }
  };

  const work = async ({ body, picture, place, people = [] }: Making, errand: Errand): Promise<string | undefined> => {
    const isThere = (): boolean => madeFor(errand) !== undefined;
    const create = async (): Promise<string> => {
      const creation_content = { ...body.creation_content, [MADE_FOR]: errand.id };
      const initial_state = [...(body.initial_state ?? [])];
      const { rule, ...version } = place?.isForMembers ? await openedToMembers(errand, place.spaceId) : {};
      if (rule) initial_state.push({ type: "m.room.join_rules", state_key: "", content: rule });
      if (picture !== undefined) {
        const url = await uploadPicture(errand, picture);
        initial_state.push({ type: "m.room.avatar", state_key: "", content: { url } });
      }
      try {
        return (await errand.homeserver.createRoom({ ...body, ...version, creation_content, initial_state })).room_id;
      } catch (error) {
        if (!mayPass(error) || error.kind === "RateLimited") throw error;
        await arrivals.until(isThere, LOST_LIMIT_MS);
        const roomId = madeFor(errand);
        if (roomId === undefined) throw error;
        return roomId;
      }
    };
    // The homeserver may be at it yet.
    if (errand.cause === "BrokenOff") await arrivals.until(isThere, BROKEN_OFF_LIMIT_MS);
    else if (errand.cause === "AskedAgain") await arrivals.until(isThere, LOST_LIMIT_MS);
    else if (errand.cause === "Left" && !(await cameAbout(errand, book, isThere))) return undefined;
    // It stood, and the reader has left it since on another device.
    if (errand.cause === "BrokenOff" && errand.isBegun && !isThere()) throw unknownHere("room");
    const roomId = madeFor(errand) ?? (await create());
    answered.set(errand.id, roomId);
    // Whoever leaves its space before the lists know the room leaves it too.
    arrivals.arrived(roomId).catch(() => undefined);
    errand.begin();
    if (place) await putInPlace(errand, roomId, place);
    if (people.length > 0) void leads.runInBackground({ roomId, people });
    const invite = async (userId: string): Promise<void> => {
      try {
        await invitations.invite({ roomId, userId, as: people.length > 1 ? "Group" : "Partner" });
      } catch (error) {
        log.info("somebody could not be invited to a new conversation", { roomId, error });
        if (mayPass(error)) throw error;
      }
    };
    const invited = Promise.all(people.map(invite));
    // Whoever waits for the room hears who could not be invited. Else nobody would ask again.
    if (errand.cause === "BrokenOff" || errand.cause === "Left") await invited;
    else invited.catch(() => undefined);
    return roomId;
  };
  const errands = openErrands<Making, string | undefined>(context, "rooms", {
    looksBack: true,
    // The reader hears how long that takes, and decides.
    hearsOfWaits: true,
    work,
  });

  return (making) =>
    book.whileMaking(async () => {
      const roomId = (await errands.run(making)) ?? "";
      const { name = "" } = making.body;
      // Without its name it would stand on the lists as another one.
      const isNamed = (): boolean => name === "" || rooms.contentIn(roomId, "m.room.name").name === name;
      await arrivals.until(() => rooms.numberOf(roomId) !== undefined && isNamed());
      return roomId;
    });
}
