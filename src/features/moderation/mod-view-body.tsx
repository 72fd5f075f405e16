/*
 * Turns what was read about a member into the lower part of the moderator's view: permissions,
 * role and account, or in their place the page with all permissions. Nothing shows until both the
 * moderation answer and the room's permission rows are there, since the elevated names come from
 * comparing the two. The account is not waited for and joins when it arrives.
 */
import { type RefCallback, useCallback, useState } from "react";
import { watchFocus } from "../../common/controls/focus/watch-focus.ts";
import { PersonRoleLine } from "../../common/controls/person-menus/person-role-line.tsx";
import { roleLineHolds } from "../../common/controls/person-menus/roles.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import { AccountLine } from "./account-line.tsx";
import { AllPermissions, ModPermissions } from "./mod-permissions.tsx";
import styles from "./mod-view-body.module.css";
import type { ModViewHost } from "./mod-view-host.ts";
import { accountRowsOf, modPermissionNames } from "./mod-view-words.ts";
import { Section } from "./section.tsx";
import type { ModViewRead } from "./use-mod-view.ts";

interface ModViewBodyProps {
  readonly host: ModViewHost;
  readonly person: PersonFace;
  readonly roomId: RoomId;
  readonly read: ModViewRead;
}

const stay = (): void => {};

/** What a member may do in the room, which role they have, and how they came there. */
export function ModViewBody({ host, person, roomId, read }: ModViewBodyProps) {
  const { core, readerId } = host;
  const { moderation, account, rows } = read;
  // Kept here and not in the pages, so new answers after a refresh leave the reader on the page
  // they chose.
  const [showsAll, setShowsAll] = useState(false);
  const keptFocus = useFocusOnFirst();
  // Hooks stand above this return, because React needs them to run in the same order at each
  // render.
  if (moderation === "Reading" || !moderation || rows === "Reading") return null;

  const { permissions } = moderation;
  // Empty rows, as after a failed read, make everything elevated: three allowed permissions then
  // give three chips beside "All (3)".
  const { elevated, all } = modPermissionNames(permissions, rows);
  const accountRows = account === "Reading" ? [] : accountRowsOf(account);
  return (
    <div ref={keptFocus} className={styles.body}>
      {showsAll ? (
        <AllPermissions names={all} onBack={() => setShowsAll(false)} />
      ) : (
        <>
          {all.length > 0 && <ModPermissions elevated={elevated} count={all.length} onAll={() => setShowsAll(true)} />}
          {roleLineHolds(permissions) && (
            <Section title="Roles">
              <PersonRoleLine {...{ core, roomId, person, readerId, permissions }} onLeave={stay} />
            </Section>
          )}
          {accountRows.length > 0 && (
            <Section title="Account">
              <ul aria-label="Account" className={styles.list}>
                {accountRows.map((row) => (
                  <AccountLine key={row.kind} row={row} />
                ))}
              </ul>
            </Section>
          )}
        </>
      )}
    </div>
  );
}

/** Each of the two pages takes the focus that went with the button which led to it. */
function useFocusOnFirst(): RefCallback<HTMLElement> {
  // The empty dependency list keeps one callback for the life of the component; a new one at each
  // render would make React detach and attach the ref again.
  return useCallback((body: HTMLElement | null) => {
    if (body) return watchFocus(body, () => body.querySelector("button")?.focus());
  }, []);
}
