import type { MouseEvent } from "react";

/**
 * Leaves out the second half of a double click: it would call off what the first one began, or press what has come to
 * stand there meanwhile.
 */
export const onSinglePress =
  (press: () => void) =>
  ({ detail }: MouseEvent): void => {
    if (detail < 2) press();
  };
