/*
 * Draws one device as a list row: its title, whether it is verified, its id, when it was last
 * seen, and its buttons. The row keeps no state and does no work of its own; renaming and signing
 * out are handed to the callbacks of whoever renders it. The wording of title and time comes from
 * the shared device helpers, so dialogs name the device in the same way.
 */
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { VerifiedMark } from "../../../common/controls/marks/marks.tsx";
import type { OwnDevice } from "../../../shared/core-port/encryption.ts";
import styles from "./device-row.module.css";
import { deviceTitle, lastSeenText } from "./device-words.ts";

interface DeviceRowProps {
  readonly device: OwnDevice;
  readonly nowMs: number;
  readonly onRename: () => void;
  readonly onSignOut: () => void;
}

/** One device of the reader's. The one that they are at is signed out elsewhere. */
export function DeviceRow({ device, nowMs, onRename, onSignOut }: DeviceRowProps) {
  const { id, isVerified, isThisDevice } = device;
  const title = deviceTitle(device);
  // Undefined when no time is known; the row then leaves out the separating dot together with the
  // time.
  const lastSeen = lastSeenText(device, nowMs);
  // The sign-out button is missing on the row of this device, while renaming is offered on every
  // row.
  return (
    <li aria-label={title} className={styles.row}>
      <span className={styles.tile}>
        <Glyph name="Monitor" />
      </span>
      <div className={styles.words}>
        <p className={styles.title}>
          <span className={styles.name}>{title}</span>
          {isThisDevice && <span className={styles.tag}>THIS DEVICE</span>}
        </p>
        <p className={styles.facts}>
          <VerifiedMark verified={isVerified} className={styles.mark} />
          {isVerified ? "Verified" : "Not verified"} {id}
          {lastSeen && ` \u00b7 ${lastSeen}`}
        </p>
      </div>
      <Tooltip text="Rename" placement="Above">
        <IconButton label="Rename" icon="PencilSimple" onClick={onRename} />
      </Tooltip>
      {!isThisDevice && (
        <Tooltip text="Sign out" placement="Above">
          <IconButton label="Sign out" icon="X" onClick={onSignOut} />
        </Tooltip>
      )}
    </li>
  );
}
