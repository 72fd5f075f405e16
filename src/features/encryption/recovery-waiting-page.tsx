/*
 * Renders a status page with a button to sign out, so that the reader is not stuck while the check
 * lasts. Trouble with the sync is told above the button and a failed sign-out below it, each as an
 * alert of its own. Both lines come from hooks on the core, and the page keeps no state itself.
 */
import { useSignOut } from "../../common/controls/account/use-sign-out.ts";
import { Button } from "../../common/controls/buttons/button.tsx";
import { StatusPage } from "../../common/controls/notices/page-card.tsx";
import type { Core } from "../../common/core/core.ts";
import styles from "./recovery-pages.module.css";
import { useSyncTrouble } from "./sync-lines.ts";

interface RecoveryWaitingPageProps {
  readonly core: Core;
}

/** Stands while the core still finds out how the reader's recovery is. */
export function RecoveryWaitingPage({ core }: RecoveryWaitingPageProps) {
  const { problem, signOut } = useSignOut(core);
  const trouble = useSyncTrouble(core);
  return (
    <StatusPage status="Checking recovery with the homeserver.">
      {trouble && (
        <p role="alert" className={styles.trouble}>
          {trouble}
        </p>
      )}
      <Button kind="Secondary" size="Large" type="button" onClick={signOut}>
        Sign out
      </Button>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
    </StatusPage>
  );
}
