/*
 * Draws the side column of a room's settings: the subject as heading, an entry for each page in
 * `SETTINGS_PAGES`, and under a rule the entry that deletes the channel. It keeps no state of its
 * own. The parent passes in the present page and the progress of a deletion, and hears of choices
 * through the callbacks.
 */
import { SettingsNavEntry } from "../../common/controls/buttons/settings-nav-entry.tsx";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { ProgressLine } from "../../common/controls/notices/progress-line.tsx";
import styles from "./settings-navigation.module.css";
import { SETTINGS_PAGES, type SettingsPage } from "./settings-pages.ts";

interface SettingsNavigationProps {
  /** Whose settings these are. */
  readonly subject: string;
  /** Absent where the reader can't delete it. */
  readonly deletion: { readonly progress: string | undefined } | undefined;
  readonly page: SettingsPage;
  readonly onChoose: (page: SettingsPage) => void;
  /**
   * Reached only while `deletion` is given, as its entry is drawn only then. A `deletion` whose
   * `progress` is undefined still shows the entry.
   */
  readonly onDelete: () => void;
}

/** Leads through the pages of a room's settings, and to the end of a channel. */
export function SettingsNavigation({ subject, deletion, page, onChoose, onDelete }: SettingsNavigationProps) {
  return (
    <nav aria-label={subject} className={styles.navigation}>
      <ScrollArea bar="Thin" contentClassName={styles.entries}>
        <h2 className={styles.subject}>{subject}</h2>
        {SETTINGS_PAGES.map((each) => (
          <SettingsNavEntry key={each} title={each} selected={each === page} onChoose={() => onChoose(each)} />
        ))}
        {deletion && (
          <>
            <hr className={styles.line} />
            <SettingsNavEntry title="Delete Channel" endIcon="Trash" danger selected={false} onChoose={onDelete} />
            <div className={styles.progress}>
              <ProgressLine text={deletion.progress} />
            </div>
          </>
        )}
      </ScrollArea>
    </nav>
  );
}
