import { useCallback, useEffect, useState } from "react";
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { revokeAfterAsking, unbanAfterAsking } from "../../../common/controls/person-menus/moderating.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useNewest } from "../../../common/controls/use-newest.ts";
import type { Core } from "../../../common/core/core.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { ModeratedPerson } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/room-settings/moderation/use-moderated-list");

export type ListKind = "Invites" | "Bans";
export type ListCore = Pick<Core, "invitedMembers" | "bannedMembers" | "revokeInvitation" | "kick" | "ban" | "unban">;

/** The people who are invited to a room, or banned from it. */
type ModeratedList =
  | { readonly kind: "Reading" }
  | { readonly kind: "Failed"; readonly problem: string }
  | {
      readonly kind: "Read";
      readonly entries: readonly ModeratedPerson[];
      /** Revokes the person's invitation or lifts their ban, once the reader has confirmed it. */
      readonly act: (entry: ModeratedPerson) => void;
    };

const readList = (core: ListCore, roomId: RoomId, kind: ListKind): Promise<readonly ModeratedPerson[]> =>
  kind === "Invites" ? core.invitedMembers(roomId) : core.bannedMembers(roomId);

export function useModeratedList(core: ListCore, roomId: RoomId, kind: ListKind): ModeratedList {
  const dialogs = useDialogLayer();
  const toast = useToast();
  const [answer, setAnswer] = useState<readonly ModeratedPerson[] | { readonly problem: string }>();
  const reads = useNewest();

  /** Of several reads that run at once only the newest tells what is so now. */
  const read = useCallback(async (): Promise<void> => {
    const isNewest = reads.next();
    try {
      const entries = await readList(core, roomId, kind);
      if (isNewest()) setAnswer(entries);
    } catch (error) {
      logger.warn("a room's moderated list could not be read", { roomId, kind, error });
      if (isNewest()) setAnswer({ problem: `The list could not be read: ${reasonOf(error)}.` });
    }
  }, [core, roomId, kind, reads]);

  useEffect(() => {
    void read();
    return () => {
      reads.end();
      setAnswer(undefined);
    };
  }, [read, reads]);

  const act = async ({ person }: ModeratedPerson): Promise<void> => {
    const actAfterAsking = kind === "Invites" ? revokeAfterAsking : unbanAfterAsking;
    if (await actAfterAsking(core, dialogs, toast, roomId, person)) await read();
  };

  if (!answer) return { kind: "Reading" };
  if ("problem" in answer) return { kind: "Failed", problem: answer.problem };
  return { kind: "Read", entries: answer, act: (entry) => void act(entry) };
}
