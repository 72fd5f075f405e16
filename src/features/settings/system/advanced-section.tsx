/*
 * Draws the switch for verbose logging, the log folder with a button to show it, and the button
 * that copies debug information. Whether reports are taken is asked of the core, and the answer
 * decides two things together: whether the copy button is given onReport, and what the note under
 * it promises. The two must change together, or the note would tell the reader something untrue
 * about what gets sent.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { useRead } from "../../../common/controls/use-read.ts";
import type { Core } from "../../../common/core/core.ts";
import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import { Logger } from "../../../shared/log.ts";
import { SYSTEM_SECTION_WORDS } from "../navigation/section-words.ts";
import { rowAnchor } from "../pane/anchors.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { RowHeading } from "../rows/row-heading.tsx";
import { SwitchRow } from "../rows/switch-row.tsx";
import styles from "./advanced-section.module.css";
import { type Diagnostics, useDiagnosticsActions, useLogFolder } from "./use-diagnostics.ts";
import { useVerboseLogging } from "./use-verbose-logging.ts";

const logger = new Logger("features/settings/system/advanced-section");

const { subsections, rows } = SYSTEM_SECTION_WORDS;

interface AdvancedSectionProps {
  readonly core: Pick<Core, "setting" | "setSetting" | "takesReports">;
  readonly diagnostics: Diagnostics;
  readonly platform: DesktopPlatform;
  /**
   * Handed on only once the core has said that reports are taken; otherwise the copy action gets
   * undefined in its place.
   */
  readonly onReport: () => void;
}

/**
 * Takes the method off the core and calls it bare, so takesReports must work without its this.
 * Standing outside the component, the function also keeps one identity between draws.
 */
async function readTakesReports({ takesReports }: Pick<Core, "takesReports">): Promise<boolean> {
  try {
    // The await has to stay: returning the bare promise would let a rejection pass by the catch
    // below.
    return await takesReports();
  } catch (error) {
    logger.warn("it could not be read whether anybody takes reports", { error });
    // A failed read counts as no, so the section still draws and copying stays on offer without
    // the report.
    return false;
  }
}

/** What helps to track a problem down, and the way to report it. */
export function AdvancedSection({ core, diagnostics, platform, onReport }: AdvancedSectionProps) {
  const verbose = useVerboseLogging(core);
  const folder = useLogFolder(diagnostics);
  // Anything other than a read true counts as no, so the wording that mentions a direct message
  // appears only after a positive answer.
  const takesReports = useRead(core, [], readTakesReports) === true;
  const { copyAndReport, showLogFolder } = useDiagnosticsActions(diagnostics);
  return (
    <>
      <SubsectionHeading subsection={subsections.advanced} />
      <SwitchRow
        lineAbove
        title={rows.verboseLogging.label}
        sentence="Writes the details of Talvero's core and of the Matrix SDK into the core's log, for tracking down a problem. The log grows faster while it is on."
        checked={verbose.on}
        onToggle={verbose.toggle}
        dataAttributes={rowAnchor(rows.verboseLogging)}
      />
      <div className={styles.logs}>
        <RowHeading as="h3" row={rows.logFolder} />
        <div className={styles.folder}>
          <span className={styles.path}>{folder}</span>
          <Button type="button" kind="Secondary" size="Large" onClick={showLogFolder}>
            Show
          </Button>
        </div>
        <p className={styles.note}>Talvero's log and the core's log, one file a day each, the last 14 kept.</p>
      </div>
      <Button
        type="button"
        kind="Primary"
        size="Large"
        onClick={() => copyAndReport(takesReports ? onReport : undefined)}
      >
        Copy debug information
      </Button>
      <p className={styles.note}>
        Copies the versions, {platform} and the last 200 lines of today's logs
        {takesReports
          ? ", and opens a direct message with Talvero Feedback with them attached. Nothing is sent until you send it."
          : ". Nothing is sent."}
      </p>
    </>
  );
}
