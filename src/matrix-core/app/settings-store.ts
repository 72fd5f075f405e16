import { CoreError, reasonOf } from "../../shared/core-error.ts";
import {
  type ChoiceName,
  type MessageDisplay,
  SETTING_CHOICES,
  SETTING_FLAGS,
  type SettingChange,
  type SettingFlag,
  type SettingName,
  type SettingValue,
  type UiDensity,
} from "../../shared/core-port/settings.ts";
import { isRecord } from "../../shared/is-record.ts";
import { Listeners } from "../../shared/listeners.ts";
import { checkLook, defaultLookSettings } from "../../shared/look/look-settings.ts";
import type { AppDatabase } from "./app-database.ts";

/** A setting's value before the reader chose one, and the check of what comes in; it throws the reason of a refusal. */
interface Setting<Value> {
  readonly initial: Value;
  check(value: Value): void;
}

/** One of a few values, the first of which is the initial one. */
function choice<Value>(values: readonly [Value, ...Value[]]): Setting<Value> {
  return {
    initial: values[0],
    check(value) {
      if (!values.includes(value)) throw new Error(`${String(value)} is none of the choices`);
    },
  };
}

const DENSITY = choice<UiDensity>(["Default", "Compact", "Spacious"]);
const DISPLAY = choice<MessageDisplay>(["Default", "Compact"]);

const OPEN_SETTINGS: { readonly [Name in Exclude<SettingName, ChoiceName>]: Setting<SettingValue<Name>> } = {
  lookSettings: {
    initial: defaultLookSettings(),
    check(look) {
      checkLook(look);
      DENSITY.check(look.uiDensity);
      DISPLAY.check(look.messageDisplay);
    },
  },
  colourTheme: {
    initial: "None",
    check(id) {
      if (id !== "None" && !/^[A-Z0-9_]{1,64}$/.test(id)) throw new Error("that is no colour theme");
    },
  },
  channelListWidth: {
    initial: "Default",
    check(width) {
      if (width !== "Default" && !(Number.isFinite(width) && width > 0)) throw new Error("that is no width");
    },
  },
};

const keyOfFlag = (flag: SettingFlag): string => `flag ${flag}`;

/** Every setting by the name under which the file keeps it. */
const SETTINGS = new Map<string, Setting<unknown>>([
  ...Object.entries(SETTING_FLAGS).map(
    ([flag, initial]) => [keyOfFlag(flag as SettingFlag), choice([initial, !initial])] as const,
  ),
  ...Object.entries(SETTING_CHOICES).map(([name, values]) => [name, choice<boolean | string>(values)] as const),
  ...Object.entries(OPEN_SETTINGS),
]);

/**
 * The reader's settings. A write fails with the kind "InvalidSetting" when the value can't be, and with "Store" when
 * it is in force but could not be kept for the next start.
 */
export interface SettingsStore {
  read<Name extends SettingName>(name: Name): SettingValue<Name>;
  write(...change: SettingChange): void;
  isOn(flag: SettingFlag): boolean;
  turn(flag: SettingFlag, on: boolean): void;
  /** Hears of each change, also of one that holds for this run only. */
  follow(listener: () => void): () => void;
}

export function openSettings(database: AppDatabase): SettingsStore {
  const values = new Map<string, unknown>();
  const changes = new Listeners<[]>();
  const read = (key: string): unknown => {
    if (!values.has(key)) values.set(key, keptValue(database.settings.get(key), settingOf(key)));
    return values.get(key);
  };
  const write = (key: string, value: unknown): void => {
    const { check } = settingOf(key);
    try {
      check(value);
    } catch (error) {
      throw new CoreError({ kind: "InvalidSetting", message: reasonOf(error) });
    }
    values.set(key, value);
    try {
      database.keepSetting(key, JSON.stringify(value));
    } finally {
      changes.tell();
    }
  };
  return {
    read: (name) => read(name) as SettingValue<typeof name>,
    write,
    isOn: (flag) => read(keyOfFlag(flag)) as boolean,
    turn: (flag, on) => write(keyOfFlag(flag), on),
    follow: (listener) => changes.add(listener),
  };
}

function settingOf(key: string): Setting<unknown> {
  const setting = SETTINGS.get(key);
  if (setting) return setting;
  throw new CoreError({ kind: "InvalidSetting", message: `there is no setting ${key}` });
}

/**
 * What the file holds, or the initial value when it holds nothing or something that this version does not take. Of a record
 * that goes for each field: another version may know fewer of them, or other values.
 */
function keptValue<Value>(kept: string | undefined, { initial, check }: Setting<Value>): Value {
  const checked = (value: Value, otherwise: Value): Value => {
    try {
      check(value);
      return value;
    } catch {
      return otherwise;
    }
  };
  const parsed = parsedJson(kept);
  if (!isRecord(initial)) return parsed === undefined ? initial : checked(parsed as Value, initial);
  if (!isRecord(parsed)) return initial;
  let value: Value = initial;
  for (const name of Object.keys(initial)) {
    if (name in parsed) value = checked({ ...value, [name]: parsed[name] }, value);
  }
  return value;
}

function parsedJson(text = ""): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
