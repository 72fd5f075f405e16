import type { OwnProfile, PersonCard, PersonFace, ProfileRights, ReaderName } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { backgroundWork } from "../background-work.ts";
import type { PersonTrust } from "../crypto/person-trust.ts";
import { personOf, profileFace } from "../events/face.ts";
import type { Follower } from "../interface.ts";
import type { Content } from "../matrix-event.ts";
import { pictureText, uploadPicture } from "../media/avatar-upload.ts";
import { linkTo } from "../rooms/links.ts";
import { openErrands } from "../session/errands.ts";
import { unlessDone, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { type Told, told } from "../told.ts";
import { unknownHere } from "../unknown-here.ts";
import type { RoomProfiles } from "./room-profiles.ts";
import type { ServerFeatures } from "./server-features.ts";

const log = new Logger("matrix-core/people/profiles");

const MEMBER = "m.room.member";
/** How long a person's public profile stands. */
const FRESH_MS = 60 * 60_000;
/** How long a newer profile is waited for where an older one is known: cards and menus wait for the answer. */
const PATIENCE_MS = 1000;
/** How long the identity is waited for of somebody whom only another device of the reader's knows. */
const IDENTITY_PATIENCE_MS = 500;

interface Field {
  readonly field: "displayname" | "avatar_url";
  readonly value?: string;
  /** In place of a value, what is to be uploaded first. */
  readonly picture?: string;
}
interface Nickname {
  readonly roomId: string;
  /** Nothing where the reader has no name at all. */
  readonly name?: string;
}

/** People's public profiles, kept as last heard. */
export function openProfiles({ database, homeserver, rooms, changes, userId: ownId }: SessionContext) {
  /** How often the reader has written their own profile. */
  let writes = 0;
  const keep = (userId: string, content: Content): void => {
    database.run(
      "INSERT OR REPLACE INTO profile (user_id, content, time) VALUES (?, ?, ?)",
      userId,
      JSON.stringify(content),
      Date.now(),
    );
  };
  const known = (userId: string): { readonly content: Content; readonly time: number } | undefined => {
    const row = database.get<{ content: string; time: number }>(
      "SELECT content, time FROM profile WHERE user_id = ?",
      userId,
    );
    return row && { content: JSON.parse(row.content), time: row.time };
  };

  /** How some room shows the person; for whoever is known from rooms alone. */
  const memberContent = (userId: string): Content | undefined => {
    const room = rooms.roomsOf(userId)[0];
    return room === undefined ? undefined : rooms.member(room, userId)?.event.content;
  };

  // A new profile goes through a person's rooms: what was known of it is out of date then.
  const unfollow = changes.follow((step) => {
    for (const { state } of step.rooms.values()) {
      for (const { type, state_key } of state) {
        if (type === MEMBER) database.run("UPDATE profile SET time = 0 WHERE user_id = ?", state_key);
      }
    }
  });

  return {
    close: unfollow,
    /** Keeps the reader's own profile as they have just written it. */
    keepOwn(content: Content): void {
      writes += 1;
      keep(ownId, content);
    },
    known: (userId: string): Content | undefined => known(userId)?.content,
    /** Asks the homeserver; fails when it gives no answer. */
    async read(userId: string): Promise<Content> {
      const before = writes;
      // Whoever has neither a name nor a picture has no profile. Of others it may mean that there is nobody.
      const asNone = whereRefused(userId === ownId ? ["NotFound"] : [], () => ({}));
      const content = await homeserver.profile(userId).catch(asNone);
      // The reader's own may have been read just before they wrote it.
      const newer = userId === ownId && writes > before ? known(userId) : undefined;
      if (newer) return newer.content;
      keep(userId, content);
      return content;
    },
    /** A person's face, as the room shows them or what they said there, where one is given and knows them. */
    async face(userId: string, roomId?: string): Promise<PersonFace> {
      const room = roomId === undefined ? undefined : rooms.numberOf(roomId);
      const member = room === undefined ? undefined : rooms.member(room, userId);
      const isNamed = member && (member.membership !== "leave" || member.event.unsigned?.prev_content !== undefined);
      if (room !== undefined && isNamed) return personOf(room, userId, rooms);
      const kept = known(userId);
      if (kept && Date.now() - kept.time < FRESH_MS) return profileFace(userId, kept.content);
      let content = kept?.content ?? memberContent(userId);
      const reading = this.read(userId).then(
        (newer) => {
          content = newer;
        },
        (error: unknown) => log.debug("a profile could not be read", { userId, error }),
      );
      await (content ? within(PATIENCE_MS, reading) : reading);
      return profileFace(userId, content);
    },
  };
}

export type Profiles = ReturnType<typeof openProfiles>;

/** The reader's own profile, and what the page asks of a person. */
export function profileOperations(
  context: SessionContext,
  profiles: Profiles,
  roomProfiles: RoomProfiles,
  trust: PersonTrust,
  features: () => ServerFeatures,
) {
  const { homeserver, rooms, changes, turns, userId, closing } = context;
  const own: Told<OwnProfile> = told();

  const tellOwn = (content: Content): void => {
    const { userId: _, ...profile } = profileFace(userId, content);
    if (JSON.stringify(profile) !== JSON.stringify(own.value)) own.tell(profile);
  };
  const kept = profiles.known(userId);
  if (kept) tellOwn(kept);
  const readOwn = backgroundWork("reading the own profile", closing, async () => tellOwn(await profiles.read(userId)));
  void context.synced.then(readOwn);

  // Another device changed the profile when the reader's rooms show another one. Rooms tell it one after another.
  let timer: NodeJS.Timeout | undefined;
  const unfollow = changes.follow((step) => {
    if (step.initial) return;
    for (const { state } of step.rooms.values()) {
      if (!state.some(({ type, state_key }) => type === MEMBER && state_key === userId)) continue;
      clearTimeout(timer);
      timer = setTimeout(readOwn, 500);
      timer.unref();
      return;
    }
  });

  // A picture that was removed is no longer in the profile.
  const isSet = async (field: string, value: string): Promise<boolean> =>
    ((await homeserver.profile(userId))[field] ?? "") === value;
  const fields = openErrands<Field>(context, "own-profile", {
    about: ({ field }) => field,
    learn: async () => void (await profiles.read(userId)),
    stands({ field }) {
      const known = profiles.known(userId);
      return known && (known[field] ?? "");
    },
    async work({ field, picture, value: given = "" }, errand) {
      const value = picture === undefined ? given : await uploadPicture(errand, picture);
      await turns.run("own profile", async () => {
        const change = { [field]: value };
        await roomProfiles.profileChanges(change);
        await errand.homeserver.setProfileField(field, value).catch(unlessDone(() => isSet(field, value)));
        const content = { ...profiles.known(userId), ...change };
        profiles.keepOwn(content);
        tellOwn(content);
      });
    },
  });
  const nicknames = openErrands<Nickname>(context, "nicknames", {
    about: ({ roomId }) => roomId,
    // A new name everywhere, which the homeserver brings to each room, is no other one there.
    stands: ({ roomId }) => roomProfiles.ownIn(roomId, profiles.known(userId) ?? {})?.displayname,
    work: ({ roomId, name }, errand) => roomProfiles.set(roomId, { displayname: name }, errand.context),
  });

  const verificationNow = async (person: string): Promise<PersonCard["verification"]> => {
    if (person === userId) return "NotVerified";
    const isInEncryptedRoom = rooms.roomsOf(person).some((room) => rooms.room(rooms.idOf(room) ?? "")?.encryption);
    if (isInEncryptedRoom) await within(IDENTITY_PATIENCE_MS, trust.learn([person]));
    return trust.verificationOf(person);
  };

  return {
    operations: {
      async personCard(person: string, roomId?: string): Promise<PersonCard> {
        const isReader = person === userId;
        const [face, verification] = await Promise.all([profiles.face(person, roomId), verificationNow(person)]);
        return { ...face, verification, isReader };
      },
      personLink: async (person: string): Promise<string> => linkTo(person),
      followOwnProfile: (onProfile: (profile: OwnProfile) => void): Follower => own.follow(onProfile),
      async profileRights(): Promise<ProfileRights> {
        const { canChangeName, canChangeAvatar, presence, profileFields } = features();
        return { canChangeName, canChangeAvatar, canSetCustomStatus: presence || profileFields };
      },
      setDisplayName: (name: string): Promise<void> => fields.run({ field: "displayname", value: name.trim() }),
      setAvatar: (bytes: Uint8Array): Promise<void> => fields.run({ field: "avatar_url", picture: pictureText(bytes) }),
      removeAvatar: (): Promise<void> => fields.run({ field: "avatar_url", value: "" }),

      async readerName(roomId: string): Promise<ReaderName> {
        const member = rooms.memberIn(roomId, userId);
        if (member?.membership !== "join") throw unknownHere("room");
        const { displayName: name } = profileFace(userId, member.event.content);
        return { name, differsFromGlobal: name !== (own.value?.displayName ?? name) };
      },
      /** Without a name the room shows the global one again. */
      async setRoomNickname(roomId: string, name?: string): Promise<void> {
        await nicknames.run(present({ roomId, name: name?.trim() || own.value?.displayName }));
      },
    },
    own,
    close() {
      clearTimeout(timer);
      unfollow();
    },
  };
}
