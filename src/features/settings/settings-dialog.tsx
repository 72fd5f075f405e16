/*
 * Shows one section of the settings beside their navigation and holds which one that is. The
 * navigation and the shown section both change it through `show`, which may add a landing inside
 * the section. Section and landing go to `useSubsectionScroll`, and what that returns goes to the
 * navigation, for the current subsection, and to the pane, which it scrolls.
 */
import { type ReactNode, useCallback, useId, useState } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import { quietCard } from "../../common/controls/dialogs/quiet-card.ts";
import { AccessibilityPreview } from "./accessibility/accessibility-preview.tsx";
import { type SettingsSection, titleOf } from "./navigation/sections.ts";
import { SettingsNavigation } from "./navigation/settings-navigation.tsx";
import { SectionPane } from "./pane/section-pane.tsx";
import { type Landing, useSubsectionScroll } from "./pane/use-subsection-scroll.ts";
import styles from "./settings-dialog.module.css";
import { type SectionSurroundings, ShownSection } from "./shown-section.tsx";

const LABEL = "Settings";

/** How much further a chosen heading of Accessibility is scrolled: under the preview it needs less room above it. */
const PREVIEW_CHOSEN_LIFT = 34;

export interface SettingsDialogProps extends SectionSurroundings {
  /** What the accessibility settings show of their effect. */
  readonly preview: ReactNode;
  readonly onEditProfiles: () => void;
}

/** The reader's settings, at every opening from the first section on. */
export function SettingsDialog(props: SettingsDialogProps) {
  const { core, diagnostics, preview, onClose, onEditProfiles } = props;
  const [{ section, landing }, setShown] = useState<{
    readonly section: SettingsSection;
    readonly landing?: Landing | undefined;
  }>({ section: "MyAccount" });
  // Section and landing are set together. A call without `at` drops the landing of an earlier
  // search, so that the next section opens at its top and not at marks that belong to another one.
  const show = useCallback((next: SettingsSection, at?: Landing) => setShown({ section: next, landing: at }), []);
  const hasPreview = section === "Accessibility";
  // The lift counts for chosen headings alone: one placed at 500 is scrolled to 534 under the
  // preview, and to 500 in the other sections.
  const scroll = useSubsectionScroll(section, landing, hasPreview ? PREVIEW_CHOSEN_LIFT : 0);
  const titleId = useId();
  return (
    <DialogOverlay label={LABEL} onClose={onClose}>
      <div {...quietCard(LABEL)} className={styles.card}>
        <SettingsNavigation {...{ core, diagnostics, onEditProfiles, section, scroll }} onChoose={show} />
        <section aria-labelledby={titleId} className={styles.side}>
          <header className={styles.header}>
            <h1 id={titleId} className={styles.title}>
              {titleOf(section)}
            </h1>
            <IconButton label="Close (Escape)" icon="X" onClick={onClose} className={styles.close} />
          </header>
          <SectionPane scroll={scroll} className={styles.pane}>
            {hasPreview && (
              <div className={styles.preview}>
                <AccessibilityPreview>{preview}</AccessibilityPreview>
              </div>
            )}
            <div className={styles.column}>
              <ShownSection section={section} surroundings={props} onShow={show} />
            </div>
          </SectionPane>
        </section>
      </div>
    </DialogOverlay>
  );
}
