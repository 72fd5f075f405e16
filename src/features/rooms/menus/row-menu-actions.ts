/*
 * Turns the entries of a row's menu into work on its room. rowMenuActions takes what it needs as
 * one place and returns callbacks bound to that room, with those about the other person made by
 * partnerActions. Some callbacks send requests to the core, others open something through the room
 * requests or hand over to the caller. The asynchronous ones are started without being awaited, so
 * their failures have to be caught further down and told by toast; send does this for marking as
 * read, muting and unmuting.
 */
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import type { DialogLayerHandle } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { copyOrSay, copyUserId } from "../../../common/controls/menus/clipboard-copy.ts";
import { partnerFaceOf } from "../../../common/controls/people/partner-face.ts";
import { ignoreAfterAsking, unignoreAfterAsking } from "../../../common/controls/person-menus/ignore-actions.ts";
import { inviteToSpace, type OfferedSpace } from "../../../common/controls/person-menus/invite-to-space.ts";
import { askAndLeave } from "../../../common/controls/room-menus/leaving.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { setRoomMode } from "../../../common/controls/room-menus/use-room-mode.ts";
import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { System } from "../../../common/core/system.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { RoomMode } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import { closeConversation } from "./close-conversation.ts";
import { type MuteDuration, muteEndOf } from "./mute-durations.ts";
import { pinRoom } from "./pin-room.ts";

const logger = new Logger("features/rooms/menus/row-menu-actions");

/** What the menu of a row acts on and through. */
export interface RowMenuPlace {
  readonly core: Core;
  readonly chosenPlace: ChosenPlaceStore;
  readonly system: Pick<System, "copyText">;
  /**
   * Gives milliseconds since the epoch, to which muteEndOf adds the length of a mute.
   */
  readonly clock: () => number;
  readonly requests: RoomRequests;
  /**
   * Leaving a group is handed to the caller, whereas leaveRoom below carries out the leaving of a
   * channel.
   */
  readonly onLeaveGroup: (room: RoomSummary) => void;
  readonly room: RoomSummary;
  /** The box of the row, beside which a profile opens. */
  readonly row: TargetBox;
  readonly dialogs: DialogLayerHandle;
  readonly toast: ShowToast;
}

/** What the entries of a row's menu do. None fails, and those about a partner do nothing without one. */
export interface RowMenuActions {
  readonly setMode: (mode: RoomMode | undefined) => void;
  readonly markRead: () => void;
  readonly mute: (duration: MuteDuration) => void;
  readonly unmute: () => void;
  readonly changeNickname: () => void;
  readonly invite: () => void;
  readonly editChannel: () => void;
  readonly copyLink: () => void;
  readonly leave: () => void;
  readonly pin: () => void;
  readonly unpin: () => void;
  readonly closeDm: () => void;
  readonly copyChannelId: () => void;
  readonly invites: () => void;
  readonly editGroup: () => void;
  readonly leaveGroup: () => void;
  readonly profile: () => void;
  readonly inviteToServer: (space: OfferedSpace) => void;
  readonly ignore: () => void;
  readonly unignore: () => void;
  readonly copyUserId: () => void;
}

export function rowMenuActions(place: RowMenuPlace): RowMenuActions {
  const { core, chosenPlace, system, clock, requests, room, toast } = place;
  const { roomId } = room;
  // The void marks promises that nobody awaits. A rejection in one would go unhandled, so a
  // function called behind it must deal with its own errors.
  return {
    setMode: (mode) => void setRoomMode(core, toast, roomId, mode),
    markRead: () => void send(toast, () => core.markRead(roomId), "marked as read"),
    // The clock is read when the entry is chosen, not when the menu is built. OneHour chosen at
    // 1,000 ms gives an end of 3,601,000; Forever gives undefined.
    mute: (duration) => void send(toast, () => core.muteUntil(roomId, muteEndOf(duration, clock())), "muted"),
    unmute: () => void send(toast, () => core.unmute(roomId), "unmuted"),
    changeNickname: () => requests.changeNickname(roomId),
    invite: () => requests.inviteToRoom(room),
    editChannel: () => requests.openSettings(roomId),
    // The link is passed as a function, so the core is asked for it only on this choice, and a
    // refused request ends in the same toast as a failed copy.
    copyLink: () => void copyOrSay(system, toast, () => core.roomLink(roomId), "The room's link could not be copied."),
    leave: () => void leaveRoom(place),
    pin: () => void pinRoom(core, toast, roomId, true),
    unpin: () => void pinRoom(core, toast, roomId, false),
    closeDm: () => void closeConversation(core, chosenPlace, toast, roomId),
    copyChannelId: () => void copyOrSay(system, toast, roomId, "The channel ID could not be copied."),
    invites: () => requests.inviteToGroup(roomId),
    editGroup: () => requests.editGroup(roomId),
    leaveGroup: () => place.onLeaveGroup(room),
    ...partnerActions(place, partnerFaceOf(room)),
  };
}

type PartnerActions = Pick<RowMenuActions, "profile" | "inviteToServer" | "ignore" | "unignore" | "copyUserId">;

/**
 * The partner is settled when the actions are made. Without one these callbacks still exist but do
 * nothing, so the caller can bind them without a check.
 */
function partnerActions(place: RowMenuPlace, partner: PersonFace | undefined): PartnerActions {
  const { core, system, requests, room, row, dialogs, toast } = place;
  const withPartner = (act: (partner: PersonFace) => unknown) => () => {
    if (partner) act(partner);
  };
  return {
    profile: withPartner((person) => requests.openProfile(person, room.roomId, row)),
    // This action has an argument, which the callbacks from withPartner do not take; so one is
    // made around the given space and called at once.
    inviteToServer: (space) => withPartner((person) => inviteToSpace({ core }, toast, person, space))(),
    ignore: withPartner((person) => ignoreAfterAsking(core, dialogs, toast, person)),
    unignore: withPartner((person) => unignoreAfterAsking(core, dialogs, toast, person)),
    copyUserId: withPartner(({ userId }) => copyUserId(system, toast, userId)),
  };
}

/**
 * The request comes as a function so that an error thrown while starting it is caught too. The
 * last argument completes the sentence: "muted" gives "The conversation could not be muted." The
 * toast leaves out the reason, which goes to the log.
 */
async function send(toast: ShowToast, request: () => Promise<void>, wanted: string): Promise<void> {
  try {
    await request();
  } catch (error) {
    const failed = `The conversation could not be ${wanted}.`;
    logger.warn("a room's menu could not do what was asked", { failed, error });
    toast({ kind: "Failure", text: failed });
  }
}

/** Leaves a channel after asking, and moves on from it. */
async function leaveRoom({ core, chosenPlace, room, dialogs, toast }: RowMenuPlace): Promise<void> {
  const { roomId, displayName: name } = room;
  // The reader moves on only on a true result, so the room stays open while the question is
  // pending or when it is declined. closeConversation differs: it moves on before its request is
  // answered.
  if (await askAndLeave(dialogs, toast, { kind: "Room", name }, () => core.leaveRoom(roomId))) {
    chosenPlace.openAfterLeaving(roomId);
  }
}
