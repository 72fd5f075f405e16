import { useEffect, useState } from "react";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/inviting/use-opening-read");

/** Reads a part of a dialogue once, when it opens; absent until it is there. `failed` names the part in the log. */
export function useOpeningRead<Value>(read: () => Promise<Value>, failed: string): Value | undefined {
  const [value, setValue] = useState<Value>();
  useEffect(() => {
    let isOpen = true;
    read().then(
      (answer) => {
        if (isOpen) setValue(() => answer);
      },
      (error) =>
        logger.warn("a part of a dialogue could not be read", {
          failed,
          error,
        }),
    );
    return () => {
      isOpen = false;
    };
  }, [read, failed]);
  return value;
}
