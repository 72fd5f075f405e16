/*
 * Draws a whole window out of the bridge and one callback, with a short message and a button to
 * try again. It uses no core or stores, and it puts up the shell's layout and caption buttons
 * itself, since `Shell` is not around it.
 */
import { Button } from "../../common/controls/buttons/button.tsx";
import { StatusPage } from "../../common/controls/notices/page-card.tsx";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import { CaptionButtons } from "./caption-buttons.tsx";
import { Frame } from "./frame.tsx";
import styles from "./shell.module.css";
import { TitleBand } from "./title-band.tsx";

interface UndrawablePageProps {
  readonly bridge: PageBridge;
  /**
   * Called on a press of the button; beginning the views anew is left to whoever renders this
   * page.
   */
  readonly onTryAgain: () => void;
}

/** Stands where the window's own views fail however often they are begun anew. */
export function UndrawablePage({ bridge, onTryAgain }: UndrawablePageProps) {
  return (
    <div className={styles.shell}>
      <div className={styles.frame}>
        <Frame
          band={<TitleBand title="" />}
          page={
            <StatusPage status="This window can't be drawn. The log holds the details.">
              <Button type="button" kind="Secondary" size="Large" onClick={onTryAgain}>
                Try again
              </Button>
            </StatusPage>
          }
          isOther
        />
      </div>
      {bridge.platform !== "macOS" && <CaptionButtons bridge={bridge} />}
    </div>
  );
}
