import { useEffect, useState } from "react";
import type { ShowToast } from "../../common/controls/toasts/use-toast.ts";
import { useNewest } from "../../common/controls/use-newest.ts";
import type { Core } from "../../common/core/core.ts";
import { DirectorySearch } from "../../common/core/people/directory-search.ts";
import { reasonOf } from "../../shared/core-error.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/inviting/use-directory");

const NOBODY: readonly PersonFace[] = [];

interface FoundPeople {
  /** The trimmed words that they answer. */
  readonly term: string;
  readonly people: readonly PersonFace[];
  /** The homeserver has answered too. */
  readonly isWhole: boolean;
}

/** The people who go by what the reader types in a dialogue: those of their rooms at once, then whom the homeserver finds. */
export function useDirectory(
  core: Pick<Core, "knownPeople" | "searchPeople">,
  toast: ShowToast,
  /** Whoever is there already is not found. */
  roomId?: RoomId,
): {
  /** Takes the reader's new words. */
  readonly type: (term: string) => void;
  /** Who was found for these words so far. */
  readonly peopleFor: (term: string) => readonly PersonFace[];
  /** Whether everybody was asked. */
  readonly hasAnswered: (term: string) => boolean;
  /** The homeserver is asked, and has not answered yet. */
  readonly isSearching: boolean;
} {
  const [found, setFound] = useState<FoundPeople>();
  const [isSearching, setSearching] = useState(false);
  const askings = useNewest();
  const [search] = useState(
    () =>
      new DirectorySearch((term) => core.searchPeople(term, roomId), {
        found: (term, people) => {
          setFound({ term, people, isWhole: true });
          setSearching(false);
        },
        failed: (error) => {
          setSearching(false);
          logger.warn("the directory of people could not be searched", { error });
          toast({ kind: "Failure", text: `The search failed: ${reasonOf(error)}.` });
        },
      }),
  );
  useEffect(() => () => search.close(), [search]);

  const readKnown = async (term: string): Promise<void> => {
    const isNewest = askings.next();
    if (term === "") return;
    try {
      const people = await core.knownPeople(term, roomId);
      if (isNewest()) setFound((now) => (now?.term === term ? now : { term, people, isWhole: false }));
    } catch (error) {
      logger.warn("the people of the reader's rooms could not be searched", { error });
    }
  };
  const answerTo = (term: string) => (found?.term !== "" && found?.term === term.trim() ? found : undefined);
  return {
    type: (term) => {
      search.type(term);
      setSearching(term.trim() !== "");
      void readKnown(term.trim());
    },
    peopleFor: (term) => answerTo(term)?.people ?? NOBODY,
    hasAnswered: (term) => answerTo(term)?.isWhole === true,
    isSearching,
  };
}
