/*
 * Reads the slider marks from the core for a component. A failed read is logged and gives
 * undefined, just like one still running, so callers handle both alike.
 */
import { useRead } from "../../../common/controls/use-read.ts";
import type { Core } from "../../../common/core/core.ts";
import type { LookMarks } from "../../../shared/core-port/settings.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/settings/appearance/use-look-marks");

async function readMarks(core: Pick<Core, "lookMarks">): Promise<LookMarks | undefined> {
  try {
    // The await is needed here: a promise returned bare would reject outside this try.
    return await core.lookMarks();
  } catch (error) {
    logger.warn("the look's marks could not be read", { error });
    return undefined;
  }
}

/** The marks on which the look's sliders rest; none until the core has answered. */
export function useLookMarks(core: Pick<Core, "lookMarks">): LookMarks | undefined {
  const marks = useRead(core, [], readMarks);
  return marks === "Reading" ? undefined : marks;
}
