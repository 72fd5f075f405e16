/*
 * Draws the settings' navigation and narrows it to what is typed. The term becomes one finding per
 * section, and the findings decide how many sections the field reports, which entries each group
 * keeps, which headings stand under an entry and which marks go along when it is chosen. The
 * section on show and the place within it come from the owner, and pass through to both groups
 * unchanged.
 */
import { useId, useMemo, useState } from "react";
import { SettingsNavEntry } from "../../../common/controls/buttons/settings-nav-entry.tsx";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import type { Landing, SubsectionScroll } from "../pane/use-subsection-scroll.ts";
import { useDiagnosticsActions, useVersionLines } from "../system/use-diagnostics.ts";
import { foundSections } from "./found-sections.ts";
import { ProfileBlock } from "./profile-block.tsx";
import { APP_SETTINGS, type NavigationEntry, type SettingsSection, USER_SETTINGS } from "./sections.ts";
import styles from "./settings-navigation.module.css";
import { SettingsSearchField } from "./settings-search-field.tsx";
import { SettingsSubEntryRows } from "./sub-entry-rows.tsx";
import { VersionFooter } from "./version-footer.tsx";

interface Shown {
  readonly section: SettingsSection;
  readonly scroll: Pick<SubsectionScroll, "current" | "choose">;
  /**
   * The landing is undefined when the section has no marks, either because nothing is typed or
   * because its name matched.
   */
  readonly onChoose: (section: SettingsSection, landing: Landing | undefined) => void;
}

interface SettingsNavigationProps extends Shown {
  readonly core: Pick<Core, "ownProfile">;
  readonly diagnostics: PageBridge;
  readonly onEditProfiles: () => void;
}

/** The settings' sections, and the search that finds them. What is typed there is held here: it draws nothing else. */
export function SettingsNavigation({ core, diagnostics, onEditProfiles, ...shown }: SettingsNavigationProps) {
  const [term, setTerm] = useState("");
  // Searched again only when the term changes; a render for another reason, such as a new current
  // heading, reuses the findings.
  const findings = useMemo(() => foundSections(term), [term]);
  // May be empty, and the block above the search field is left out for as long as it is.
  const profile = useStore(core.ownProfile);
  const versionLines = useVersionLines(diagnostics);
  const { copy } = useDiagnosticsActions(diagnostics);
  // A section that wasn't found has undefined here and drops out. For "zoom" only Accessibility is
  // left, so the first group gets an empty list.
  const found = (entries: readonly NavigationEntry[]) => entries.filter(({ section }) => findings[section]);
  return (
    <nav aria-label="Settings sections" className={styles.navigation}>
      <ScrollArea bar="Thin" className={styles.scroller} contentClassName={styles.content}>
        {profile && <ProfileBlock profile={profile} onEditProfiles={onEditProfiles} />}
        <SettingsSearchField
          found={Object.values(findings).filter(Boolean).length}
          term={term}
          onTermChange={setTerm}
        />
        <EntryGroup label="USER SETTINGS" entries={found(USER_SETTINGS)} findings={findings} {...shown} />
        <EntryGroup label="APP SETTINGS" entries={found(APP_SETTINGS)} findings={findings} {...shown} />
        <VersionFooter lines={versionLines} onCopy={copy} />
      </ScrollArea>
    </nav>
  );
}

interface EntryGroupProps extends Shown {
  readonly label: string;
  readonly entries: readonly NavigationEntry[];
  readonly findings: ReturnType<typeof foundSections>;
}

function EntryGroup({ label, entries, findings, section: shown, scroll, onChoose }: EntryGroupProps) {
  const labelId = useId();
  // Stands after useId because hooks must run in the same order on every render, and a group
  // empties and fills again as the reader types. Without this the label would be left over an
  // empty group.
  if (entries.length === 0) return null;
  return (
    <section aria-labelledby={labelId} className={styles.group}>
      <h2 id={labelId} className={styles.label}>
        {label}
      </h2>
      {entries.map(({ section, title, icon }) => {
        // The entries are already filtered by these findings, so the fallbacks chiefly satisfy the
        // type, which allows undefined. For "theme", Appearance has one heading to list and five
        // marks to hand on.
        const { subEntries = [], landing = [] } = findings[section] ?? {};
        // The current heading belongs to the section on show, so only that entry's rows are given
        // it. The others keep their rows in the page, but closed.
        const selected = section === shown;
        return (
          <div key={section} className={styles.item}>
            <SettingsNavEntry
              size="Card"
              title={title}
              icon={icon}
              selected={selected}
              onChoose={() => onChoose(section, landing.length > 0 ? { anchors: landing } : undefined)}
            />
            {subEntries.length > 0 && (
              <SettingsSubEntryRows
                items={subEntries}
                current={selected ? scroll.current : undefined}
                open={selected}
                onChoose={scroll.choose}
              />
            )}
          </div>
        );
      })}
    </section>
  );
}
