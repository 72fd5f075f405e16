import { CoreError, reasonOf } from "../../shared/core-error.ts";
import type { NewPicture } from "../../shared/core-port/people.ts";
import type { AddFailure, NewGroup } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { type Content, record } from "../matrix-event.ts";
import { uploadAvatar } from "../media/avatar-upload.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { MEGOLM, type StoredRoom } from "../storage/room-store.ts";
import { showMeanwhile, takeOwnAccountData } from "../sync/own-step.ts";
import { unknownHere } from "../unknown-here.ts";
import type { MarkDirect } from "./direct-rooms.ts";
import type { Arrivals, membershipOperations } from "./membership.ts";
import { CLOSED_CONVERSATION } from "./own-data.ts";
import { ownLevels, powersIn } from "./power-levels.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";

const log = new Logger("matrix-core/rooms/direct-messages");

const FAVOURITE = "m.favourite";
/** How long a refused conversation waits for the sync to tell of what there is of it. */
const HALF_MADE_LIMIT_MS = 2000;

/** Private rooms of ours are encrypted from their first message on. */
export const ENCRYPTED = { type: "m.room.encryption", state_key: "", content: { algorithm: MEGOLM } };

const noteHalfMade = (error: unknown): void => log.warn("a half-made room stays", { error });

/** The conversation with a person in which something was said last, where there are several; none where they have left. */
export function conversationWith(
  { rooms }: Pick<SessionContext, "rooms">,
  book: Pick<RoomBook, "entries">,
  userId: string,
): RoomEntry | undefined {
  const isPresent = (room: number): boolean => {
    const membership = rooms.member(room, userId)?.membership;
    return membership === undefined || membership === "join" || membership === "invite";
  };
  let latest: RoomEntry | undefined;
  for (const entry of book.entries.values()) {
    const { summary, lastActivity } = entry;
    if (!summary.isDm || summary.isGroupDm || summary.partnerId !== userId || entry.isReplaced) continue;
    // A joined one goes before an invitation.
    if (entry.membership === "invite" ? latest !== undefined : !isPresent(entry.number)) continue;
    if (latest?.membership === "join" && latest.lastActivity >= lastActivity) continue;
    latest = entry;
  }
  return latest;
}

