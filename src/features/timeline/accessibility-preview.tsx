import type { Core } from "../../common/core/core.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";

interface AccessibilityPreviewProps {
  readonly core: Core;
  readonly avatars: AvatarImages;
  readonly clock: () => number;
}

/** Stands in for the made-up messages of the accessibility settings. */
export function AccessibilityPreview(_: AccessibilityPreviewProps) {
  return null;
}
