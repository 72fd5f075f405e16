import { LIST_WIDTHS, type WidthHandleState } from "./use-list-width.ts";
import styles from "./width-handle.module.css";

/** The edge by which the channel list is made wider or narrower; a double click brings its usual width back. */
export function WidthHandle({ handle }: { readonly handle: WidthHandleState }) {
  const { dragging, width, ...handlers } = handle;
  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label="Channel list width"
      aria-valuemin={LIST_WIDTHS.SidebarMin}
      aria-valuemax={LIST_WIDTHS.SidebarMax}
      aria-valuenow={Math.round(width)}
      data-dragging={dragging || undefined}
      className={styles.handle}
      {...handlers}
      // A double click would select what stands beside it, and the next drag carry that away.
      onMouseDown={(event) => event.preventDefault()}
    />
  );
}
