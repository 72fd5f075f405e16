import { CoreError, reasonOf } from "../../shared/core-error.ts";
import type { NewPicture } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import type { AddFailure, NewGroup } from "../../shared/core-port/rooms.ts";
import { within } from "../../shared/within.ts";
import { CLOSED_CONVERSATION } from "../events/own-data.ts";
import { type Content, record } from "../matrix-event.ts";
import { pictureText } from "../media/avatar-upload.ts";
import { openErrands } from "../session/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import { MEGOLM } from "../storage/room-store.ts";
import { showAccountData, takeOwnAccountData, writeRoomData } from "../sync/own-step.ts";
import { unknownHere } from "../unknown-here.ts";
import type { Arrivals } from "./arrivals.ts";
import type { MarkDirect } from "./direct-rooms.ts";
import type { Invitations, Refused } from "./invitations.ts";
import { knowMembers } from "./inviting.ts";
import type { MakeRoom } from "./making.ts";
import type { membershipOperations } from "./membership.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";
import { isOut } from "./standing.ts";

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

const failureOf = ({ userId, error }: Refused): AddFailure => ({ userId, message: reasonOf(error) });

/** The conversation with a person in which something was said last, where there are several; none where they have left. */
export function conversationWith(
  { rooms }: Pick<SessionContext, "rooms">,
  book: Pick<RoomBook, "entries">,
  userId: string,
): RoomEntry | undefined {
  const hasLeft = (room: number): boolean => isOut(rooms.member(room, userId)?.membership);
  let latest: RoomEntry | undefined;
  for (const entry of book.entries.values()) {
    const { summary, lastActivity } = entry;
    if (!summary.isDm || summary.isGroupDm || summary.partnerId !== userId || entry.isReplaced) continue;
    // A joined one goes before an invitation.
    if (entry.membership === "invite" ? latest !== undefined : hasLeft(entry.number)) continue;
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
  const { rooms, encryption, userId: ownId } = context;
  const opening = new Map<string, Promise<string>>();

  const closings = openErrands<Closing>(context, "closed-conversations", {
    about: ({ roomId }) => roomId,
    stands: ({ roomId }) => rooms.toldAccountData(rooms.ensure(roomId), CLOSED_CONVERSATION)?.until,
    partOf: ({ roomId, content }) => ({ roomId, type: CLOSED_CONVERSATION, change: () => content }),
    show: ({ roomId, content }) => showAccountData(context, CLOSED_CONVERSATION, () => content, roomId),
    work: ({ roomId, content }, errand) => writeRoomData(errand.context, roomId, CLOSED_CONVERSATION, content),
  });

  const tagsOf = (roomId: string): Content => record(rooms.toldAccountData(rooms.ensure(roomId), "m.tag")?.tags) ?? {};
  const withPin = ({ isPinned }: Pinning, tags: Content): Content => {
    const { [FAVOURITE]: favourite = {}, ...others } = tags;
    return isPinned ? { ...others, [FAVOURITE]: favourite } : others;
  };
  const changing =
    (pinning: Pinning) =>
    ({ tags }: Content): Content => ({ tags: withPin(pinning, record(tags) ?? {}) });
  const pinnings = openErrands<Pinning>(context, "pinned-rooms", {
    about: ({ roomId }) => roomId,
    stands: ({ roomId }) => FAVOURITE in tagsOf(roomId),
    partOf: (pinning) => ({ roomId: pinning.roomId, type: "m.tag", change: changing(pinning) }),
    show: (pinning) => showAccountData(context, "m.tag", changing(pinning), pinning.roomId),
    async work(pinning, { homeserver }) {
      const { roomId, isPinned } = pinning;
      if (isPinned) await homeserver.setTag(roomId, FAVOURITE, record(tagsOf(roomId)[FAVOURITE]) ?? {});
      else await homeserver.deleteTag(roomId, FAVOURITE);
      takeOwnAccountData(context, "m.tag", { tags: withPin(pinning, tagsOf(roomId)) }, roomId);
    },
  });

  const emptyRooms = openErrands<{ readonly roomId: string }>(context, "empty-rooms", {
    async work({ roomId }, { homeserver }) {
      await homeserver.leaveRoom(roomId);
      await arrivals.until(() => rooms.room(roomId)?.membership !== "join");
    },
  });
  /** Conversations whose people could not be invited without a network: the reader's next try is to go on with them. */
  const begun = new Map<string, string>();
  /** Makes it with as many as can be invited, or goes on with one that was made. Where nobody can there is none. */
  const create = async (
    people: readonly string[],
    { name = "", picture, madeId = "" }: { name?: string; picture?: string | undefined; madeId?: string | undefined },
  ): Promise<NewGroup> => {
    const body = {
      preset: "trusted_private_chat",
      visibility: "private",
      is_direct: true,
      initial_state: [ENCRYPTED],
      ...(name.trim() === "" ? {} : { name: name.trim() }),
    };
    const making = present({ body, people, picture });
    const key = JSON.stringify(making);
    const group = await book.whileMaking(async () => {
      const earlier = begun.get(key) ?? madeId;
      // It may be on its way to be given up, as nobody could be invited.
      await emptyRooms.drop(({ roomId }) => roomId === earlier);
      const roomId = rooms.room(earlier)?.membership === "join" ? earlier : await make(making);
      begun.set(key, roomId);
      const refused = await invitations.inviteAll(roomId, people, people.length > 1 ? "Group" : "Partner");
      begun.delete(key);
      if (refused.length === people.length) {
        await within(PATIENCE_MS, emptyRooms.runInBackground({ roomId }));
        throw refused[0]?.error;
      }
      const invited = people.filter((userId) => refused.every((one) => one.userId !== userId));
      // Whoever has still to be invited belongs to it already.
      if (book.directWith(roomId).length < invited.length) markDirect(roomId, invited);
      return { roomId, refused: refused.map(failureOf) };
    });
    await arrivals.arrived(group.roomId);
    // Whoever makes it writes next.
    void encryption.prepare(group.roomId);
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
    if (!known) return (await create([userId], { madeId: invitations.conversationFor(userId) })).roomId;
    const { roomId } = known.summary;
    if (known.membership === "invite") await acceptInvitation(roomId);
    // It can be read and written in before the homeserver has taken that.
    else if (known.isClosed) void closings.runInBackground({ roomId, content: {} });
    return roomId;
  };

  return {
    /** One room, however often it is asked for at once. */
    openDirectMessage(userId: string): Promise<string> {
      const running = opening.get(userId) ?? open(userId).finally(() => opening.delete(userId));
      opening.set(userId, running);
      return running;
    },

    async closeDirectMessage(roomId: string): Promise<void> {
      const entry = book.entries.get(roomId);
      if (!entry?.summary.isDm) throw unknownHere("conversation");
      await closings.run({ roomId, content: { until: entry.lastActivity } });
    },

    /** Makes it with as many as can be invited. Fails where nobody can. */
    createGroup(userIds: readonly string[], name: string, picture?: NewPicture): Promise<NewGroup> {
      const people = [...new Set(userIds)].filter((userId) => userId !== ownId);
      return create(people, { name, picture: picture && pictureText(picture.bytes) });
    },

    /** Adds as many as can be added; those who can't are answered with the reason. Fails without a homeserver. */
    async addToGroup(roomId: string, userIds: readonly string[]): Promise<readonly AddFailure[]> {
      const refused = await invitations.inviteAll(
        roomId,
        userIds,
        book.directWith(roomId).length > 0 ? "Group" : undefined,
      );
      return refused.map(failureOf);
    },

    setRoomPinned: (roomId: string, isPinned: boolean): Promise<void> => pinnings.run({ roomId, isPinned }),
  };
}
