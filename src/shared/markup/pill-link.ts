import { PERMALINK_PREFIX, type Pill } from "./document.ts";

/** A pill link found in a line: the pill, and the position right after the link. */
interface PillLink {
  readonly pill: Pill;
  readonly end: number;
}

/**
 * Finds the pill links of one line: `[label](address)`, where the address names a person or a room.
 *
 * Ask for positions in rising order. Each character is then looked at a fixed number of times however many brackets
 * the line holds, which keeps a line of thousands of them cheap.
 */
export class PillLinks {
  readonly #line: string;
  readonly #labelEnd: Ahead;
  readonly #addressEnd: Ahead;

  constructor(line: string) {
    this.#line = line;
    this.#labelEnd = new Ahead((from) => closingBracket(line, from));
    this.#addressEnd = new Ahead((from) => {
      const found = line.slice(from).search(/[)\s]/u);
      return found === -1 ? line.length : from + found;
    });
  }

  /** The pill link that begins with the "[" at this position, if one does. */
  at(position: number): PillLink | undefined {
    const line = this.#line;
    const labelEnd = this.#labelEnd.from(position + 1);
    const addressStart = labelEnd + 2;
    if (!line.startsWith(`](${PERMALINK_PREFIX}`, labelEnd)) return undefined;
    const sigil = line[addressStart + PERMALINK_PREFIX.length];
    if (sigil !== "@" && sigil !== "!" && sigil !== "#") return undefined;
    const addressEnd = this.#addressEnd.from(addressStart);
    if (line[addressEnd] !== ")") return undefined;
    return {
      pill: {
        kind: sigil === "@" ? "Member" : "Room",
        label: line.slice(position + 1, labelEnd).replace(/\\(.)/gsu, "$1"),
        href: line.slice(addressStart, addressEnd),
      },
      end: addressEnd + 1,
    };
  }
}

/** Remembers the last answer of a search forwards: asked again from before that answer, it needs no new search. */
class Ahead {
  readonly #search: (from: number) => number;
  #found = -1;

  constructor(search: (from: number) => number) {
    this.#search = search;
  }

  from(position: number): number {
    if (position > this.#found) this.#found = this.#search(position);
    return this.#found;
  }
}

/** The first "]" that no backslash takes with it; the line's length when there is none. */
function closingBracket(line: string, from: number): number {
  let position = from;
  while (position < line.length && line[position] !== "]") position += line[position] === "\\" ? 2 : 1;
  return Math.min(position, line.length);
}
