import { useState } from "react";
import { useRead } from "../use-read.ts";
import { browserKeyboard, type KeyLayout, readKeyLayout } from "./key-layout.ts";

/** The reader's keyboard layout, read once for a view; none until then. */
export function useKeyLayout(): KeyLayout | undefined {
  const [source] = useState(browserKeyboard);
  const layout = useRead(source, [], readKeyLayout);
  return layout === "Reading" ? undefined : layout;
}
