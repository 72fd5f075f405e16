import type { EmojiSection } from "../../../shared/core-port/emoji.ts";

const FACE_WORD = /\bface\b/;

/** The emoji that an emoji button may show under the pointer: the faces among the people. */
export function buttonFaces(sections: readonly EmojiSection[]): readonly string[] {
  const people = sections.find(({ category }) => category === "People");
  return people ? people.emoji.filter(({ name }) => FACE_WORD.test(name)).map(({ emoji }) => emoji) : [];
}

/** Another face than the one before, if there is another; `random` is at least 0 and below 1. */
export function nextFace(faces: readonly string[], previous: string | undefined, random: number): string | undefined {
  const others = faces.length > 1 ? faces.filter((face) => face !== previous) : faces;
  return others[Math.floor(random * others.length)];
}
