import { Logger } from "../../shared/log.ts";
import type { ReadableStore } from "./readable-store.ts";
import { ValueStore } from "./value-store.ts";

const logger = new Logger("common/core/late-module");

/** By then the first rooms and messages are drawn. What loads earlier would keep them waiting. */
const AHEAD_AFTER_MS = 1000;

interface LateModule<Part> extends ReadableStore<Part | undefined> {
  readonly load: () => Promise<void>;
}

const loads: LateModule<unknown>["load"][] = [];

/**
 * A part of the page's script that is loaded lazily, so that the first paint does not wait for it: nothing until somebody
 * has loaded it, and `instead` if that fails.
 */
export function lateModule<Part>(fetch: () => Promise<Part>, instead?: Part): LateModule<Part> {
  const { subscribe, snapshot, set } = new ValueStore<Part | undefined>(undefined);
  let loading: Promise<void> | undefined;
  const load = (): Promise<void> => {
    loading ??= fetch().then(set, (error: unknown) => {
      logger.error("a part of the page's script could not be loaded", { error });
      set(instead);
    });
    return loading;
  };
  loads.push(load);
  return { subscribe, snapshot, load };
}

/** Preloads all of them one after another, each when the page has nothing else to do. */
export async function loadModulesAhead(): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, AHEAD_AFTER_MS));
  for (const load of loads) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    await load();
  }
}
