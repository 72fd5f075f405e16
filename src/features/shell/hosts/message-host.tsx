/*
 * Keeps the one pending ask to start a direct conversation, add someone to it or invite to a
 * group, and draws the dialogue for it. The hook checks an ask against the core's list of direct
 * conversations before storing it. The host then picks the dialogue by the kind of the stored ask,
 * and closing clears it. A single state holds the ask, so a new one replaces the one before.
 */
import { useEffect, useMemo, useState } from "react";
import { lateView } from "../../../common/controls/late-view.tsx";
import { partnerFaceOf } from "../../../common/controls/people/partner-face.ts";
import { openDirectMessage } from "../../../common/controls/person-menus/open-direct-message.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ObjectUrls } from "../../../common/core/object-urls.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import type { MessageDialogSubject } from "../../inviting/dm-dialogs/use-message-dialog.ts";

/**
 * The import stands inside the function, so the dialogue's module is not loaded together with this
 * one.
 */
const GroupInviteDialog = lateView(
  async () => (await import("../../inviting/dm-dialogs/group-invite-dialog.tsx")).GroupInviteDialog,
);
const MessageDialog = lateView(
  async () => (await import("../../inviting/dm-dialogs/message-dialog.tsx")).MessageDialog,
);

const logger = new Logger("features/shell/hosts/message-host");

type AskedMessage = MessageDialogSubject | { readonly kind: "InviteToGroup"; readonly roomId: RoomId };

export interface MessageRequest {
  readonly asked: AskedMessage | undefined;
  readonly newMessage: () => void;
  readonly addToDm: (roomId: RoomId) => void;
  readonly inviteToGroup: (roomId: RoomId) => void;
  readonly close: () => void;
}

/** Holds which conversation is to be started or widened. An ask for a room that is no such conversation is refused. */
export function useMessageRequest(core: Pick<Core, "directMessages">): MessageRequest {
  const [asked, setAsked] = useState<AskedMessage>();
  // The list knows its conversations only while it is followed, and not every placement shows it.
  useEffect(() => core.directMessages.subscribe(() => {}), [core]);
  const operations = useMemo(() => {
    // Reads the list at the moment of the ask, not at render. That is why the memo below depends
    // on the core alone and the operations still judge by current data.
    const conversationOf = (roomId: RoomId) => core.directMessages.snapshot().find((room) => room.roomId === roomId);
    return {
      newMessage: () => setAsked({ kind: "NewMessage" }),
      addToDm: (roomId: RoomId) => {
        const room = conversationOf(roomId);
        const partner = partnerFaceOf(room);
        // Both conditions are needed: a room missing from the list or without a partner is
        // refused, and so is a group even where a partner is found for it. A refusal leaves a
        // dialogue that is already open as it was.
        if (partner && !room?.isGroupDm) setAsked({ kind: "AddToDm", roomId, partner });
        else logger.warn("add to dm was asked for a room that is no one-to-one conversation", { roomId });
      },
      inviteToGroup: (roomId: RoomId) => {
        if (conversationOf(roomId)?.isGroupDm) setAsked({ kind: "InviteToGroup", roomId });
        else logger.warn("invite to group dm was asked for a room that is no group", { roomId });
      },
      close: () => setAsked(undefined),
    };
  }, [core]);
  // The four operations keep their identity while the core is the same, but the object around them
  // is new on every render. Effects should depend on a single operation, not on the whole request.
  return { asked, ...operations };
}

interface MessageHostProps {
  readonly request: MessageRequest;
  readonly core: Core;
  readonly objectUrls: ObjectUrls;
  readonly opener: RoomOpener;
}

export function MessageHost({ request: { asked, close }, core, objectUrls, opener }: MessageHostProps) {
  const toast = useToast();
  if (!asked) return null;
  if (asked.kind === "InviteToGroup") {
    return <GroupInviteDialog key={asked.roomId} core={core} roomId={asked.roomId} onClose={close} />;
  }
  return (
    <MessageDialog
      key={asked.kind === "NewMessage" ? asked.kind : asked.roomId}
      core={core}
      subject={asked}
      objectUrls={objectUrls}
      opener={opener}
      openPerson={(person) => void openDirectMessage({ core, opening: opener }, toast, person)}
      onClose={close}
    />
  );
}
