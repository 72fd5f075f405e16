import { reasonOf } from "../../shared/core-error.ts";
import type { NewPicture } from "../../shared/core-port/people.ts";
import type { AddFailure } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { record } from "../matrix-event.ts";
import { uploadAvatar } from "../media/avatar-upload.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { patiently } from "../session/patiently.ts";
import type { SessionContext } from "../session/session-context.ts";
import { MEGOLM, type StoredRoom } from "../storage/room-store.ts";
import { takeOwnAccountData } from "../sync/own-step.ts";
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

export function directMessageOperations(
  context: SessionContext,
  book: RoomBook,
  arrivals: Arrivals,
  markDirect: MarkDirect,
  { acceptInvitation }: Pick<ReturnType<typeof membershipOperations>, "acceptInvitation">,
) {
  const { homeserver, rooms, userId: ownId } = context;
  const opening = new Map<string, Promise<string>>();

  const setClosed = async (entry: RoomEntry, content: object): Promise<void> => {
    const roomId = entry.summary.roomId;
    await homeserver.setRoomAccountData(roomId, CLOSED_CONVERSATION, content);
    takeOwnAccountData(context, CLOSED_CONVERSATION, { ...content }, roomId);
  };

  const isPresent = (room: number, userId: string): boolean => {
    const membership = rooms.member(room, userId)?.membership;
    return membership === undefined || membership === "join" || membership === "invite";
  };

  /** The conversation in which something was said last, where there are several. */
  const conversationWith = (userId: string): RoomEntry | undefined => {
    let latest: RoomEntry | undefined;
    for (const entry of book.entries.values()) {
      const { summary, lastActivity } = entry;
      if (!summary.isDm || summary.isGroupDm || summary.partnerId !== userId || entry.isReplaced) continue;
      // A joined one goes before an invitation.
      if (entry.membership === "invite" ? latest !== undefined : !isPresent(entry.number, userId)) continue;
      if (latest?.membership === "join" && latest.lastActivity >= lastActivity) continue;
      latest = entry;
    }
    return latest;
  };

  /**
   * A homeserver that refuses an invitation has made the room by then. It is the one that no list has yet and that these
   * people would lead together. Whoever was invited before the refusal could not be uninvited: their room stays.
   */
  const leaveHalfMade = async (userIds: readonly string[]): Promise<void> => {
    const leaders = String([...userIds, ownId].sort());
    const isHalfMade = ({ roomId, number }: StoredRoom): boolean =>
      !book.entries.has(roomId) && String(Object.keys(ownLevels(powersIn(rooms, number))).sort()) === leaders;
    const halfMade = () => rooms.rooms("join").find(isHalfMade);
    await arrivals.until(() => halfMade() !== undefined, HALF_MADE_LIMIT_MS);
    const { roomId } = halfMade() ?? {};
    if (roomId !== undefined && (await homeserver.members(roomId)).length === 1) await homeserver.leaveRoom(roomId);
  };

  const create = async (userIds: readonly string[], more: object): Promise<string> => {
    const roomId = await book.whileMaking(async () => {
      const making = homeserver.createRoom({
        preset: "trusted_private_chat",
        visibility: "private",
        is_direct: true,
        invite: userIds,
        initial_state: [ENCRYPTED],
        ...more,
      });
      const { room_id } = await making.catch(async (error: unknown) => {
        if (error instanceof HomeserverError && error.status !== undefined && error.kind !== "RateLimited") {
          await leaveHalfMade(userIds).catch((cause: unknown) => log.warn("a half-made room stays", { error: cause }));
        }
        throw error;
      });
      await markDirect(room_id, userIds);
      // It bears the names of the invited, of whom the homeserver tells last.
      await arrivals.until(() => {
        const room = rooms.numberOf(room_id);
        return room !== undefined && userIds.every((userId) => rooms.member(room, userId));
      });
      return room_id;
    });
    await arrivals.arrived(roomId);
    return roomId;
  };

  const open = async (userId: string): Promise<string> => {
    const known = conversationWith(userId);
    if (!known) return create([userId], {});
    const { roomId } = known.summary;
    if (known.membership === "invite") await acceptInvitation(roomId);
    else if (known.isClosed) await setClosed(known, {});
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

    async createGroup(userIds: readonly string[], name: string, picture?: NewPicture): Promise<string> {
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
      const added: string[] = [];
      const failures: AddFailure[] = [];
      for (const [index, userId] of userIds.entries()) {
        try {
          await patiently(() => homeserver.invite(roomId, userId));
          added.push(userId);
        } catch (error) {
          const isOut = error instanceof HomeserverError && error.kind === "Network";
          if (isOut && index === 0) throw error;
          // Nobody else can be added then, and each try may take a minute.
          const refused = isOut ? userIds.slice(index) : [userId];
          failures.push(...refused.map((each) => ({ userId: each, message: reasonOf(error) })));
          if (isOut) break;
        }
      }
      if (added.length > 0 && book.directWith(roomId).length > 0) await markDirect(roomId, added);
      return failures;
    },

    async setRoomPinned(roomId: string, pinned: boolean): Promise<void> {
      const room = rooms.numberOf(roomId) ?? -1;
      const tags = () => record(rooms.accountData(room, "m.tag")?.tags) ?? {};
      const favourite = record(tags()[FAVOURITE]) ?? {};
      if (pinned) await homeserver.setTag(roomId, FAVOURITE, favourite);
      else await homeserver.deleteTag(roomId, FAVOURITE);
      const { [FAVOURITE]: _, ...others } = tags();
      takeOwnAccountData(context, "m.tag", { tags: pinned ? { ...others, [FAVOURITE]: favourite } : others }, roomId);
    },
  };
}
