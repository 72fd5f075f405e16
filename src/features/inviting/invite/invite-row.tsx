/*
 * Draws one candidate with picture, name, optional second line and invite button. The row keeps no
 * state: the status comes in from the dialogue, inviteButtonOf turns it into label and disabled
 * state, and a press hands the whole candidate back.
 */
import { memo } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import type { InviteCandidate } from "../../../shared/core-port/rooms.ts";
import { idLineOf } from "../candidates.ts";
import { type InviteStatus, inviteButtonOf } from "./invite-button.ts";
import styles from "./invite-row.module.css";

interface InviteRowProps {
  readonly candidate: InviteCandidate;
  readonly status: InviteStatus;
  readonly onInvite: (candidate: InviteCandidate) => void;
}

/**
 * memo compares props by identity, so it saves work only while the candidate object and onInvite
 * stay the same between renders.
 */
export const InviteRow = memo(function InviteRow({ candidate, status, onInvite }: InviteRowProps) {
  const { displayName } = candidate;
  // Undefined for a candidate without such a line, and the span is then left out entirely.
  const idLine = idLineOf(candidate);
  // "Sent" gives the label "Sent" and disabled true. As the button is only aria-disabled, clicks
  // still reach onInvite, and the hook has to turn them away.
  const { label, disabled } = inviteButtonOf(status);
  return (
    <li aria-label={displayName} className={styles.row}>
      <FacePicture face={candidate} size={AVATAR_SIZES.List} />
      <div className={styles.names}>
        <span className={styles.name}>{displayName}</span>
        {idLine !== undefined && <span className={styles.userId}>{idLine}</span>}
      </div>
      {/* It keeps the focus while it sends, and once it has sent. */}
      <Button
        kind="Secondary"
        type="button"
        aria-disabled={disabled}
        onClick={() => onInvite(candidate)}
        className={styles.button}
      >
        {label}
      </Button>
    </li>
  );
});
