import type { ReactNode } from "react";

/** Frames the messages that show what the accessibility settings do. */
export function AccessibilityPreview({ children }: { readonly children: ReactNode }) {
  return children;
}
