/*
 * Lays out the given messages beside three sample avatars and a button. They are drawn by the
 * app's ordinary controls, so they show the look that is set at the time.
 */
import type { ReactNode } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { Avatar } from "../../../common/controls/people/avatar.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import styles from "./accessibility-preview.module.css";

/**
 * The presence is also the React key, so each may stand here only once.
 */
const SIDE_AVATARS = [
  { paletteIndex: 2, presence: "Online" },
  { paletteIndex: 3, presence: "Idle" },
  { paletteIndex: 4, presence: "DoNotDisturb" },
] as const;

/** Shows messages, faces and a button in the reader's present look, to be looked at alone. */
export function AccessibilityPreview({ children }: { readonly children: ReactNode }) {
  // `inert` sits on the outermost element and so covers the passed messages too: no link or button
  // in them can be focused, clicked or read out.
  return (
    <div inert className={styles.preview}>
      <p className={styles.label}>Preview</p>
      <div className={styles.card}>
        <div className={styles.messages}>{children}</div>
        <div className={styles.side}>
          <div className={styles.faces}>
            {SIDE_AVATARS.map(({ paletteIndex, presence }) => (
              <Avatar
                key={presence}
                content={{ paletteIndex, initials: "", mark: true }}
                size={AVATAR_SIZES.List}
                shape="Circle"
                statusDot={{ presence, size: "Small" }}
              />
            ))}
          </div>
          <Button kind="Primary" type="button">
            Example Button
          </Button>
        </div>
      </div>
    </div>
  );
}
