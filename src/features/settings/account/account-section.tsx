/*
 * Draws the sign-out row, a line for its problem and, below a divider, the list of ignored users.
 * The sign-out hook supplies both the action and the problem text, so the click handler drops the
 * promise and a failure reaches the reader through the problem line.
 */
import { useId } from "react";
import { useSignOut } from "../../../common/controls/account/use-sign-out.ts";
import { Button } from "../../../common/controls/buttons/button.tsx";
import type { Core } from "../../../common/core/core.ts";
import { ACCOUNT_SECTION_WORDS } from "../navigation/section-words.ts";
import { rowAnchor } from "../pane/anchors.ts";
import { SubsectionDivider } from "../pane/subsection-divider.tsx";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { ProblemLine } from "../rows/problem-line.tsx";
import styles from "./account-section.module.css";
import { IgnoredUsers } from "./ignored-users.tsx";

const { subsections, rows } = ACCOUNT_SECTION_WORDS;

interface AccountSectionProps {
  readonly core: Core;
}

/** Signs the reader out and lists whom they ignore. */
export function AccountSection({ core }: AccountSectionProps) {
  // The two belong to one hook call: a second call elsewhere would have a problem text of its own,
  // which the line below would not show.
  const { problem, signOut } = useSignOut(core);
  // Names the group by its label paragraph. A generated id keeps the reference unique on the page.
  const labelId = useId();
  return (
    <>
      <SubsectionHeading subsection={subsections.accountStatus} />
      <div role="group" aria-labelledby={labelId} {...rowAnchor(rows.signOut)} className={styles.row}>
        <div className={styles.words}>
          <p id={labelId} className={styles.label}>
            {rows.signOut.label}
          </p>
          <p className={styles.description}>
            Talvero forgets this account on this device. Your messages stay on the server.
          </p>
        </div>
        <Button type="button" kind="Secondary" size="Large" onClick={() => void signOut()}>
          {rows.signOut.label}
        </Button>
      </div>
      <ProblemLine text={problem} />
      <SubsectionDivider />
      <IgnoredUsers core={core} />
    </>
  );
}
