import type { CSSProperties, ReactNode } from "react";
import type { Core } from "../../../common/core/core.ts";
import { useListWidth } from "../../rooms/width/use-list-width.ts";
import { WidthHandle } from "../../rooms/width/width-handle.tsx";
import styles from "./workspace.module.css";

/** The grid's style for a width of the channel list, in pixels. */
const gridOf = (width: number) => ({ "--channel-list-width": `${width}px` }) as CSSProperties;

/** Holds the width of the channel list apart from what the cells draw, so that dragging it draws none of them. */
export function WorkspaceGrid({ core, children }: { readonly core: Core; readonly children: ReactNode }) {
  const { width, handle } = useListWidth(core);
  return (
    <div className={styles.grid} style={gridOf(width)}>
      {children}
      <div className={styles.handle}>
        <WidthHandle handle={handle} />
      </div>
    </div>
  );
}
