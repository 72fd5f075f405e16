import type { MouseEvent, ReactNode, RefObject } from "react";
import { classNames } from "../class-names.ts";
import { ScrollArea } from "../focus/scroll-area.tsx";
import styles from "./rich-text-editor.module.css";

interface FieldRoomProps {
  readonly root?: RefObject<HTMLDivElement | null>;
  readonly scroller: RefObject<HTMLDivElement | null>;
  /** Stands in the place of an empty text. */
  readonly placeholder: string | undefined;
  /** Takes a press that just misses the text. */
  readonly onPress: (event: MouseEvent) => void;
  readonly className: string | undefined;
  readonly children: ReactNode;
  /** What lies over the field. */
  readonly over?: ReactNode;
}

/** Where a message's text is written. The room that the host leaves round the text belongs to it. */
export function FieldRoom({ root, scroller, placeholder, onPress, className, children, over }: FieldRoomProps) {
  const pressed = (event: MouseEvent): void => {
    if (event.target === event.currentTarget || event.target === scroller.current?.firstElementChild) onPress(event);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it takes the presses that just miss the text.
    <div ref={root} className={classNames(styles.root, className)} onMouseDown={pressed}>
      <ScrollArea bar="Regular" className={styles.field} contentClassName={styles.content} ref={scroller}>
        {placeholder !== undefined && (
          <div aria-hidden="true" className={styles.placeholder}>
            {placeholder}
          </div>
        )}
        {children}
      </ScrollArea>
      {over}
    </div>
  );
}
