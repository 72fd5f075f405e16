import { useEffect, useState } from "react";
import type { Core } from "../../../common/core/core.ts";
import type { LookMarks } from "../../../shared/core-port/settings.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/settings/appearance/use-look-marks");

/** The marks on which the look's sliders rest; none until the core has answered. */
export function useLookMarks(core: Pick<Core, "lookMarks">): LookMarks | undefined {
  const [marks, setMarks] = useState<LookMarks>();
  useEffect(() => {
    let isShown = true;
    core.lookMarks().then(
      (read) => {
        if (isShown) setMarks(read);
      },
      (error) => logger.warn("the look's marks could not be read", { error }),
    );
    return () => {
      isShown = false;
    };
  }, [core]);
  return marks;
}
