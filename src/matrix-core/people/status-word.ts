import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import type { StatusWord } from "./status-data.ts";

const WORD = "people/status-word";

/** What the reader said of their status last: it is on the disk until the homeserver has it. */
export function keepStatusWord(own: Database) {
  let word = keptValue<StatusWord>(own, WORD) ?? {};
  const keep = (next: StatusWord): void => {
    own.durably(() => keepValue(own, WORD, next.chosen || next.custom ? next : undefined));
    word = next;
  };
  return {
    get now() {
      return word;
    },
    say: (news: StatusWord): void => keep({ ...word, ...news }),
    /** The homeserver has taken what was said. What the reader has said since stays. */
    settle({ chosen, custom }: StatusWord): void {
      const isCustomLeft = word.custom !== custom;
      keep({
        chosen: word.chosen === chosen ? undefined : word.chosen,
        custom: isCustomLeft ? word.custom : undefined,
        before: isCustomLeft ? word.before : undefined,
      });
    },
  };
}

export type KeptStatusWord = ReturnType<typeof keepStatusWord>;