export function directMessageOperations(
  context: SessionContext,
  book: RoomBook,
  arrivals: Arrivals,
  markDirect: MarkDirect,
  { acceptInvitation }: Pick<ReturnType<typeof membershipOperations>, "acceptInvitation">,
) {
  const { homeserver, rooms, turns, userId: ownId } = context;
  const opening = new Map<string, Promise<string>>();

  const setClosed = ({ summary: { roomId } }: RoomEntry, content: Content): Promise<void> => {
    const write = (): Promise<void> =>
      turns.run(`${CLOSED_CONVERSATION} ${roomId}`, async () => {
        await homeserver.setRoomAccountData(roomId, CLOSED_CONVERSATION, content);
        takeOwnAccountData(context, CLOSED_CONVERSATION, content, roomId);
      });
    return showMeanwhile(context, CLOSED_CONVERSATION, () => content, write, roomId);
  };

  /** Invites as many as can be invited; gives those who can't, with the reason. Fails without a homeserver. */
  const inviteAll = async (roomId: string, userIds: readonly string[]): Promise<readonly AddFailure[]> => {
    const failures: AddFailure[] = [];
    for (const [index, userId] of userIds.entries()) {
      try {
        await homeserver.invite(roomId, userId);
      } catch (error) {
        const isOut = error instanceof HomeserverError && error.kind === "Network";
        if (isOut && index === 0) throw error;
        // Nobody else can be invited then, and each try may take a minute.
        const refused = isOut ? userIds.slice(index) : [userId];
        failures.push(...refused.map((each) => ({ userId: each, message: reasonOf(error) })));
        if (isOut) break;
      }
    }
    return failures;
  };

  /**
   * A homeserver that refuses an invitation has made the room by then, and invited those who came before. It is the room
   * that no list has yet and that these people would lead together.
   */
  const halfMadeWith = async (userIds: readonly string[]): Promise<string | undefined> => {
    const leaders = String([...userIds, ownId].sort());
    const isHalfMade = ({ roomId, number }: StoredRoom): boolean =>
      !book.entries.has(roomId) && String(Object.keys(ownLevels(powersIn(rooms, number))).sort()) === leaders;
    const halfMade = () => rooms.rooms("join").find(isHalfMade);
    await arrivals.until(() => halfMade() !== undefined, HALF_MADE_LIMIT_MS);
    return halfMade()?.roomId;
  };

  /** Invites the others to a half-made room. Where nobody can be invited it is left, and there is no group. */
  const finish = async (userIds: readonly string[]): Promise<NewGroup | undefined> => {
    const roomId = await halfMadeWith(userIds);
    if (roomId === undefined) return undefined;
    const members = new Set((await homeserver.members(roomId)).map((member) => member.state_key));
    const missing = userIds.filter((userId) => !members.has(userId));
    const refused = await inviteAll(roomId, missing);
    if (refused.length < userIds.length) return { roomId, refused };
    await homeserver.leaveRoom(roomId);
    return undefined;
  };

  const create = async (userIds: readonly string[], more: object): Promise<NewGroup> => {
    const group = await book.whileMaking(async () => {
      const making = homeserver.createRoom({
        preset: "trusted_private_chat",
        visibility: "private",
        is_direct: true,
        invite: userIds,
        initial_state: [ENCRYPTED],
        ...more,
      });
      const made = await making.then(
        ({ room_id }): NewGroup => ({ roomId: room_id, refused: [] }),
        async (error: unknown) => {
          const mayBeHalfMade =
            error instanceof HomeserverError && error.status !== undefined && error.kind !== "RateLimited";
          const group = mayBeHalfMade && (await finish(userIds).catch(noteHalfMade));
          if (group) return group;
          throw error;
        },
      );
      const { roomId, refused } = made;
      const invited = userIds.filter((userId) => refused.every((failure) => failure.userId !== userId));
      await markDirect(roomId, invited);
      // It bears the names of the invited, of whom the homeserver tells last.
      await arrivals.until(() => {
        const room = rooms.numberOf(roomId);
        return room !== undefined && invited.every((userId) => rooms.member(room, userId));
      });
      return made;
    });
    await arrivals.arrived(group.roomId);
    return group;
  };

  const open = async (userId: string): Promise<string> => {
    // The homeserver refuses that too, with the room made by then.
    if (userId === ownId) throw new CoreError({ kind: "NotAllowed", message: "this is your own account" });
    const known = conversationWith(context, book, userId);
    if (!known) return (await create([userId], {})).roomId;
    const { roomId } = known.summary;
    if (known.membership === "invite") await acceptInvitation(roomId);
    // It can be read and written in before the homeserver has taken that.
    else if (known.isClosed) {
      setClosed(known, {}).catch((error) => log.warn("an opened conversation stays closed", { roomId, error }));
    }
    return roomId;
  };

  return {
    /** One room, however often it is asked for at once. */
    openDirectMessage(userId: string): Promise<string> {
      let running = opening.get(userId);
      if (!running) {
        running = open(userId).finally(() => opening.delete(userId));
        opening.set(userId, running);
      }
      return running;
    },

    async closeDirectMessage(roomId: string): Promise<void> {
      const entry = book.entries.get(roomId);
      if (!entry?.summary.isDm) throw unknownHere("conversation");
      await setClosed(entry, { until: entry.lastActivity });
    },

    /** Makes it with as many as can be invited. Fails where nobody can. */
    async createGroup(userIds: readonly string[], name: string, picture?: NewPicture): Promise<NewGroup> {
      const people = [...new Set(userIds)].filter((userId) => userId !== ownId);
      const url = picture && (await uploadAvatar(homeserver, picture.bytes));
      const avatar = url === undefined ? [] : [{ type: "m.room.avatar", state_key: "", content: { url } }];
      return create(people, {
        ...(name.trim() === "" ? {} : { name: name.trim() }),
        initial_state: [ENCRYPTED, ...avatar],
      });
    },

    /** Adds as many as can be added; those who can't are answered with the reason. Fails without a homeserver. */
    async addToGroup(roomId: string, userIds: readonly string[]): Promise<readonly AddFailure[]> {
      const failures = await inviteAll(roomId, userIds);
      const added = userIds.filter((userId) => failures.every((failure) => failure.userId !== userId));
      if (added.length > 0 && book.directWith(roomId).length > 0) await markDirect(roomId, added);
      return failures;
    },

    setRoomPinned(roomId: string, pinned: boolean): Promise<void> {
      const tagged = (content: Content): Content => {
        const { [FAVOURITE]: favourite = {}, ...others } = record(content.tags) ?? {};
        return { tags: pinned ? { ...others, [FAVOURITE]: favourite } : others };
      };
      const told = (): Content => rooms.toldAccountData(rooms.ensure(roomId), "m.tag") ?? {};
      const write = (): Promise<void> =>
        turns.run(`m.tag ${roomId}`, async () => {
          const favourite = record(record(told().tags)?.[FAVOURITE]) ?? {};
          if (pinned) await homeserver.setTag(roomId, FAVOURITE, favourite);
          else await homeserver.deleteTag(roomId, FAVOURITE);
          takeOwnAccountData(context, "m.tag", tagged(told()), roomId);
        });
      return showMeanwhile(context, "m.tag", tagged, write, roomId);
    },
  };
}
