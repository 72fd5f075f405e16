import { useRead } from "../../common/controls/use-read.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/inviting/use-opening-read");

async function readPart<Value>(read: () => Promise<Value>, failed: string): Promise<Value | undefined> {
  try {
    return await read();
  } catch (error) {
    logger.warn("a part of a dialogue could not be read", { failed, error });
    return undefined;
  }
}

/** Reads a part of a dialogue once, when it opens; absent until it is there. `failed` names the part in the log. */
export function useOpeningRead<Value>(read: () => Promise<Value>, failed: string): Value | undefined {
  const value = useRead(read, [failed], readPart<Value>);
  return value === "Reading" ? undefined : value;
}
