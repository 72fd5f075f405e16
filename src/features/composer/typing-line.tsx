import { useEffect, useState } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { TypingPerson } from "../../shared/core-port/people.ts";
import styles from "./typing-line.module.css";
import { typingPieces } from "./typing-pieces.ts";

const NOBODY: readonly TypingPerson[] = [];

/** The people who are typing in a room; nobody without a room. */
export function useTypingPeople(core: Pick<Core, "followTyping">, roomId: RoomId | undefined): readonly TypingPerson[] {
  const [told, setTold] = useState({ roomId, people: NOBODY });
  useEffect(() => {
    if (roomId === undefined) return;
    return core.followTyping(roomId, (people) => setTold({ roomId, people }));
  }, [core, roomId]);
  return roomId !== undefined && told.roomId === roomId ? told.people : NOBODY;
}

interface TypingLineProps {
  readonly people: readonly TypingPerson[];
  /** The dots move while the window has the focus. */
  readonly active: boolean;
}

/** The typing indicator: says who is typing, over the foot of the timeline. */
export function TypingLine({ people, active }: TypingLineProps) {
  const pieces = typingPieces(people);
  if (!pieces) return null;
  return (
    <div role="status" aria-label="Typing" data-passing className={styles.line}>
      <span aria-hidden="true" className={classNames(styles.dots, active && styles.active)}>
        <span />
        <span />
        <span />
      </span>
      <span className={styles.words}>
        {pieces.map(({ text, name }, index) =>
          // As something of its own the name would be said first, and then again with the sentence.
          name ? (
            <strong key={index} role="none">
              {text}
            </strong>
          ) : (
            text
          ),
        )}
      </span>
    </div>
  );
}
