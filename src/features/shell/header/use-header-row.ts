import { type RefCallback, useCallback, useRef, useState } from "react";

interface HeaderReading {
  /** The row's inner width. */
  readonly row: number;
  /** What the title's text would take. */
  readonly title: number;
}

/** An element's width at the width of its own content, in whole pixels. */
function ownWidthOf(element: HTMLElement): number {
  const { width } = element.style;
  element.style.width = "max-content";
  const own = Math.ceil(element.getBoundingClientRect().width);
  element.style.width = width;
  return own;
}

/** Calls `changed` now and whenever the element's size changes. Gives what ends the watch. */
function watched(element: Element, changed: () => void): () => void {
  const observer = new ResizeObserver(changed);
  observer.observe(element);
  return () => observer.disconnect();
}

/** Measures a header's row and its title. An equal measure draws nothing. */
export function useHeaderRow(): {
  readonly reading: HeaderReading | undefined;
  readonly row: RefCallback<HTMLElement>;
  readonly title: RefCallback<HTMLElement>;
} {
  const [reading, setReading] = useState<HeaderReading>();
  const elements = useRef<{ row?: HTMLElement; title?: HTMLElement }>({});

  const read = useCallback(() => {
    const { row, title } = elements.current;
    const width = row?.clientWidth ?? 0;
    const next = width > 0 ? { row: width, title: title ? ownWidthOf(title) : 0 } : undefined;
    setReading((held) => (held?.row === next?.row && held?.title === next?.title ? held : next));
  }, []);
  const attach = useCallback(
    (part: "row" | "title", element: HTMLElement) => {
      elements.current[part] = element;
      // Before the first painting, so that a narrow header never shows its natural widths.
      read();
      const stop = watched(element, read);
      return () => {
        stop();
        delete elements.current[part];
      };
    },
    [read],
  );
  const row = useCallback((element: HTMLElement | null) => (element ? attach("row", element) : undefined), [attach]);
  const title = useCallback(
    (element: HTMLElement | null) => (element ? attach("title", element) : undefined),
    [attach],
  );
  return { reading, row, title };
}
