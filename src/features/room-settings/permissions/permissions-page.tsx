/*
 * Shows the privacy switch and a collapsible list of role permissions for one room. The hook
 * supplies a state that is being read, failed or read, and only the last goes on to the controls.
 * Picks and toggles go back to the hook, whose picking and switching flags disable the matching
 * controls during a write.
 */
import { useId, useState } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { useFocusBack } from "../../../common/controls/focus/use-focus-back.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { PrivateChannelSwitch } from "../../../common/controls/marks/private-channel-switch.tsx";
import { ProgressLine } from "../../../common/controls/notices/progress-line.tsx";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import words from "../settings-words.module.css";
import { ActionRow } from "./action-row.tsx";
import { isReadOnly, permissionGroupsOf } from "./permission-rows.ts";
import styles from "./permissions-page.module.css";
import { privacyDescriptionOf } from "./privacy-words.ts";
import { type PermissionsCore, usePermissions } from "./use-permissions.ts";

interface PermissionsPageProps {
  readonly core: PermissionsCore;
  readonly roomId: RoomId;
}

/** Who may join a room, and which role may do what in it. */
export function PermissionsPage({ core, roomId }: PermissionsPageProps) {
  const permissions = usePermissions(core, roomId);
  // The groups start closed, and their rows are built only while open. The read-only note stands
  // outside them and shows either way.
  const [isOpen, setIsOpen] = useState(false);
  const groupsId = useId();
  // A write disables the control that was just used, which can cost it the keyboard focus. The
  // call stands above the early returns because hooks must run in the same order on each render,
  // so it has to check the kind itself.
  useFocusBack(permissions.kind === "Read" && (permissions.picking || permissions.switching));
  if (permissions.kind === "Reading") return <ProgressLine text="Loading the permissions" />;
  if (permissions.kind === "Failed") return <p className={words.problem}>{permissions.problem}</p>;

  // The switch shows isPrivate and not privacy.isPrivate: the former already holds the reader's
  // choice while the write is under way. Where privacy is undefined, the switch and the line below
  // it are left out.
  const { rows, privacy, isPrivate, picking, switching, pick, toggle } = permissions;
  return (
    <>
      {privacy && (
        <>
          <PrivateChannelSwitch
            checked={isPrivate}
            disabled={!privacy.canChange || switching}
            description={privacyDescriptionOf(privacy)}
            onToggle={toggle}
            className={styles.privacy}
          />
          <hr className={styles.line} />
        </>
      )}
      <h2 className={styles.heading}>
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={groupsId}
          onClick={() => setIsOpen(!isOpen)}
          className={classNames(styles.opener, ring.ring)}
        >
          Advanced permissions
          <Glyph name="CaretRight" className={classNames(styles.caret, isOpen && styles.open)} />
        </button>
      </h2>
      {isReadOnly(rows) && <p className={words.note}>Only those allowed to manage permissions can change them.</p>}
      <div id={groupsId}>
        {isOpen &&
          permissionGroupsOf(rows).map(({ title, rows: actions }) => (
            <section key={title} aria-label={title} className={styles.group}>
              <h3 className={styles.title}>{title}</h3>
              {actions.map((row) => (
                <ActionRow key={row.action} row={row} busy={picking} onPick={(role) => pick(row.action, role)} />
              ))}
            </section>
          ))}
      </div>
    </>
  );
}
