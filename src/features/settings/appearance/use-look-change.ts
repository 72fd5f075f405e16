import type { Core } from "../../../common/core/core.ts";
import type { LookSettings } from "../../../shared/core-port/settings.ts";
import type { FailureWords } from "../failure-words.ts";
import { useKept } from "../rows/use-kept.ts";

/** Changes single fields of the reader's look. Before the look is known it does nothing. */
export function useLookChange(
  core: Pick<Core, "setting" | "setSetting">,
  words: FailureWords,
): (change: Partial<LookSettings>) => void {
  const keep = useKept();
  return (change) => {
    const look = core.setting("lookSettings").snapshot();
    if (look) keep(core.setSetting("lookSettings", { ...look, ...change }), words);
  };
}
