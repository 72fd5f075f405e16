import { type PointerEvent, useEffect, useState } from "react";

interface Pointed {
  readonly pointed: boolean;
  readonly onPointerEnter: (event: PointerEvent) => void;
  readonly onPointerLeave: () => void;
}

/**
 * Whether the pointer rests on an element. It ends also when the element misses its leave event: content that moved
 * under a still pointer, a layer drawn over it, or a card opened from it.
 */
export function usePointed(): Pointed {
  const [element, setElement] = useState<Element>();

  useEffect(() => {
    if (!element) return;
    const moved = ({ target }: Event): void => {
      if (!(target instanceof Node && element.contains(target))) setElement(undefined);
    };
    document.addEventListener("pointerover", moved, true);
    return () => document.removeEventListener("pointerover", moved, true);
  }, [element]);

  return {
    pointed: element !== undefined,
    onPointerEnter: ({ currentTarget, target }) => {
      if (target instanceof Node && currentTarget.contains(target)) setElement(currentTarget);
    },
    onPointerLeave: () => setElement(undefined),
  };
}
