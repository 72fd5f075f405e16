import { isConversation } from "../../../common/controls/room-drawing.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import { useSetting } from "../../../common/core/settings/use-setting.ts";
import { holdsForThisRun } from "../../../shared/core-error.ts";
import type { SearchScope } from "../../../shared/core-port/settings.ts";
import { Logger } from "../../../shared/log.ts";
import type { SearchOrigin } from "../search-origin.ts";

const logger = new Logger("features/search/results/use-search-scope");

export const SEARCH_SCOPE_NOT_SAVED = "The search setting could not be saved for the next start.";

/** How far a search from there can reach: its room, or the whole place round it. */
export const scopeChoicesOf = ({ place, room }: SearchOrigin) =>
  [
    { key: "Room", label: isConversation(room) ? "Search this DM" : "Search this channel" },
    { key: "Place", label: place.kind === "Home" ? "Search all DMs" : "Search this space" },
  ] as const satisfies readonly { readonly key: SearchScope; readonly label: string }[];

/** The reader's setting of how far a search reaches. `onKept` runs once the core searches by a new choice. */
export function useSearchScope(
  core: Pick<Core, "setting" | "setSetting">,
  onKept: () => void,
): { readonly scope: SearchScope; readonly choose: (scope: SearchScope) => Promise<void> } {
  const toast = useToast();
  const scope = useSetting(core, "searchScope");
  return {
    scope,
    choose: async (choice) => {
      if (choice === scope) return;
      try {
        await core.setSetting("searchScope", choice);
        onKept();
      } catch (error) {
        logger.warn("the search's scope could not be kept", { scope: choice, error });
        if (holdsForThisRun(error)) toast({ kind: "Failure", text: SEARCH_SCOPE_NOT_SAVED });
      }
    },
  };
}
