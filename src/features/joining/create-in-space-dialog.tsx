import { StandInDialog } from "../../common/controls/dialogs/stand-in-dialog.tsx";
import type { Core } from "../../common/core/core.ts";
import type { OnPage } from "../../common/core/page-records.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import type { SpaceCategory } from "../../shared/core-port/rooms.ts";

interface CreateInSpaceDialogProps {
  readonly core: Core;
  readonly kind: "Channel" | "Category";
  readonly spaceId: SpaceId;
  /** The category in which a channel is made. */
  readonly category?: OnPage<SpaceCategory> | undefined;
  readonly onCreated: (roomId: RoomId) => void;
  readonly onClose: () => void;
}

/** Stands in for the dialogue that makes a channel or category. */
export function CreateInSpaceDialog({ kind, onClose }: CreateInSpaceDialogProps) {
  return <StandInDialog title={`Create ${kind}`} onClose={onClose} />;
}
