import { Logger } from "../../shared/log.ts";
import type { ReadableStore } from "./readable-store.ts";
import { ValueStore } from "./value-store.ts";

const logger = new Logger("common/core/late-module");

/** A part of the page's script that the first paint does not wait for; nothing until it is there. */
export function lateModule<Module>(loading: Promise<Module>): ReadableStore<Module | undefined> {
  const store = new ValueStore<Module | undefined>(undefined);
  loading.then(store.set, (error) => logger.error("a part of the page's script could not be loaded", { error }));
  return store;
}
