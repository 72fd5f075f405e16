import { Logger } from "../../shared/log.ts";
import type { Vault } from "../secrets/vault.ts";
import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import type { Family, SessionContext } from "./session-context.ts";

const logger = new Logger("matrix-core/session/kept-view");

const NAME = "session/keptView";
const PURPOSE = "kept view";

/**
 * Keeps what the window showed when the app was closed. The next start has it once, and finds none if it is the first
 * after a crash: that one may have gone on long after it.
 */
export function startKeptView({ database, vault }: SessionContext) {
  let view = readView(database, vault);
  return {
    operations: {
      async takeKeptView(): Promise<string | undefined> {
        const taken = view;
        view = undefined;
        return taken;
      },
      async keepView(shown: string): Promise<void> {
        keepValue(database, NAME, Buffer.from(vault.seal(PURPOSE, shown)).toString("base64"));
      },
    },
    close() {},
  } satisfies Family<object>;
}

function readView(database: Database, vault: Vault): string | undefined {
  const sealed = keptValue<string>(database, NAME);
  if (sealed === undefined) return undefined;
  keepValue(database, NAME, undefined);
  try {
    return vault.open(PURPOSE, Buffer.from(sealed, "base64")).toString("utf8");
  } catch (error) {
    logger.warn("what the window showed can't be read", { error });
    return undefined;
  }
}
