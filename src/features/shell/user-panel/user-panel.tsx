/*
 * Shows the reader's picture, name and status as one button, with the settings button beside it.
 * Profile and status come from the core's stores and fall back to the user id until they arrive. A
 * press on the reader's button measures the panel and keeps the box in state, which opens the
 * status card there; a second press or the card itself clears it.
 */
import { useRef, useState } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { NO_FACE } from "../../../common/controls/people/avatar-content.ts";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import { customStatusText, ownStatusDot, STATUS_WORDS } from "../../../common/controls/people/own-status.ts";
import type { PresenceHost } from "../../../common/controls/people/profile-host.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { OwnStatus } from "../../../shared/core-port/people.ts";
import { useStatusRefusals } from "../../presence/presence-actions.ts";
import { StatusCard } from "../../presence/status-card.tsx";
import styles from "./user-panel.module.css";

const AVATAR_SIZE = 32;

/** What stands under the reader's name. */
function statusLineOf(status: Pick<OwnStatus, "panelLine"> | undefined, userId: UserId): string {
  // The id fills in wherever there is nothing better to say: before the status has come, without a
  // line, and for a custom status that yields no text. A line of kind `Status` is put into words
  // through `STATUS_WORDS`.
  const line = status?.panelLine;
  if (line?.kind === "Custom") return customStatusText(line.custom) ?? userId;
  return line?.kind === "Status" ? STATUS_WORDS[line.status] : userId;
}

interface UserPanelProps {
  readonly host: PresenceHost;
  readonly onOpenSettings: () => void;
  readonly onEditProfile: () => void;
  readonly onSetStatus: () => void;
}

/** The reader's own card at the foot of the lists. */
export function UserPanel({ host, onOpenSettings, onEditProfile, onSetStatus }: UserPanelProps) {
  const { core, readerId } = host;
  useStatusRefusals(core);
  const profile = useStore(core.ownProfile);
  const status = useStore(core.ownStatus);
  // The two refs serve different ends: the card is placed by the box of the whole panel, while
  // `reader` is handed to it as its opener.
  const panel = useRef<HTMLElement>(null);
  const reader = useRef<HTMLButtonElement>(null);
  // Holds both whether the card is open and where. The box is measured at the press and not
  // followed afterwards, so a panel that moves while the card is open does not change it.
  const [cardAt, setCardAt] = useState<TargetBox>();
  // A profile without a display name falls back to the id just as one that has not come yet.
  const name = profile?.displayName ?? readerId;
  const presence = ownStatusDot(status);
  const line = statusLineOf(status, readerId);
  // `data-late` marks the button until both profile and status are there, so the styles can tell
  // the stand-by text from the real one.
  return (
    <section ref={panel} aria-label="User panel" className={styles.panel}>
      <button
        ref={reader}
        type="button"
        aria-label={name}
        aria-description={line}
        aria-haspopup="menu"
        aria-expanded={cardAt !== undefined}
        data-late={profile === undefined || status === undefined}
        onClick={() => setCardAt(cardAt ? undefined : panel.current?.getBoundingClientRect())}
        className={styles.reader}
      >
        <FacePicture
          face={profile ?? NO_FACE}
          size={AVATAR_SIZE}
          statusDot={presence && { presence, size: "Small" }}
          className={styles.avatar}
        />
        <span className={styles.lines}>
          <span className={styles.name}>{name}</span>
          <span className={styles.line}>
            <span className={styles.status}>{line}</span>
            <span className={styles.userId}>{readerId}</span>
          </span>
        </span>
      </button>
      <Tooltip text="Settings" placement="Above">
        <IconButton label="Settings" icon="Gear" onClick={onOpenSettings} className={styles.settings} />
      </Tooltip>
      {cardAt && (
        <StatusCard
          host={host}
          target={cardAt}
          opener={reader}
          onClose={() => setCardAt(undefined)}
          onEditProfile={onEditProfile}
          onSetStatus={onSetStatus}
        />
      )}
    </section>
  );
}
