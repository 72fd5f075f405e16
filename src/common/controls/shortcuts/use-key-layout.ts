import { useState } from "react";
import { useRead } from "../use-read.ts";
import { browserKeyboard, type KeyboardSource, type KeyLayout, readKeyLayout } from "./key-layout.ts";

/** The reader's keyboard layout, read once for a view; none until then. Only the keyboard given first counts. */
export function useKeyLayout(keyboard?: KeyboardSource): KeyLayout | undefined {
  const [source] = useState(() => keyboard ?? browserKeyboard());
  const layout = useRead(source, [], readKeyLayout);
  return layout === "Reading" ? undefined : layout;
}
