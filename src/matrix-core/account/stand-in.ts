import { Logger } from "../../shared/log.ts";
import type { Vault } from "../secrets/vault.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";

const logger = new Logger("matrix-core/account/stand-in");

const NAME = "session/keptView";
const PURPOSE = "kept view";

/**
 * Keeps the window as it was left, which stands in for the page at the next start. That has it once, and finds none if it is
 * the first after a crash: the run that crashed may have gone on long after it.
 */
export function startStandIn({ database, vault }: SessionContext) {
  let kept = readStandIn(database, vault);
  return {
    operations: {
      async takeStandIn(): Promise<string | undefined> {
        const taken = kept;
        kept = undefined;
        return taken;
      },
      async keepStandIn(standIn: string): Promise<void> {
        keepValue(database, NAME, Buffer.from(vault.seal(PURPOSE, standIn)).toString("base64"));
      },
    },
  };
}

function readStandIn(database: Database, vault: Vault): string | undefined {
  const sealed = keptValue<string>(database, NAME);
  if (sealed === undefined) return undefined;
  keepValue(database, NAME, undefined);
  try {
    return vault.open(PURPOSE, Buffer.from(sealed, "base64")).toString("utf8");
  } catch (error) {
    logger.warn("what stands in for the page can't be read", { error });
    return undefined;
  }
}
