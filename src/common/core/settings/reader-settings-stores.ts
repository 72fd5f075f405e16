import { CoreError } from "../../../shared/core-error.ts";
import type { ReaderSettingsRequests } from "../../../shared/core-port/app-requests.ts";
import type { SettingFlag } from "../../../shared/core-port/settings.ts";
import { WriteChain } from "../../../shared/write-chain.ts";
import type { Calls } from "../core.ts";
import { type ColourThemeSetting, colourThemeIdOf, colourThemeSettingOf } from "./colour-theme-setting.ts";
import { mergedLook } from "./merged-look.ts";
import type { ReaderSettings } from "./reader-settings.ts";
import { type Merge, SettingStore } from "./setting-store.ts";

/** What keeps the settings: the core's own requests. */
export type SettingsKeeper = Calls<ReaderSettingsRequests>;

export interface ReaderSettingsStores extends ReaderSettings {
  /** Completes once every choice has been kept or has failed, those included that are made meanwhile. */
  readonly writesSettled: () => Promise<void>;
}

interface Setting<Value> {
  readonly store: SettingStore<Value>;
  readonly write: (value: Value) => Promise<void>;
}

/** One setting's part in a choice. It shows already. */
interface Change {
  write(): Promise<void>;
  taken(): void;
  dropped(): void;
  /** Has the core go back to what it held before a write that it took. */
  takeBack(): Promise<void>;
}

/** Opens the reader's settings over the core. All their writes wait in one line, in the order of the choices. */
export function openReaderSettings(keeper: SettingsKeeper): ReaderSettingsStores {
  const writes = new WriteChain();
  const theme = settingOf("theme", keeper.theme, keeper.setTheme);
  const deviceDarkTheme = settingOf("deviceDarkTheme", keeper.deviceDarkTheme, keeper.setDeviceDarkTheme);
  const colourTheme = settingOf<ColourThemeSetting>(
    "colourTheme",
    async () => colourThemeSettingOf(await keeper.colourTheme()),
    (setting) => keeper.setColourTheme(colourThemeIdOf(setting)),
  );
  const appIcon = settingOf("appIcon", keeper.appIcon, keeper.setAppIcon);
  const look = settingOf("look", keeper.lookSettings, keeper.setLookSettings, mergedLook);
  const spoilerDisplay = settingOf("spoilerDisplay", keeper.spoilerDisplay, keeper.setSpoilerDisplay);
  const roomsPlacement = settingOf("roomsPlacement", keeper.roomsPlacement, keeper.setRoomsPlacement);
  const searchScope = settingOf("searchScope", keeper.searchScope, keeper.setSearchScope);
  const desktopNotifications = settingOf(
    "desktopNotifications",
    keeper.desktopNotifications,
    keeper.setDesktopNotifications,
  );
  const autoUpdates = settingOf("autoUpdates", keeper.autoUpdates, keeper.setAutoUpdates);
  const verboseLogging = settingOf("verboseLogging", keeper.verboseLogging, keeper.setVerboseLogging);
  const replyMention = settingOf("replyMention", keeper.replyMention, keeper.setReplyMention);

  const flags = new Map<SettingFlag, Setting<boolean>>();
  const flagOf = (flag: SettingFlag): Setting<boolean> => {
    let setting = flags.get(flag);
    if (!setting) {
      setting = settingOf(
        flag,
        () => keeper.settingFlag(flag),
        (on) => keeper.setSettingFlag(flag, on),
      );
      flags.set(flag, setting);
    }
    return setting;
  };

  const chooseAll = (changes: readonly Change[]): Promise<void> => writes.run(() => keepChoice(changes));
  const choosing =
    <Value>(setting: Setting<Value>) =>
    (value: Value): Promise<void> =>
      chooseAll([changeOf(setting, value)]);
  const writingFirst =
    <Value>({ store, write }: Setting<Value>) =>
    (value: Value): Promise<void> =>
      writes.run(async () => {
        await write(value);
        store.hold(value);
      });

  return {
    theme: theme.store,
    deviceDarkTheme: deviceDarkTheme.store,
    colourTheme: colourTheme.store,
    appIcon: appIcon.store,
    look: look.store,
    spoilerDisplay: spoilerDisplay.store,
    roomsPlacement: roomsPlacement.store,
    searchScope: searchScope.store,
    desktopNotifications: desktopNotifications.store,
    autoUpdates: autoUpdates.store,
    verboseLogging: verboseLogging.store,
    replyMention: replyMention.store,
    settingFlag: (flag) => flagOf(flag).store,

    setTheme: (choice) =>
      chooseAll([
        changeOf(colourTheme, { kind: "None" }),
        changeOf(theme, choice),
        ...(choice === "System" || choice === "Light" ? [] : [changeOf(deviceDarkTheme, choice)]),
      ]),
    setColourTheme: ({ id, baseTheme }) =>
      chooseAll([changeOf(colourTheme, { kind: "Chosen", id }), changeOf(theme, baseTheme)]),
    setDeviceDarkTheme: choosing(deviceDarkTheme),
    setAppIcon: choosing(appIcon),
    setLook: choosing(look),
    setSettingFlag: (flag, on) => choosing(flagOf(flag))(on),
    setSpoilerDisplay: choosing(spoilerDisplay),
    setRoomsPlacement: choosing(roomsPlacement),
    setSearchScope: choosing(searchScope),
    setVerboseLogging: choosing(verboseLogging),
    setDesktopNotifications: writingFirst(desktopNotifications),
    setAutoUpdates: writingFirst(autoUpdates),
    setReplyMention: writingFirst(replyMention),

    lookMarks: keeper.lookMarks,
    defaultLook: keeper.defaultLookSettings,
    lookSheet: keeper.lookSheet,
    writesSettled: () => writes.settled(),
  };
}

function settingOf<Value>(
  name: string,
  read: () => Promise<Value>,
  write: (value: Value) => Promise<void>,
  merge?: Merge<Value>,
): Setting<Value> {
  return { store: new SettingStore(name, read, merge), write };
}

function changeOf<Value>({ store, write }: Setting<Value>, value: Value): Change {
  const choice = store.choose(value);
  let written = value;
  return {
    write() {
      written = choice.valueToWrite();
      return write(written);
    },
    taken: () => choice.taken(written),
    dropped: choice.dropped,
    async takeBack() {
      const before = choice.valueBefore();
      try {
        if (before) await write(before.value);
        else store.hold(written);
      } catch (error) {
        if (!holdsForThisRun(error)) store.hold(written);
      }
    },
  };
}

/** The core has taken a value but can't keep it for the next start. */
const holdsForThisRun = (error: unknown): boolean => error instanceof CoreError && error.kind === "Store";

/**
 * Writes the changes of one choice in order. When the core refuses one, those before it are taken back, so that the
 * page and the core agree on the whole choice.
 */
async function keepChoice(changes: readonly Change[]): Promise<void> {
  const written: Change[] = [];
  let notKept: unknown;
  for (const change of changes) {
    try {
      await change.write();
    } catch (error) {
      if (!holdsForThisRun(error)) {
        for (const each of changes) each.dropped();
        for (const each of written.toReversed()) await each.takeBack();
        throw error;
      }
      notKept ??= error;
    }
    written.push(change);
  }
  for (const change of changes) change.taken();
  if (notKept !== undefined) throw notKept;
}
