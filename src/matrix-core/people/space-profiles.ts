import type { OwnProfile, PersonFace, SpacePicture, SpaceProfile } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";
import { profileFace } from "../events/face.ts";
import type { Content } from "../matrix-event.ts";
import { pictureText, uploadPicture } from "../media/avatar-upload.ts";
import { roomsOfSpace } from "../rooms/rail.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import { type Errand, openErrands } from "../session/errands.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Told } from "../told.ts";
import { unknownHere } from "../unknown-here.ts";
import type { Profiles } from "./profiles.ts";
import type { RoomProfiles } from "./room-profiles.ts";

const log = new Logger("matrix-core/people/space-profiles");

/** What the reader goes by in a space, for all of its rooms. */
interface Change {
  readonly spaceId: string;
  readonly roomIds: readonly string[];
  /** Null takes a field away: nothing would not be noted. */
  readonly change: Readonly<Record<string, string | null>>;
}

interface NewPicture extends Change {
  readonly picture: string;
  /** What the space showed as it was chosen. */
  readonly shown: Content;
}

/** A change that is on its way to the rooms; nothing where nobody waits for that. */
type Spreading = { readonly spreading: Promise<readonly string[] | undefined> } | undefined;

const contentOf = (change: Change["change"]): Content =>
  Object.fromEntries(Object.entries(change).map(([field, value]) => [field, value ?? undefined]));

