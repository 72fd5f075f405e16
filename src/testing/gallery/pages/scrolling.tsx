/*
 * Shows the scroll area with three kinds of bar over the same thirty names. Under the thin bar
 * they are buttons that share one roving focus, whose key handler sits on the element round them
 * and hears their keys as these bubble up. The other two hold plain text.
 */
import { RowButton } from "../../../common/controls/buttons/row-button.tsx";
import { useRovingFocus } from "../../../common/controls/focus/roving-focus.ts";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import { Stand } from "../stand.tsx";
import styles from "./scrolling.module.css";

/**
 * Runs from "room 1" to "room 30". The names are React keys and focus keys at once, so no two may
 * be alike.
 */
const ROWS = Array.from({ length: 30 }, (_, index) => `room ${index + 1}`);

export function Page() {
  const roving = useRovingFocus(ROWS);
  return (
    <>
      <Stand title="Thin, one stop for all rows">
        <div className={styles.frame}>
          <ScrollArea bar="Thin" className={styles.area} contentClassName={styles.rows}>
            {/* biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of the rows. */}
            <div onKeyDown={roving.onKeyDown}>
              {ROWS.map((key) => (
                <RowButton key={key} selected={key === "room 3"} roving={roving.itemProps(key)}>
                  {key}
                </RowButton>
              ))}
            </div>
          </ScrollArea>
        </div>
      </Stand>
      <Stand title="Regular">
        <div className={styles.frame}>
          <ScrollArea bar="Regular" className={styles.area}>
            {ROWS.map((key) => (
              <p key={key}>{key}</p>
            ))}
          </ScrollArea>
        </div>
      </Stand>
      <Stand title="Sideways">
        <div className={styles.frame}>
          <ScrollArea bar="ThinSideways">
            <div className={styles.wide}>{ROWS.join(" · ")}</div>
          </ScrollArea>
        </div>
      </Stand>
    </>
  );
}
