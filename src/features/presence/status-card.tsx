import type { RefObject } from "react";
import type { TargetBox } from "../../common/controls/cards/placing.ts";
import { StandInDialog } from "../../common/controls/dialogs/stand-in-dialog.tsx";
import type { PresenceHost } from "../../common/controls/people/profile-host.ts";

interface StatusCardProps {
  readonly host: PresenceHost;
  readonly target: TargetBox;
  readonly opener: RefObject<HTMLElement | null>;
  readonly onClose: () => void;
  readonly onEditProfile: () => void;
  readonly onSetStatus: () => void;
}

/** Stands in for the card on which the reader picks their status. */
export function StatusCard({ onClose }: StatusCardProps) {
  return <StandInDialog title="Status" onClose={onClose} />;
}
