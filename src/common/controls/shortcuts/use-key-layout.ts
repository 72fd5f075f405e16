import { useEffect, useState } from "react";
import { browserKeyboard, type KeyboardSource, type KeyLayout, readKeyLayout } from "./key-layout.ts";

/** The reader's keyboard layout, read once for a view; none until then. Only the keyboard given first counts. */
export function useKeyLayout(keyboard?: KeyboardSource): KeyLayout | undefined {
  const [source] = useState(() => keyboard ?? browserKeyboard());
  const [layout, setLayout] = useState<KeyLayout>();
  useEffect(() => {
    let isShown = true;
    void readKeyLayout(source).then((read) => {
      if (isShown) setLayout(read);
    });
    return () => {
      isShown = false;
    };
  }, [source]);
  return layout;
}
