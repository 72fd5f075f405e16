/*
 * Draws a button that hands the room's id to `requests.inviteToGroup`, and draws nothing for a
 * reader without the right to invite.
 */
import { Button } from "../../common/controls/buttons/button.tsx";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import type { RoomRequests } from "../../common/controls/room-menus/room-requests.ts";
import { useRoomCapabilities } from "../../common/controls/room-menus/room-rights.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import styles from "./member-list.module.css";

interface InviteToGroupButtonProps {
  readonly core: Pick<Core, "roomCapabilities">;
  readonly roomId: RoomId;
  readonly requests: Pick<RoomRequests, "inviteToGroup">;
}

/** Brings more people into a group conversation, where the reader may. */
export function InviteToGroupButton({ core, roomId, requests }: InviteToGroupButtonProps) {
  const rights = useRoomCapabilities(core, roomId);
  // Both "Reading" and undefined rights count as no right yet, so the button appears only once the
  // capabilities are there and say `canInvite`. The hook stands above this return because hooks
  // must run on each render.
  if (rights === "Reading" || !rights?.canInvite) return null;
  return (
    <Button
      kind="Secondary"
      size="Large"
      type="button"
      onClick={() => requests.inviteToGroup(roomId)}
      className={styles.invite}
    >
      <Glyph name="UsersPlus" />
      Invite to Group DM
    </Button>
  );
}
