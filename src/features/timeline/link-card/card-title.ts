import { ELLIPSIS } from "../../../common/controls/progress-lines.ts";

/** What a title takes at most, as UTF-8. */
const TITLE_BYTES = 70;

const encoder = new TextEncoder();
const bytesOf = (text: string): number => encoder.encode(text).length;

/** The title of a link card: cut where it is too long, but never within a character. */
export function cardTitle(title: string): string {
  if (bytesOf(title) <= TITLE_BYTES) return title;
  let room = TITLE_BYTES - bytesOf(ELLIPSIS);
  let kept = "";
  for (const character of title) {
    room -= bytesOf(character);
    if (room < 0) break;
    kept += character;
  }
  return `${kept}${ELLIPSIS}`;
}
