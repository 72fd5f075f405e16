import { CoreError, reasonOf } from "../../shared/core-error.ts";
import type { NewPicture } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import type { AddFailure, NewGroup } from "../../shared/core-port/rooms.ts";
import { within } from "../../shared/within.ts";
import { CLOSED_CONVERSATION } from "../events/own-data.ts";
import { type Content, record } from "../matrix-event.ts";
import { uploadAvatar } from "../media/avatar-upload.ts";
import { openErrands } from "../session/errands.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { MEGOLM } from "../storage/room-store.ts";
import { showAccountData, takeOwnAccountData, writeRoomData } from "../sync/own-step.ts";
import { unknownHere } from "../unknown-here.ts";
import type { Arrivals } from "./arrivals.ts";
import type { MarkDirect } from "./direct-rooms.ts";
import { GROUP_LIMIT_MS, type Invitation, type Invitations } from "./invitations.ts";
import { knowMembers } from "./inviting.ts";
import type { MakeRoom } from "./making.ts";
import type { membershipOperations } from "./membership.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";

const FAVOURITE = "m.favourite";
const PATIENCE_MS = 5000;

interface Closing {
  readonly roomId: string;
  /** Until when it was read as it was closed; nothing for one that is open. */
  readonly content: Content;
}
interface Pinning {
  readonly roomId: string;
  readonly isPinned: boolean;
}

/** Private rooms of ours are encrypted from their first message on. */
export const ENCRYPTED = { type: "m.room.encryption", state_key: "", content: { algorithm: MEGOLM } };

