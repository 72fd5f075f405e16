import { holdsForThisRun } from "../../../shared/core-error.ts";
import type { ReaderSettingsRequests } from "../../../shared/core-port/app-requests.ts";
import type { SettingChange, SettingFlag, SettingName, SettingValue } from "../../../shared/core-port/settings.ts";
import { WriteChain } from "../../../shared/write-chain.ts";
import type { Calls } from "../core.ts";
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

/** Other processes act on these, so that a choice shows only once the core has taken it. */
const SHOWN_ONCE_TAKEN: ReadonlySet<SettingName> = new Set(["desktopNotifications", "autoUpdates", "replyMention"]);

/** How a choice is put onto another one that the core still has to answer, where it does not replace the whole value. */
const MERGES: { readonly [Name in SettingName]?: Merge<SettingValue<Name>> } = { lookSettings: mergedLook };

/** Opens the reader's settings over the core. All their writes wait in one line, in the order of the choices. */
export function openReaderSettings(keeper: SettingsKeeper): ReaderSettingsStores {
  const writes = new WriteChain();
  const settings = new Map<string, unknown>();
  const kept = <Value>(name: string, make: () => Setting<Value>): Setting<Value> => {
    const setting = (settings.get(name) as Setting<Value> | undefined) ?? make();
    settings.set(name, setting);
    return setting;
  };
  const settingOf = <Name extends SettingName>(name: Name): Setting<SettingValue<Name>> =>
    kept(name, () => ({
      store: new SettingStore(name, () => keeper.setting(name) as Promise<SettingValue<Name>>, MERGES[name]),
      write: (value) => keeper.setSetting(...([name, value] as SettingChange)),
    }));
  const flagOf = (flag: SettingFlag): Setting<boolean> =>
    kept(flag, () => ({
      store: new SettingStore(flag, () => keeper.settingFlag(flag)),
      write: (on) => keeper.setSettingFlag(flag, on),
    }));

  const choose = (...changes: readonly Change[]): Promise<void> => writes.run(() => keepChoice(changes));
  const writeFirst = <Value>({ store, write }: Setting<Value>, value: Value): Promise<void> =>
    writes.run(async () => {
      await write(value);
      store.hold(value);
    });

  return {
    setting: (name) => settingOf(name).store,
    setSetting: (name, value) =>
      SHOWN_ONCE_TAKEN.has(name) ? writeFirst(settingOf(name), value) : choose(changeOf(settingOf(name), value)),
    settingFlag: (flag) => flagOf(flag).store,
    setSettingFlag: (flag, on) => choose(changeOf(flagOf(flag), on)),

    setTheme: (theme) =>
      choose(
        changeOf(settingOf("colourTheme"), "None"),
        changeOf(settingOf("theme"), theme),
        ...(theme === "System" || theme === "Light" ? [] : [changeOf(settingOf("deviceDarkTheme"), theme)]),
      ),
    setColourTheme: ({ id, baseTheme }) =>
      choose(changeOf(settingOf("colourTheme"), id), changeOf(settingOf("theme"), baseTheme)),

    lookMarks: keeper.lookMarks,
    defaultLook: keeper.defaultLookSettings,
    lookSheet: keeper.lookSheet,
    writesSettled: () => writes.settled(),
  };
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
