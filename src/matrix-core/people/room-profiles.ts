import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { type Content, text } from "../matrix-event.ts";
import { patiently } from "../rooms/membership.ts";
import { whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeState } from "../sync/own-step.ts";

const log = new Logger("matrix-core/people/room-profiles");

const MEMBER = "m.room.member";
const KEPT = "people/room-profiles";
/** So long after a change the homeserver may still be at it: it writes to one room after another, when it finds the time. */
const OVERWRITING_MS = 3_600_000;
const RETRY_MS = 60_000;

const FIELDS = ["displayname", "avatar_url"] as const;
/** The reader's name and picture, as the profile and the member events of rooms have them. */
type Shown = Readonly<Record<(typeof FIELDS)[number], string>>;

/** What the homeserver does to the rooms after the reader's profile has changed. */
interface Overwriting {
  /** The profile before the change and after it, the newest last. */
  readonly profiles: readonly Shown[];
  /** What single rooms show instead, by their ids, until that is written over and put back. */
  readonly own: Readonly<Record<string, Partial<Shown>>>;
  readonly until: number;
}

/** The reader's names and pictures that only some rooms show. */
export interface RoomProfiles {
  /** Writes how one room shows the reader; what is not given stays as it is. */
  set(roomId: string, change: Content): Promise<void>;
  /** To be called before the profile changes. */
  profileChanges(change: Content): Promise<void>;
  close(): void;
}

/**
 * A homeserver writes a new name or picture of the reader's into every room, also where they have another one. This notes
 * the others before, and puts each back once it was written over.
 */
export function keepRoomProfiles(context: SessionContext): RoomProfiles {
  const { rooms, homeserver, changes, userId, synced, turns, closing } = context;
  let overwriting = rooms.kept<Overwriting>(KEPT);
  let timer: NodeJS.Timeout | undefined;

  const keep = (next: Overwriting | undefined): void => {
    overwriting = next;
    rooms.keep(KEPT, next);
  };
  const setOwn = (roomId: string, shown: Partial<Shown> | undefined): void => {
    if (!overwriting) return;
    const { [roomId]: _, ...others } = overwriting.own;
    keep({ ...overwriting, own: shown ? { ...others, [roomId]: shown } : others });
  };

  const putBack = async (roomId: string): Promise<void> => {
    const { profiles, own } = overwriting ?? {};
    const room = rooms.numberOf(roomId);
    const member = room === undefined ? undefined : rooms.member(room, userId);
    const newest = profiles?.at(-1);
    if (!profiles || !newest || !own?.[roomId]) return;
    if (member?.membership !== "join") return setOwn(roomId, undefined);
    const now = shownOf(member.event.content);
    if (!isSame(now, newest)) {
      // Another device has given the room another name meanwhile, unless the homeserver is still at an earlier change.
      const chosen = differing(now, profiles);
      if (chosen) setOwn(roomId, chosen);
      return;
    }
    await patiently(() =>
      changeState(context, roomId, MEMBER, userId, (content) =>
        isSame(shownOf(content), newest) ? { ...content, ...overwriting?.own[roomId] } : undefined,
      ),
    );
    // After the next change it will be written over once more.
    if (overwriting?.profiles === profiles) setOwn(roomId, undefined);
  };
  const putAllBack = (): Promise<void> =>
    turns.run(KEPT, async () => {
      clearTimeout(timer);
      if (overwriting && overwriting.until < Date.now()) keep(undefined);
      for (const roomId of Object.keys(overwriting?.own ?? {})) {
        if (closing.aborted) return;
        try {
          await putBack(roomId);
        } catch (error) {
          log.debug("the reader's name in a room could not be put back yet", { roomId, error });
          clearTimeout(timer);
          timer = setTimeout(() => void putAllBack(), RETRY_MS).unref();
        }
      }
    });
  void synced.then(putAllBack);
  const unfollow = changes.follow((step) => {
    const isAbout = Object.keys(overwriting?.own ?? {}).some((roomId) =>
      step.rooms.get(roomId)?.state.some(({ type, state_key }) => type === MEMBER && state_key === userId),
    );
    if (isAbout) void putAllBack();
  });

  return {
    set: (roomId, change) =>
      changeState(context, roomId, MEMBER, userId, (member) => {
        if (member.membership !== "join")
          throw new CoreError({ kind: "NotFound", message: "the room is not known here" });
        const content = { ...member, ...change };
        if (overwriting?.own[roomId]) setOwn(roomId, differing(shownOf(content), overwriting.profiles));
        return JSON.stringify(content) === JSON.stringify(member) ? undefined : content;
      }),

    async profileChanges(change) {
      // Whoever has neither a name nor a picture has no profile.
      const now = shownOf(await homeserver.profile(userId).catch(whereRefused(["NotFound"], () => ({}))));
      const earlier = overwriting && overwriting.until > Date.now() ? overwriting : undefined;
      const profiles = [...(earlier?.profiles ?? []), now, shownOf({ ...now, ...change })];
      const own: Record<string, Partial<Shown>> = {};
      for (const room of rooms.roomsOf(userId)) {
        const roomId = rooms.idOf(room) ?? "";
        const shown = differing(shownOf(rooms.member(room, userId)?.event.content ?? {}), profiles);
        const known = shown ?? earlier?.own[roomId];
        if (known) own[roomId] = known;
      }
      keep({ profiles, own, until: Date.now() + OVERWRITING_MS });
    },

    close() {
      clearTimeout(timer);
      unfollow();
    },
  };
}

const shownOf = (content: Content): Shown => ({
  displayname: text(content.displayname) ?? "",
  avatar_url: text(content.avatar_url) ?? "",
});

const isSame = (one: Shown, other: Shown): boolean => FIELDS.every((field) => one[field] === other[field]);

/** What a room shows that no profile had; none when it is all the same. No room shows nothing on purpose. */
function differing(shown: Shown, profiles: readonly Shown[]): Partial<Shown> | undefined {
  const fields = FIELDS.filter((field) => shown[field] && profiles.every((one) => one[field] !== shown[field]));
  return fields.length === 0 ? undefined : Object.fromEntries(fields.map((field) => [field, shown[field]]));
}
