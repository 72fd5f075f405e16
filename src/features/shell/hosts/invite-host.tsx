/*
 * Reads what people are to be invited to, then shows the invite dialog for it. `useInviteRequest`
 * turns an ask for a room or a space into a promise of a subject and keeps the subject once it is
 * there; `InviteHost` takes that request and draws nothing as long as no subject is held.
 */
import { useMemo, useState } from "react";
import { lateView } from "../../../common/controls/late-view.tsx";
import type { RoomToInviteTo } from "../../../common/controls/room-menus/room-requests.ts";
import { useNewest } from "../../../common/controls/use-newest.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { stillIdle } from "../../../common/core/reader-input.ts";
import type { System } from "../../../common/core/system.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { InviteSubject } from "../../inviting/invite/invite-subject.ts";
import { subjectOfRoom, subjectOfSpace } from "./subject-reading.ts";

const InviteDialog = lateView(async () => (await import("../../inviting/invite/invite-dialog.tsx")).InviteDialog);

export interface InviteRequest {
  readonly asked: InviteSubject | undefined;
  readonly inviteToRoom: (room: RoomToInviteTo) => void;
  readonly inviteToSpace: (spaceId: SpaceId) => void;
  readonly close: () => void;
}

/**
 * Holds what people are to be invited to. It has to be read first; the latest ask wins, and comes up under nobody's
 * hands.
 */
export function useInviteRequest(core: Core, chosenPlace: ChosenPlaceStore): InviteRequest {
  const [asked, setAsked] = useState<InviteSubject>();
  const asks = useNewest();
  const operations = useMemo(() => {
    const ask = async (subject: Promise<InviteSubject>): Promise<void> => {
      // Both marks are taken before the wait, because they compare the moment of the ask with the
      // moment the subject is ready. Taken after it, they would let a slow older ask replace a
      // newer one, or bring up the dialog while the reader is typing.
      const isNewest = asks.next();
      const isStillIdle = stillIdle();
      const ready = await subject;
      if (isNewest() && isStillIdle()) setAsked(ready);
    };
    return {
      inviteToRoom: (room: RoomToInviteTo) => void ask(subjectOfRoom(core, chosenPlace, room)),
      inviteToSpace: (spaceId: SpaceId) => void ask(subjectOfSpace(core, spaceId)),
      close: () => {
        // An ask may still be waiting for its subject. Ended here, it can't bring the dialog back
        // after the close.
        asks.end();
        setAsked(undefined);
      },
    };
  }, [core, chosenPlace, asks]);
  return { asked, ...operations };
}

interface InviteHostProps {
  readonly request: InviteRequest;
  readonly core: Core;
  readonly system: System;
}

export function InviteHost({ request: { asked, close }, core, system }: InviteHostProps) {
  if (!asked) return null;
  // The key makes a new dialog for another room, so nothing entered for the one before is carried
  // over.
  return <InviteDialog key={asked.roomId} core={core} subject={asked} system={system} onClose={close} />;
}
