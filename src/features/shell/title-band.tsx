import type { ReactNode } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import styles from "./title-band.module.css";

interface TitleBandProps {
  readonly title: string;
  /** Stand at the band's right end. */
  readonly buttons?: ReactNode;
  /** What else stands in the window's corner. */
  readonly corner?: "CaptionButtons" | "None";
}

/** The strip at the window's top, by which the window is moved. */
export function TitleBand({ title, buttons, corner = "None" }: TitleBandProps) {
  return (
    <header className={styles.band} data-kept-with="Rail">
      <span className={styles.title}>{title}</span>
      {buttons && (
        <div className={classNames(styles.buttons, corner === "CaptionButtons" && styles.besideCaption)}>{buttons}</div>
      )}
    </header>
  );
}
