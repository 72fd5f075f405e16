/*
 * Draws one line about a member's account in the room, with a glyph, a label and a value. The
 * row's kind decides all three: a join date shows its day, and anything else shows the face and
 * name of the inviter.
 */
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import { AVATAR_SIZES } from "../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../common/controls/people/face-picture.tsx";
import type { PersonFace } from "../../shared/core-port/people.ts";
import styles from "./account-line.module.css";
import type { AccountRow } from "./mod-view-words.ts";

interface AccountLineProps {
  readonly row: AccountRow;
}

/** When a member joined the room, or by whom they were invited. */
export function AccountLine({ row }: AccountLineProps) {
  // The check also narrows the type of `row`, so `day` and `invitedBy` are each read only where
  // they exist.
  const isDate = row.kind === "JoinDate";
  return (
    <li className={styles.line}>
      <Glyph name={isDate ? "CalendarBlank" : "UserPlus"} className={styles.glyph} />
      <span className={styles.label}>{isDate ? "Join Date" : "Join Method"}</span>
      {isDate ? row.day : <Inviter person={row.invitedBy} />}
    </li>
  );
}

function Inviter({ person }: { readonly person: PersonFace }) {
  return (
    <span className={styles.inviter}>
      Invited by
      <FacePicture face={person} size={AVATAR_SIZES.Inline} />
      <span className={styles.name}>{person.displayName}</span>
    </span>
  );
}
