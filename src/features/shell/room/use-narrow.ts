import { type RefCallback, useCallback, useState } from "react";

/** Whether the element is narrower than that many pixels, and what to attach to it. */
export function useNarrow(width: number): readonly [boolean, RefCallback<HTMLElement>] {
  const [isNarrow, setIsNarrow] = useState(false);
  const attach = useCallback(
    (element: HTMLElement | null) => {
      if (!element) return;
      const read = (): void => setIsNarrow(element.clientWidth < width);
      read();
      const observer = new ResizeObserver(read);
      observer.observe(element);
      return () => observer.disconnect();
    },
    [width],
  );
  return [isNarrow, attach];
}
