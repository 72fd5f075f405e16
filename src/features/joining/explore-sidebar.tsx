import { useId } from "react";
import { RowButton } from "../../common/controls/buttons/row-button.tsx";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import styles from "./explore-sidebar.module.css";

/** Stands in the channel list's column while Explore shows. There is one thing to explore. */
export function ExploreSidebar() {
  const titleId = useId();
  return (
    <nav aria-labelledby={titleId}>
      <div className={styles.header}>
        <h2 id={titleId} className={styles.title}>
          Explore
        </h2>
      </div>
      <div className={styles.rows}>
        <RowButton selected className={styles.row}>
          <Glyph name="Compass" className={styles.glyph} />
          Servers
        </RowButton>
      </div>
    </nav>
  );
}
