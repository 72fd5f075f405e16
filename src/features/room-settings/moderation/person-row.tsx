/*
 * Draws one person of the invited or banned list, with the words for the kind taken from
 * moderation-words. The row only reports the press; what is asked and sent is up to the onAct it
 * was given.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import { PersonWords } from "../../../common/controls/people/person-words.tsx";
import type { ModeratedPerson } from "../../../shared/core-port/people.ts";
import { byLineOf, LIST_WORDS } from "./moderation-words.ts";
import styles from "./person-row.module.css";
import type { ListKind } from "./use-moderated-list.ts";

interface PersonRowProps {
  readonly entry: ModeratedPerson;
  readonly kind: ListKind;
  /** Absent where the reader may not act. */
  readonly onAct: (() => void) | undefined;
}

/** An invited or banned person. */
export function PersonRow({ entry, kind, onAct }: PersonRowProps) {
  const { person } = entry;
  // Undefined if neither the acting person nor a day or reason is known, and then the line is left
  // out. A ban without a known person but with the reason "spam" reads "Banned: spam".
  const byLine = byLineOf(kind, entry);
  return (
    <li aria-label={person.displayName} className={styles.row}>
      <FacePicture face={person} size={AVATAR_SIZES.List} />
      <PersonWords person={person}>{byLine && <div className={styles.by}>{byLine}</div>}</PersonWords>
      {onAct && (
        <Button kind="Danger" type="button" onClick={() => onAct()}>
          {LIST_WORDS[kind].action}
        </Button>
      )}
    </li>
  );
}
