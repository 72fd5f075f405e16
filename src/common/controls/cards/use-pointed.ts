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
  // Kept until React tells of the leaving: on the way back from a card opened from the element it tells of no entering.
  const [entered, setEntered] = useState<Element>();
  const [pointed, setPointed] = useState(false);

  useEffect(() => {
    if (!entered) return;
    const moved = ({ target }: Event): void => setPointed(target instanceof Node && entered.contains(target));
    document.addEventListener("pointerover", moved, true);
    return () => document.removeEventListener("pointerover", moved, true);
  }, [entered]);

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
