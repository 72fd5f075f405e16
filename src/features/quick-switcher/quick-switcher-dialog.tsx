import { StandInDialog } from "../../common/controls/dialogs/stand-in-dialog.tsx";
import type { Core } from "../../common/core/core.ts";
import type { OnPage } from "../../common/core/page-records.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { SwitchEntry } from "../../shared/core-port/rooms.ts";

interface QuickSwitcherDialogProps {
  readonly core: Core;
  readonly avatars: AvatarImages;
  readonly openRoomId: RoomId | undefined;
  readonly onClose: () => void;
  readonly onChoose: (entry: OnPage<SwitchEntry>) => void;
}

/** Stands in for the quick switcher. */
export function QuickSwitcherDialog({ onClose }: QuickSwitcherDialogProps) {
  return <StandInDialog title="Quick Switcher" onClose={onClose} />;
}
