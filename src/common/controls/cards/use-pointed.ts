import { type PointerEvent, useLayoutEffect, useState } from "react";

/**
 * Tells whether the pointer is over an element, each time it comes over another part of the page; gives what ends it.
 * An element misses its own leave event when what lay under the pointer in it has gone meanwhile.
 */
export function followPointer(element: Element, tell: (isOver: boolean) => void): () => void {
  const moved = ({ target }: Event): void => tell(target instanceof Node && element.contains(target));
  document.addEventListener("pointerover", moved, true);
  return () => document.removeEventListener("pointerover", moved, true);
}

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
  // Kept until React tells of the leaving: on the way back from a card opened from the element it tells of no entering.
  const [entered, setEntered] = useState<Element>();
  const [pointed, setPointed] = useState(false);

  useLayoutEffect(() => (entered ? followPointer(entered, setPointed) : undefined), [entered]);

  return {
    pointed,
    onPointerEnter: ({ currentTarget, target }) => {
      setEntered(currentTarget);
      setPointed(target instanceof Node && currentTarget.contains(target));
    },
    onPointerLeave: () => {
      setEntered(undefined);
      setPointed(false);
    },
  };
}
