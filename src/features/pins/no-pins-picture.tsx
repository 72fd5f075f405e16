import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import styles from "./no-pins-picture.module.css";

/** The outline of the face, open at the upper right, where the pin stands. */
const FACE_ARC = "M46 31.5A44.5 44.5 0 1 0 79.58 46.8";

/** A sad face with a pin over its ear. */
export function NoPinsPicture() {
  return (
    <div aria-hidden="true" className={styles.picture}>
      <svg
        aria-hidden="true"
        viewBox="0 0 92 122"
        fill="none"
        stroke="currentColor"
        strokeWidth="3"
        strokeLinecap="round"
      >
        <path d={FACE_ARC} />
        <g fill="currentColor" stroke="none">
          <circle cx="18" cy="77" r="5" />
          <circle cx="73" cy="77" r="5" />
        </g>
        <path d="M34.25 99.5A14.5 14.5 0 0 1 57.75 99.5" />
      </svg>
      <Glyph name="PushPinRegular" className={styles.pin} />
    </div>
  );
}
