import { Logger } from "../../shared/log.ts";
import { backgroundWork, forEachOf } from "../background-work.ts";
import { type Content, text } from "../matrix-event.ts";
import { whereRefused, whereRefusedForGood } from "../session/homeserver-error.ts";
import { type SessionContext, type WritingContext, writing } from "../session/session-context.ts";
import { changeState } from "../sync/own-step.ts";
import { unknownHere } from "../unknown-here.ts";

const log = new Logger("matrix-core/people/room-profiles");

const MEMBER = "m.room.member";
const KEPT = "people/room-profiles";
/** So long after a change the homeserver may still be at it: it writes to one room after another, when it finds the time. */
const OVERWRITING_MS = 3_600_000;

const FIELDS = ["displayname", "avatar_url"] as const;
/** The reader's name and picture, as the profile and the member events of rooms have them. */
type Shown = Readonly<Record<(typeof FIELDS)[number], string>>;

/** What the homeserver does to the rooms after the reader's profile has changed. */
interface Overwriting {
  /** The profile that the rooms get. */
  readonly profile: Shown;
  /** Those before it, which some rooms may still show. */
  readonly former: readonly Shown[];
  /** What single rooms show instead, by their ids, until that is written over and put back. */
  readonly own: Readonly<Record<string, Partial<Shown>>>;
  readonly until: number;
}

/**
 * The reader's names and pictures that only some rooms show. A homeserver writes a new name or picture of theirs into every
 * room, also where they have another one. This notes the others before, and puts each back once it was written over.
 */
export function keepRoomProfiles(context: SessionContext) {
  const { rooms, homeserver, changes, userId, synced, closing } = context;
  /** What nobody has asked for. */
  const quietly = writing(context, true);
  let overwriting = rooms.kept<Overwriting>(KEPT);

  const keep = (next: Overwriting | undefined): void => {
    overwriting = next;
    rooms.keep(KEPT, next);
  };
  const underWay = (): Overwriting | undefined =>
    overwriting && overwriting.until > Date.now() ? overwriting : undefined;
  const setOwn = (roomId: string, shown: Partial<Shown> | undefined): void => {
    if (!overwriting) return;
    const { [roomId]: _, ...others } = overwriting.own;
    keep({ ...overwriting, own: shown ? { ...others, [roomId]: shown } : others });
  };

  const putBack = async (roomId: string): Promise<void> => {
    const now = underWay();
    const member = rooms.memberIn(roomId, userId);
    if (!now?.own[roomId]) return;
    if (member?.membership !== "join") return setOwn(roomId, undefined);
    const shown = shownOf(member.event.content);
    if (!isSame(shown, now.profile)) {
      // Another device has given the room another name meanwhile, unless the homeserver is still at an earlier change.
      const chosen = differing(shown, now);
      if (chosen) setOwn(roomId, chosen);
      return;
    }
    await changeState(quietly, roomId, MEMBER, userId, (content) =>
      isSame(shownOf(content), now.profile) ? { ...content, ...overwriting?.own[roomId] } : undefined,
    );
    // After the next change it will be written over once more.
    if (overwriting?.profile === now.profile) setOwn(roomId, undefined);
  };
  const putAllBack = backgroundWork("putting the reader's names in rooms back", closing, async () => {
    if (overwriting && !underWay()) keep(undefined);
    await forEachOf(Object.keys(overwriting?.own ?? {}), closing, (roomId) =>
      putBack(roomId).catch(
        whereRefusedForGood((error) => {
          log.debug("a room did not take the reader's own name back", { roomId, error });
          setOwn(roomId, undefined);
        }),
      ),
    );
  });
  void synced.then(putAllBack);
  const unfollow = changes.follow((step) => {
    const isAbout = Object.keys(overwriting?.own ?? {}).some((roomId) =>
      step.rooms.get(roomId)?.state.some(({ type, state_key }) => type === MEMBER && state_key === userId),
    );
    if (isAbout) putAllBack();
  });

  return {
    /** Writes how one room shows the reader, by an errand where they asked for it. What is not given stays as it is. */
    async set(roomId: string, change: Content, by: WritingContext = quietly): Promise<void> {
      let profile: Shown | undefined;
      let content: Content = {};
      await changeState(by, roomId, MEMBER, userId, (member) => {
        if (member.membership !== "join") throw unknownHere("room");
        content = { ...member, ...change };
        const now = underWay();
        profile = now?.profile;
        // The homeserver has been here, or is yet to come.
        const isWrittenOver = !now || isSame(shownOf(member), now.profile);
        setOwn(roomId, isWrittenOver ? undefined : differing(shownOf(content), now));
        return JSON.stringify(content) === JSON.stringify(member) ? undefined : content;
      });
      const later = underWay();
      if (!later || later.profile === profile) return;
      // The profile has changed while this waited for the homeserver, which is yet to write over it, or has just done so.
      setOwn(roomId, differing(shownOf(content), later));
      putAllBack();
    },

    /** What a room shows of the reader instead of their profile; nothing where it shows that. */
    ownIn(roomId: string, profile: Content): Content | undefined {
      const member = rooms.memberIn(roomId, userId);
      return differing(shownOf(member?.event.content ?? {}), underWay() ?? { profile: shownOf(profile), former: [] });
    },

    /** To be called before the profile changes. */
    async profileChanges(change: Content): Promise<void> {
      // Whoever has neither a name nor a picture has no profile.
      const before = shownOf(await homeserver.profile(userId).catch(whereRefused(["NotFound"], () => ({}))));
      const earlier = underWay();
      const profiles = {
        profile: shownOf({ ...before, ...change }),
        former: earlier ? [before, earlier.profile, ...earlier.former] : [before],
      };
      const own: Record<string, Partial<Shown>> = {};
      for (const room of rooms.roomsOf(userId)) {
        const roomId = rooms.idOf(room) ?? "";
        const shown = shownOf(rooms.member(room, userId)?.event.content ?? {});
        // What was written over a moment ago is yet to be put back.
        const chosen = differing(shown, profiles) ?? differing(shownOf(earlier?.own[roomId] ?? {}), profiles);
        if (chosen) own[roomId] = chosen;
      }
      keep({ ...profiles, own, until: Date.now() + OVERWRITING_MS });
    },

    close: unfollow,
  };
}

export type RoomProfiles = ReturnType<typeof keepRoomProfiles>;

const shownOf = (content: Content): Shown => ({
  displayname: text(content.displayname) ?? "",
  avatar_url: text(content.avatar_url) ?? "",
});

const isSame = (one: Shown, other: Shown): boolean => FIELDS.every((field) => one[field] === other[field]);

/** What a room shows that no profile had; none when it is all the same. No room shows nothing on purpose. */
function differing(
  shown: Shown,
  { profile, former }: Pick<Overwriting, "profile" | "former">,
): Partial<Shown> | undefined {
  const isOwn = (field: keyof Shown): boolean =>
    shown[field] !== "" && [profile, ...former].every((one) => one[field] !== shown[field]);
  const fields = FIELDS.filter(isOwn);
  return fields.length === 0 ? undefined : Object.fromEntries(fields.map((field) => [field, shown[field]]));
}
