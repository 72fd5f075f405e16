import { type ReactNode, useCallback, useLayoutEffect, useState } from "react";
import styles from "./growing-rows.module.css";

/** How many rows are drawn at first, and more each time the end comes near. */
const ROWS_AT_A_TIME = 50;

interface GrowingRowsProps<Row> {
  readonly rows: readonly Row[];
  readonly children: (row: Row) => ReactNode;
  /** What the list's items are. */
  readonly as?: "li" | "div";
  /** Told how many of the rows are drawn at most, at first and whenever there are more. */
  readonly onDrawn?: (count: number) => void;
}

/**
 * The items of a list that may be long, as an infinite scroll: its beginning, and more whenever its end comes near the
 * view. Its owner gives it another key to begin anew.
 */
export function GrowingRows<Row>({ rows, children, as: Item = "li", onDrawn }: GrowingRowsProps<Row>) {
  const [count, setCount] = useState(ROWS_AT_A_TIME);
  useLayoutEffect(() => onDrawn?.(count), [count, onDrawn]);
  const end = useCallback((element: HTMLElement | null) => {
    if (!element) return;
    const observer = new IntersectionObserver(([seen]) => {
      if (seen?.isIntersecting) setCount((drawn) => drawn + ROWS_AT_A_TIME);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <>
      {rows.slice(0, count).map(children)}
      {/* Another one each time: an observer tells nothing anew of an end that stays in view. */}
      {count < rows.length && <Item key={`end ${count}`} ref={end} aria-hidden="true" className={styles.end} />}
    </>
  );
}
