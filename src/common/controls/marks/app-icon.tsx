import { markUrl } from "../../look/product-mark.ts";
import { useAppIconChoice } from "../app-icon-choice.tsx";
import { classNames } from "../class-names.ts";
import styles from "./app-icon.module.css";
import darkIcon from "./app-icons/dark.png";
import defaultIcon from "./app-icons/default.png";

/** Below this size the app's face is always the flat one. */
const APP_ICON_CHOICE_MIN_SIZE = 32;

/** The pictures of the app icon's two drawn faces. */
export const APP_ICON_EXPORTS = { Default: defaultIcon, Dark: darkIcon } as const;

interface AppIconProps {
  readonly size: number;
  /** A disc, or the rail's rounded square. */
  readonly shape: "Circle" | "Tile";
  /** How much of the flat face the product's mark fills, in either direction. */
  readonly markShare: number;
}

/** The app's face as the reader chose it. */
export function AppIcon({ size, shape, markShare }: AppIconProps) {
  const choice = useAppIconChoice();
  const face = size < APP_ICON_CHOICE_MIN_SIZE ? "Flat" : choice;
  const share = `${markShare * 100}%`;
  return (
    <span
      data-app-icon={face}
      className={classNames(styles.face, shape === "Circle" && styles.circle)}
      style={{ width: size, height: size }}
    >
      {face === "Flat" ? (
        <img src={markUrl} alt="" draggable={false} style={{ width: share, height: share }} />
      ) : (
        <img src={APP_ICON_EXPORTS[face]} alt="" draggable={false} className={styles.picture} />
      )}
    </span>
  );
}