interface Refused {
  readonly userId: string;
  readonly error: unknown;
}
const failureOf = ({ userId, error }: Refused): AddFailure => ({ userId, message: reasonOf(error) });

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
  make: MakeRoom,
  invitations: Invitations,
  { acceptInvitation }: Pick<ReturnType<typeof membershipOperations>, "acceptInvitation">,
) {
  const { homeserver, rooms, userId: ownId } = context;
  const opening = new Map<string, Promise<string>>();
  /** A group's picture until the group is made: the reader's next try is to be the same group, and not another one. */
  let uploaded: { readonly bytes: Uint8Array; readonly url: string } | undefined;
  const uploadOnce = async ({ bytes }: NewPicture): Promise<string> => {
    if (!uploaded || Buffer.compare(uploaded.bytes, bytes) !== 0) {
      uploaded = { bytes, url: await uploadAvatar(homeserver, bytes) };
    }
    return uploaded.url;
  };

  const closings = openErrands<Closing>(context, "closed-conversations", {
    about: ({ roomId }) => roomId,
    stands: ({ roomId }) => rooms.toldAccountData(rooms.ensure(roomId), CLOSED_CONVERSATION)?.until,
    partOf: ({ roomId }) => ({ roomId, type: CLOSED_CONVERSATION }),
    show: ({ roomId, content }) => showAccountData(context, CLOSED_CONVERSATION, () => content, roomId),
    work: ({ roomId, content }, errand) => writeRoomData(errand.context, roomId, CLOSED_CONVERSATION, content),
  });

  /** Those whose invitation had no answer while the reader waited. They heard of no failure, and would not ask again. */
  const lateInvitations = openErrands<Invitation>(context, "late-invitations", { work: invitations.invite });
  /**
   * Invites as many as can be invited; gives those who can't. Where the homeserver lets the reader invite only some in a
   * time, the others are invited after this has answered. Fails without a homeserver.
   */
  const inviteAll = async (roomId: string, userIds: readonly string[], as: Invitation["as"]): Promise<Refused[]> => {
    const refused: Refused[] = [];
    const unanswered = new Set(userIds);
    const inviteOne = async (userId: string): Promise<void> => {
      try {
        await invitations.invite(present({ roomId, userId, as }));
      } catch (error) {
        refused.push({ userId, error });
      }
      unanswered.delete(userId);
    };
    // All of them are on the disk at once: the app's end is not to leave some out.
    await within(GROUP_LIMIT_MS, Promise.all(userIds.map(inviteOne)));
    const isUnheard = ({ error }: Refused): boolean => error instanceof HomeserverError && error.kind === "Network";
    if (refused[0] && refused.length === userIds.length && refused.every(isUnheard)) throw refused[0].error;
    for (const userId of unanswered) void lateInvitations.runInBackground(present({ roomId, userId, as }));
    return refused;
  };

  const tagsOf = (roomId: string): Content => record(rooms.toldAccountData(rooms.ensure(roomId), "m.tag")?.tags) ?? {};
  const withPin = ({ isPinned }: Pinning, tags: Content): Content => {
    const { [FAVOURITE]: favourite = {}, ...others } = tags;
    return isPinned ? { ...others, [FAVOURITE]: favourite } : others;
  };
  const pinnings = openErrands<Pinning>(context, "pinned-rooms", {
    about: ({ roomId }) => roomId,
    stands: ({ roomId }) => FAVOURITE in tagsOf(roomId),
    partOf: ({ roomId }) => ({ roomId, type: "m.tag" }),
    show: (pinning) =>
      showAccountData(context, "m.tag", ({ tags }) => ({ tags: withPin(pinning, record(tags) ?? {}) }), pinning.roomId),
    async work(pinning, { homeserver }) {
      const { roomId, isPinned } = pinning;
      if (isPinned) await homeserver.setTag(roomId, FAVOURITE, record(tagsOf(roomId)[FAVOURITE]) ?? {});
      else await homeserver.deleteTag(roomId, FAVOURITE);
      takeOwnAccountData(context, "m.tag", { tags: withPin(pinning, tagsOf(roomId)) }, roomId);
    },
  });

  const emptyRooms = openErrands<{ readonly roomId: string }>(context, "empty-rooms", {
    work: async ({ roomId }, { homeserver }) => void (await homeserver.leaveRoom(roomId)),
  });
  /** Conversations whose people could not be invited without a network: the reader's next try is to go on with them. */
  const begun = new Map<string, string>();
  /** Makes it with as many as can be invited. Where nobody can there is none. */
  const create = async (people: readonly string[], more: object): Promise<NewGroup> => {
    const body = {
      preset: "trusted_private_chat",
      visibility: "private",
      is_direct: true,
      initial_state: [ENCRYPTED],
      ...more,
    };
    const key = JSON.stringify({ body, people });
    const group = await book.whileMaking(async () => {
      const earlier = begun.get(key) ?? "";
      const roomId = rooms.room(earlier)?.membership === "join" ? earlier : await make({ body, people });
      begun.set(key, roomId);
      const refused = await inviteAll(roomId, people, people.length > 1 ? "Group" : "Partner");
      begun.delete(key);
      if (refused.length === people.length) {
        await within(PATIENCE_MS, emptyRooms.runInBackground({ roomId }));
        throw refused[0]?.error;
      }
      const invited = people.filter((userId) => refused.every((one) => one.userId !== userId));
      // Whoever has still to be invited belongs to it already.
      if (book.directWith(roomId).length < invited.length) await markDirect(roomId, invited);
      return { roomId, refused: refused.map(failureOf) };
    });
    await arrivals.arrived(group.roomId);
    return group;
  };

  const open = async (userId: string): Promise<string> => {
    // The homeserver refuses that too, with the room made by then.
    if (userId === ownId) throw new CoreError({ kind: "NotAllowed", message: "this is your own account" });
    let known = conversationWith(context, book, userId);
    if (known?.membership === "join" && !rooms.member(known.number, userId)) {
      // Only the reader's own list says that it is with them.
      await knowMembers(context, known.summary.roomId);
      known = conversationWith(context, book, userId);
    }
    if (!known) return (await create([userId], {})).roomId;
    const { roomId } = known.summary;
    if (known.membership === "invite") await acceptInvitation(roomId);
    // It can be read and written in before the homeserver has taken that.
    else if (known.isClosed) void closings.runInBackground({ roomId, content: {} });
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
      await closings.run({ roomId, content: { until: entry.lastActivity } });
    },

    /** Makes it with as many as can be invited. Fails where nobody can. */
    async createGroup(userIds: readonly string[], name: string, picture?: NewPicture): Promise<NewGroup> {
      const people = [...new Set(userIds)].filter((userId) => userId !== ownId);
      const url = picture && (await uploadOnce(picture));
      const avatar = url === undefined ? [] : [{ type: "m.room.avatar", state_key: "", content: { url } }];
      const group = await create(people, {
        ...(name.trim() === "" ? {} : { name: name.trim() }),
        initial_state: [ENCRYPTED, ...avatar],
      });
      uploaded = undefined;
      return group;
    },

    /** Adds as many as can be added; those who can't are answered with the reason. Fails without a homeserver. */
    async addToGroup(roomId: string, userIds: readonly string[]): Promise<readonly AddFailure[]> {
      const refused = await inviteAll(roomId, userIds, book.directWith(roomId).length > 0 ? "Group" : undefined);
      return refused.map(failureOf);
    },

    setRoomPinned: (roomId: string, isPinned: boolean): Promise<void> => pinnings.run({ roomId, isPinned }),
  };
}
