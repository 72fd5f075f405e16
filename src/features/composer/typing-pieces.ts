import { nameInSentence } from "../../common/controls/name-in-sentence.ts";
import type { TypingPerson } from "../../shared/core-port/people.ts";

interface TypingPiece {
  readonly text: string;
  /** The text is a person's name. */
  readonly name: boolean;
}

const nameOf = ({ name }: TypingPerson): TypingPiece => ({ text: nameInSentence(name), name: true });
const words = (text: string): TypingPiece => ({ text, name: false });

/** The words on the people who are typing; none for nobody. */
export function typingPieces([first, second, ...others]: readonly TypingPerson[]): readonly TypingPiece[] | undefined {
  if (!first) return undefined;
  if (!second) return [nameOf(first), words(" is typing…")];
  if (others.length > 0) return [words("Several people are typing…")];
  return [nameOf(first), words(" and "), nameOf(second), words(" are typing…")];
}
