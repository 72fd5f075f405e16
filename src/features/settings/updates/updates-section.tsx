/*
 * Draws the Updates settings from two sources, the update state and the core's "autoUpdates"
 * setting. updatesSectionOf joins them into a model that settles the texts and which controls are
 * shown or enabled. A click only sends a request; the view changes when one of the sources does.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { useFocusBack } from "../../../common/controls/focus/use-focus-back.ts";
import { type UpdateOperations, useUpdateState } from "../../../common/controls/use-update-state.ts";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { Logger } from "../../../shared/log.ts";
import { UPDATES_SECTION_WORDS } from "../navigation/section-words.ts";
import { rowAnchor } from "../pane/anchors.ts";
import { ProblemLine } from "../rows/problem-line.tsx";
import { SwitchRow } from "../rows/switch-row.tsx";
import { useKeptOrTold } from "../rows/use-kept-or-told.ts";
import { updatesSectionOf } from "./update-words.ts";
import styles from "./updates-section.module.css";

const logger = new Logger("features/settings/updates/updates-section");

const { autoUpdates } = UPDATES_SECTION_WORDS.rows;

interface UpdatesSectionProps {
  readonly core: Pick<Core, "setting" | "setSetting">;
  readonly updates: UpdateOperations;
}

/** Which version runs, and how a newer one comes. */
export function UpdatesSection({ core, updates }: UpdatesSectionProps) {
  const state = useUpdateState(updates);
  const automatic = useStore(core.setting("autoUpdates"));
  // A refused write is logged here, and `problem` feeds the line below the switch. The switch
  // itself follows `automatic`, so it doesn't move ahead of the store.
  const { problem, keep } = useKeptOrTold((error) => logger.warn("the update setting could not be kept", { error }));
  // The check button is disabled while a check or download runs, and a disabled button can't hold
  // the keyboard's focus; the flag tells the hook when that is so. The call has to stay above the
  // early return, because React needs the same hooks in each render.
  useFocusBack(state !== undefined && state.activity !== "Idle");
  // Until the state is read there is no version to name, so nothing is drawn.
  if (state === undefined) return null;
  const model = updatesSectionOf(state, automatic);
  return (
    <>
      <p className={styles.version}>{model.version}</p>
      <p className={styles.kind}>{model.kind}</p>
      <SwitchRow
        lineAbove
        title={autoUpdates.label}
        sentence="Looks for a new version at start-up and every two hours, and installs it when you close Talvero."
        checked={automatic}
        disabled={!model.switchEnabled}
        onToggle={(next) => keep(() => core.setSetting("autoUpdates", next))}
        dataAttributes={rowAnchor(autoUpdates)}
      />
      <ProblemLine text={problem} />
      <div className={styles.buttons}>
        <Button
          type="button"
          kind="Primary"
          size="Large"
          disabled={!model.checkEnabled}
          onClick={() => updates.checkForUpdates()}
        >
          Check for updates
        </Button>
        {model.restartShown && (
          <Button
            type="button"
            kind="Primary"
            size="Large"
            disabled={!model.restartEnabled}
            onClick={() => updates.restartToUpdate()}
          >
            Restart to update
          </Button>
        )}
      </div>
      <p role="status" className={styles.status}>
        {model.status}
      </p>
    </>
  );
}
