/*
 * Draws a short row of faces for those who have read up to a message, and a number for the rest.
 * `ReaderFaces` cuts the list and does the counting, and `ReaderFace` names each person drawn.
 */
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { Tooltip } from "../cards/tooltip.tsx";
import { classNames } from "../class-names.ts";
import { AVATAR_SIZES } from "../people/face-geometry.ts";
import { FacePicture } from "../people/face-picture.tsx";
import styles from "./reader-faces.module.css";

/** The most faces drawn; the others are counted. */
const FACES_SHOWN = 3;

interface ReaderFaceProps {
  readonly face: PersonFace;
}

/**
 * The picture is announced by the display name, while the tooltip tells the user id, which tells
 * apart people of the same name.
 */
function ReaderFace({ face }: ReaderFaceProps) {
  return (
    <Tooltip text={face.userId} placement="Above">
      <span role="img" aria-label={face.displayName}>
        <FacePicture face={face} size={AVATAR_SIZES.Inline} />
      </span>
    </Tooltip>
  );
}

export interface ReaderFacesProps {
  readonly faces: readonly PersonFace[];
  /** How many there are beside them. */
  readonly further?: number | undefined;
  readonly className?: string | undefined;
}

/** The people who have read up to a message. */
export function ReaderFaces({ faces, further = 0, className }: ReaderFacesProps) {
  if (faces.length === 0) return null;
  // Five faces and 2 further give 5 - 3 + 2 = 4, shown as "+4". Two faces alone give -1, and no
  // number is drawn.
  const others = faces.length - FACES_SHOWN + further;
  return (
    <span role="group" aria-label="Read by" className={classNames(styles.faces, className)}>
      {faces.slice(0, FACES_SHOWN).map((face) => (
        <ReaderFace key={face.userId} face={face} />
      ))}
      {others > 0 && <span className={styles.more}>+{others}</span>}
    </span>
  );
}
