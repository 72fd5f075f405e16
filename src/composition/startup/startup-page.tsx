/*
 * Shows one card whose status line follows the stages told over the bridge: the subscription puts
 * each stage into state, and the render turns it into words.
 */
import { useEffect, useState } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import card from "../../common/controls/dialogs/dialog-card.module.css";
import { downloadLineOf, ELLIPSIS } from "../../common/controls/progress-lines.ts";
import { markUrl } from "../../common/look/product-mark.ts";
import type { StartupBridge } from "../../shared/bridge/page-bridge.ts";
import type { StartupStage } from "../../shared/bridge/payloads.ts";
import styles from "./startup-page.module.css";

/**
 * There is no default case, so under strict checks a new kind of stage without words here fails to
 * compile.
 */
function startupLineOf(stage: StartupStage): string {
  switch (stage.kind) {
    case "Checking":
      return `Checking for updates${ELLIPSIS}`;
    case "Downloading":
      return downloadLineOf(stage.percent);
    case "Installing":
      return `Installing update${ELLIPSIS}`;
    case "Starting":
      return `Starting${ELLIPSIS}`;
  }
}

/** The start-up window's card: the app's mark, and what the start does now. */
export function StartupPage({ bridge }: { readonly bridge: Pick<StartupBridge, "onStage"> }) {
  const [stage, setStage] = useState<StartupStage>();
  // The effect hands React what onStage returns, which must be the function that ends the
  // subscription.
  useEffect(() => bridge.onStage(setStage), [bridge]);
  // No card is drawn until the first stage has been told.
  if (stage === undefined) return null;
  return (
    <main className={styles.frame}>
      <div className={classNames(card.card, styles.card)}>
        <img src={markUrl} alt="Talvero" draggable={false} className={styles.mark} />
        <p role="status" className={styles.line}>
          {startupLineOf(stage)}
        </p>
      </div>
    </main>
  );
}
