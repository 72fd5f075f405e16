/*
 * Opens the app's database once and builds on it the settings, places and emoji uses, which all
 * write through that one connection. The operations are thin asynchronous wrappers around these
 * stores. The emoji book is loaded only when something first asks for it, and is then shared.
 */
import type { EmojiEntry, EmojiSection, SkinTone } from "../../shared/core-port/emoji.ts";
import type { Place, RememberedPlaces } from "../../shared/core-port/rooms.ts";
import type { SettingChange, SettingFlag, SettingName, SettingValue } from "../../shared/core-port/settings.ts";
import { openAppDatabase } from "./app-database.ts";
import { type EmojiBook, openEmojiBook } from "./emoji.ts";
import { type EmojiUses, readEmojiUses } from "./emoji-uses.ts";
import { openPlaces } from "./places.ts";
import { openSettings, type SettingsStore } from "./settings-store.ts";

/** The part of the app's operations that needs no account. They answer in the order of the calls. */
export interface AppParts {
  /**
   * Derived from the function below, so an operation added there appears here without a second
   * declaration.
   */
  readonly operations: ReturnType<typeof operationsOf>;
  readonly settings: SettingsStore;
  /** Counts a used emoji for the frequent ones; never fails. */
  readonly emojiUsed: (emoji: string) => void;
  /** Makes the remembered places those of a first start: they are of the account that was signed in. Never fails. */
  readonly forgetPlaces: () => void;
  /** The rooms that were open, the latest first. */
  readonly recentRooms: () => readonly string[];
  readonly emoji: () => Promise<EmojiBook>;
  readonly close: () => void;
}

export function openAppParts(folder: string): AppParts {
  const database = openAppDatabase(folder);
  const settings = openSettings(database);
  const places = openPlaces(database);
  const emojiUses = readEmojiUses(database);
  // Holds the promise and not the finished book, so calls that come while it is loading share that
  // one load.
  let book: Promise<EmojiBook> | undefined;
  const emoji = (): Promise<EmojiBook> => {
    book ??= openEmojiBook(emojiUses);
    return book;
  };
  // `forget`, `recentRooms` and `close` can be handed on bare because they work on enclosed
  // variables and not on `this`.
  return {
    operations: operationsOf(settings, places, emojiUses, emoji),
    settings,
    // `void` leaves the promise unawaited: the caller goes on at once, and the use is counted when
    // the book is there.
    emojiUsed: (used) => void emoji().then((opened) => opened.used(used)),
    forgetPlaces: places.forget,
    recentRooms: places.recentRooms,
    emoji,
    close: database.close,
  };
}

function operationsOf(
  settings: SettingsStore,
  places: ReturnType<typeof openPlaces>,
  emojiUses: EmojiUses,
  emoji: () => Promise<EmojiBook>,
) {
  // Read anew at each call, so a changed skin tone shows in the next answer without reloading the
  // book.
  const tone = (): SkinTone => settings.read("emojiSkinTone");
  return {
    setting: async <Name extends SettingName>(name: Name): Promise<SettingValue<Name>> => settings.read(name),
    // Being `async` turns an error thrown by the store into a rejected promise. The rest tuple
    // passes name and value on as a pair.
    setSetting: async (...change: SettingChange): Promise<void> => settings.write(...change),
    settingFlag: async (flag: SettingFlag): Promise<boolean> => settings.isOn(flag),
    setSettingFlag: async (flag: SettingFlag, on: boolean): Promise<void> => settings.turn(flag, on),

    rememberedPlaces: async (): Promise<RememberedPlaces> => places.read(),
    rememberPlace: async (place: Place): Promise<void> => places.rememberPlace(place),
    rememberRoom: async (place: Place, roomId: string): Promise<void> => places.rememberRoom(place, roomId),
    forgetHomeRoom: async (): Promise<void> => places.forgetHomeRoom(),

    emojiSections: async (): Promise<readonly EmojiSection[]> => (await emoji()).sections(tone()),
    searchEmoji: async (text: string): Promise<readonly EmojiEntry[]> => (await emoji()).search(text, tone()),
    // Asks the uses directly, so the quick bar does not make the emoji book load.
    quickReactions: async (count: number): Promise<readonly string[]> => emojiUses.favourites(count, tone()),
  };
}
