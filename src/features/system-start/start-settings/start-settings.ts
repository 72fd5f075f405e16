/*
 * Turns the text of the settings file into settings and back. Reading parses the text to an
 * object, or to an empty one if that fails, and then looks up each known key, with the default in
 * place of anything that is no boolean. Writing picks the same keys, so unknown ones are dropped
 * in both directions.
 */
import { START_SETTING_KINDS, type StartSettings } from "../../../shared/bridge/payloads.ts";
import { type Fields, isRecord } from "../../../shared/is-record.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/system-start/start-settings/start-settings");

export const DEFAULT_START_SETTINGS: StartSettings = {
  startMinimised: false,
  minimiseToTray: true,
  hardwareAcceleration: true,
};

/** The settings that a file's text holds, each key on its own: what can't be read takes its default. */
export function startSettingsOf(text: string): StartSettings {
  const kept = parsedObject(text);
  // For {"minimiseToTray": false} the pairs carry false for that key and the defaults for the
  // others.
  const read = START_SETTING_KINDS.map((kind) => [kind, booleanOr(DEFAULT_START_SETTINGS[kind], kept[kind])]);
  return Object.fromEntries(read) as StartSettings;
}

/** The file's whole text: the three keys and nothing else. */
export function startSettingsText(settings: StartSettings): string {
  const kept = Object.fromEntries(START_SETTING_KINDS.map((kind) => [kind, settings[kind]]));
  return `${JSON.stringify(kept, undefined, 2)}\n`;
}

function parsedObject(text: string): Fields {
  try {
    const value: unknown = JSON.parse(text);
    if (isRecord(value)) return value;
    logger.warn("the start settings are no JSON object and read as their defaults");
  } catch (error) {
    logger.warn("the start settings are no JSON and read as their defaults", { error });
  }
  return {};
}

function booleanOr(fallback: boolean, value: unknown): boolean {
  if (typeof value === "boolean") return value;
  // An absent key takes its default silently; a present value of another type, null included, is
  // logged too.
  if (value !== undefined) logger.warn("a start setting of the wrong kind reads as its default", { value, fallback });
  return fallback;
}
