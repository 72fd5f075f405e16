import { useEffect, useState } from "react";
import type { ShowToast } from "../../common/controls/toasts/use-toast.ts";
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
}

/** The people whom the homeserver's directory finds for what the reader types in a dialogue. */
export function useDirectory(
  core: Pick<Core, "searchPeople">,
  toast: ShowToast,
  /** Whoever is there already is not found. */
  roomId?: RoomId,
): {
  /** Takes the reader's new words. */
  readonly type: (term: string) => void;
  /** Who was found for these words; nobody while their answer is out. */
  readonly peopleFor: (term: string) => readonly PersonFace[];
  readonly hasAnswered: (term: string) => boolean;
} {
  const [found, setFound] = useState<FoundPeople>();
  const [search] = useState(
    () =>
      new DirectorySearch((term) => core.searchPeople(term, roomId), {
        found: (term, people) => setFound({ term, people }),
        failed: (error) => {
          logger.warn("the directory of people could not be searched", {
            error,
          });
          toast({
            kind: "Failure",
            text: `The search failed: ${reasonOf(error)}.`,
          });
        },
      }),
  );
  useEffect(() => () => search.close(), [search]);
  const answerTo = (term: string) => (found?.term !== "" && found?.term === term.trim() ? found : undefined);
  return {
    type: (term) => search.type(term),
    peopleFor: (term) => answerTo(term)?.people ?? NOBODY,
    hasAnswered: (term) => answerTo(term) !== undefined,
  };
}
