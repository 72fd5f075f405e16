import { CoreError, reasonOf } from "../../shared/core-error.ts";
import { SKIN_TONES } from "../../shared/core-port/emoji.ts";
import {
  APP_ICON_CHOICES,
  type DarkThemeChoice,
  DEFAULT_ROOMS_PLACEMENT,
  DEFAULT_SEARCH_SCOPE,
  type LookSettings,
  type MessageDisplay,
  type RoomsPlacement,
  type SearchScope,
  type SettingFlag,
  type SpoilerDisplay,
  THEME_CHOICES,
  type UiDensity,
} from "../../shared/core-port/settings.ts";
import { checkLook, defaultLookSettings } from "../../shared/look/look-settings.ts";
import type { AppDatabase } from "./app-database.ts";

/** A setting's value before the reader chose one, and the check of what comes in; it throws the reason of a refusal. */
interface Setting<Value> {
  readonly initial: Value;
  readonly check: (value: Value) => void;
}

function choice<Value extends string>(initial: Value, ...others: Value[]): Setting<Value> {
  return {
    initial,
    check: (value) => {
      if (value !== initial && !others.includes(value)) throw new Error(`${String(value)} is none of the choices`);
    },
  };
}

function toggle(initial: boolean): Setting<boolean> {
  return {
    initial,
    check: (value) => {
      if (typeof value !== "boolean") throw new Error("a switch is either on or off");
    },
  };
}

/** A value that may be absent. */
function optional<Value>(isRight: (value: Value) => boolean, reason: string): Setting<Value | undefined> {
  return {
    initial: undefined,
    check: (value) => {
      if (value !== undefined && !isRight(value)) throw new Error(reason);
    },
  };
}

const DENSITY = choice<UiDensity>("Default", "Compact", "Spacious");
const DISPLAY = choice<MessageDisplay>("Default", "Compact");

const SETTINGS = {
  desktopNotifications: toggle(true),
  autoUpdates: toggle(true),
  verboseLogging: toggle(false),
  replyMention: toggle(true),
  lookSettings: {
    initial: defaultLookSettings(),
    check(look: LookSettings) {
      checkLook(look);
      DENSITY.check(look.uiDensity);
      DISPLAY.check(look.messageDisplay);
    },
  },
  theme: choice(...THEME_CHOICES),
  deviceDarkTheme: choice<DarkThemeChoice>("Dark", "Ash", "Onyx"),
  colourTheme: optional((id: string) => /^[A-Z0-9_]{1,64}$/.test(id), "that is no colour theme"),
  appIcon: choice(...APP_ICON_CHOICES),
  spoilerDisplay: choice<SpoilerDisplay>("OnClick", "Moderated", "Always"),
  roomsPlacement: choice<RoomsPlacement>(DEFAULT_ROOMS_PLACEMENT, "DirectMessages", "HomeSection"),
  searchScope: choice<SearchScope>(DEFAULT_SEARCH_SCOPE, "Place"),
  emojiSkinTone: choice(...SKIN_TONES),
  channelListWidth: optional((width: number) => Number.isFinite(width) && width > 0, "that is no width"),
};

const FLAGS: Readonly<Record<SettingFlag, Setting<boolean>>> = {
  UnderlineLinks: toggle(false),
  SwitchIndicators: toggle(false),
  SaturateCustomColours: toggle(false),
  SyncContrast: toggle(true),
  ReducedMotion: toggle(false),
  SyncMotion: toggle(true),
  GifsWhenFocused: toggle(true),
  LinkMedia: toggle(true),
  UploadedMedia: toggle(true),
  Embeds: toggle(true),
  Reactions: toggle(true),
  ThreadSplitView: toggle(true),
  ReadReceipts: toggle(true),
  ChatPreview: toggle(true),
  ConvertEmoticons: toggle(true),
  SendButton: toggle(false),
  Spellcheck: toggle(true),
};

export type SettingName = keyof typeof SETTINGS;
export type SettingValue<Name extends SettingName> =
  (typeof SETTINGS)[Name] extends Setting<infer Value> ? Value : never;

/**
 * The reader's settings. A write fails with the kind "InvalidSetting" when the value can't be, and with "Store" when
 * it is in force but could not be kept for the next start.
 */
export interface SettingsStore {
  read<Name extends SettingName>(name: Name): SettingValue<Name>;
  write<Name extends SettingName>(name: Name, value: SettingValue<Name>): void;
  isOn(flag: SettingFlag): boolean;
  turn(flag: SettingFlag, on: boolean): void;
}

export function openSettings(database: AppDatabase): SettingsStore {
  const values = new Map<string, unknown>();
  const read = <Value>(key: string, setting: Setting<Value>): Value => {
    if (!values.has(key)) values.set(key, keptValue(database.settings.get(key), setting));
    return values.get(key) as Value;
  };
  const write = <Value>(key: string, setting: Setting<Value>, value: Value): void => {
    try {
      setting.check(value);
    } catch (error) {
      throw new CoreError({ kind: "InvalidSetting", message: reasonOf(error) });
    }
    values.set(key, value);
    database.keepSetting(key, value === undefined ? undefined : JSON.stringify(value));
  };
  const flagOf = (flag: SettingFlag): Setting<boolean> => {
    if (Object.hasOwn(FLAGS, flag)) return FLAGS[flag];
    throw new CoreError({ kind: "InvalidSetting", message: `there is no switch ${String(flag)}` });
  };
  return {
    read: (name) => read(name, SETTINGS[name] as Setting<unknown>) as SettingValue<typeof name>,
    write: (name, value) => write(name, SETTINGS[name] as Setting<unknown>, value),
    isOn: (flag) => read(`flag ${flag}`, flagOf(flag)),
    turn: (flag, on) => write(`flag ${flag}`, flagOf(flag), on),
  };
}

/** What the file holds, or the initial value when it holds nothing or something that this version does not take. */
function keptValue<Value>(kept: string | undefined, { initial, check }: Setting<Value>): Value {
  if (kept === undefined) return initial;
  try {
    const value = JSON.parse(kept) as Value;
    check(value);
    return value;
  } catch {
    return initial;
  }
}