/** The reader's name and picture in the rooms of one space, which may be others than everywhere else. */
export function spaceProfileOperations(
  context: SessionContext,
  book: RoomBook,
  roomProfiles: RoomProfiles,
  own: Told<OwnProfile>,
) {
  const { rooms, userId } = context;
  const spaceOf = (spaceId: string) => {
    const mapped = book.spaceOf(spaceId);
    if (!mapped) throw unknownHere("space");
    return mapped;
  };
  /** The reader as the space itself shows them. */
  const faceIn = (spaceId: string): PersonFace => profileFace(userId, rooms.memberIn(spaceId, userId)?.event.content);
  /** What this run has written, by errand and room: the reader may have chosen another name there since. */
  const written = new Set<string>();
  /** One room after another, which takes a large space minutes. Gives those that did not take it. */
  const spread = async (ask: Change, errand: Errand): Promise<readonly string[]> => {
    const { roomIds } = ask;
    const change = contentOf(ask.change);
    const refused: string[] = [];
    let later: unknown;
    for (const [index, roomId] of roomIds.entries()) {
      const place = `${errand.id} ${roomId}`;
      if (written.has(place)) continue;
      errand.end.throwIfAborted();
      try {
        await roomProfiles.set(roomId, change, errand.context);
        written.add(place);
      } catch (error) {
        log.warn("a room did not take the reader's profile", { roomId, error });
        if (errand.end.aborted) throw error;
        // Without a network the others take nothing either, and each try may take a minute.
        const isOut = error instanceof HomeserverError && error.kind === "Network";
        // Nobody waits for what the app's end broke off.
        if (errand.cause === "BrokenOff" && error instanceof HomeserverError && error.mayPass) {
          later = error;
          if (isOut) break;
          continue;
        }
        refused.push(...(isOut ? roomIds.slice(index) : [roomId]));
        if (refused.length === roomIds.length) throw error;
        if (isOut) break;
      }
    }
    if (later !== undefined) throw later;
    return refused;
  };
  const profile = (): Content => ({ displayname: own.value?.displayName, avatar_url: own.value?.avatarUrl });
  /** What the space shows of the reader instead of their profile. */
  const shownIn = (spaceId: string): Content => roomProfiles.ownIn(spaceId, profile()) ?? {};
  /** What is on its way to each space's rooms. */
  const underWay = new Map<string, Change["change"]>();
  const errands = openErrands<Change, readonly string[]>(context, "space-profiles", {
    about: ({ spaceId }) => spaceId,
    // Another name may have been chosen for the space since. What this one has written there already is none.
    stands: ({ spaceId }) => shownIn(spaceId),
    isDecision({ spaceId, change }) {
      const shown = { ...profile(), ...shownIn(spaceId) };
      return Object.entries(contentOf(change)).some(([field, value]) => shown[field] !== value);
    },
    async work(ask, errand) {
      underWay.set(ask.spaceId, ask.change);
      return spread(ask, errand).finally(() => underWay.delete(ask.spaceId));
    },
  });
  /** A picture that follows a name takes its errand's place, so it takes the name along. */
  const withOthers = (ask: Change): Change => ({ ...ask, change: { ...underWay.get(ask.spaceId), ...ask.change } });
  /** A new picture goes up first. Then it is a change like any other, whose errand is noted before this one ends. */
  const pictures = openErrands<NewPicture, Spreading>(context, "space-pictures", {
    about: ({ spaceId }) => spaceId,
    async work({ picture, shown, ...ask }, errand) {
      const chosen = { ...ask.change, avatar_url: await uploadPicture(errand, picture) };
      errand.end.throwIfAborted();
      // What was chosen since, here or on another device, stays: a name as well as a picture.
      const now = shownIn(ask.spaceId);
      const change = Object.fromEntries(Object.entries(chosen).filter(([field]) => now[field] === shown[field]));
      if (Object.keys(change).length === 0) return undefined;
      const rest = withOthers({ ...ask, change });
      if (errand.cause !== "BrokenOff") return { spreading: errands.run(rest) };
      void errands.runInBackground(rest);
      return undefined;
    },
  });

  return {
    async spaceProfile(spaceId: string): Promise<SpaceProfile> {
      const { displayName: name, avatarUrl } = faceIn(spaceOf(spaceId).spaceId);
      return present({
        name,
        nameDiffersFromGlobal: name !== (own.value?.displayName ?? name),
        avatarUrl,
        avatarDiffersFromGlobal: own.value !== undefined && avatarUrl !== own.value.avatarUrl,
      });
    },

    /** Gives the rooms that did not take it. Fails where none did. */
    async setSpaceProfile(
      spaceId: string,
      name: string | undefined,
      picture: SpacePicture,
    ): Promise<readonly string[]> {
      const mapped = spaceOf(spaceId);
      const displayname = name?.trim() || own.value?.displayName;
      const isNewPicture = picture.kind !== "Keep";
      // With a new picture alone, each channel keeps the nickname that the reader has there.
      const isNewName = !isNewPicture || displayname !== faceIn(spaceId).displayName;
      const change = {
        ...(isNewName && { displayname: displayname ?? null }),
        ...(picture.kind === "Global" && { avatar_url: own.value?.avatarUrl ?? null }),
      };
      const categories = mapped.categories.map((category) => category.spaceId);
      const joined = categories.filter((id) => book.entries.get(id)?.membership === "join");
      const roomIds = [spaceId, ...joined, ...roomsOfSpace(book, mapped).map((room) => room.summary.roomId)];
      const ask = { spaceId, roomIds, change };
      if (picture.kind === "Global") void pictures.drop((earlier) => earlier.spaceId === spaceId, "Outdated");
      if (picture.kind !== "Set") return (await errands.run(withOthers(ask))) ?? [];
      const sent = await pictures.run({ ...ask, picture: pictureText(picture.bytes), shown: shownIn(spaceId) });
      return (await sent?.spreading) ?? [];
    },
  };
}

/**
 * Has each channel that the reader comes to show them as its space does: the homeserver knows no other profile than the
 * main one, and would tell the name there that they go by elsewhere.
 */
export function keepSpaceProfiles(
  { synced, userId }: SessionContext,
  book: RoomBook,
  profiles: Pick<Profiles, "known">,
  roomProfiles: RoomProfiles,
): () => void {
  let isSynced = false;
  void synced.then(() => {
    isSynced = true;
  });
  return book.follow((changes) => {
    // What the first sync tells of was joined earlier.
    if (!isSynced) return;
    for (const { before, after } of changes) {
      if (after?.membership !== "join" || before?.membership === "join") continue;
      const { roomId } = after.summary;
      const place = book.placeOf(roomId);
      const profile = place && profiles.known(userId);
      const own = profile && roomProfiles.ownIn(place.spaceId, profile);
      if (!own || roomProfiles.ownIn(roomId, profile)) continue;
      roomProfiles.set(roomId, own).catch((error: unknown) => {
        log.warn("a channel did not take the reader's profile in its space", { roomId, error });
      });
    }
  });
}
