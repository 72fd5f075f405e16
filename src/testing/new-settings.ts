import { openSettings, type SettingsStore } from "../matrix-core/app/settings-store.ts";

/** The settings of a reader who has chosen nothing yet. */
export const newSettings = (): SettingsStore =>
  openSettings({ settings: new Map(), emojiUse: [], keepSetting() {}, keepEmojiUse() {}, close() {} });
