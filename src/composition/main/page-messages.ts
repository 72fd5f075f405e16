/*
 * Checks the shape of values from the page, which arrive as unknown. The guards named "is" test
 * the fields they need, tolerate further ones and leave the value as it is. The functions named
 * "Of" are stricter: they go through exactly, refuse any additional field, and build a new record
 * from the checked parts, or answer undefined.
 */
import {
  type FileSource,
  type PageState,
  START_SETTING_KINDS,
  type StartSettingKind,
  WINDOW_NEED_KINDS,
  type WindowNeed,
} from "../../shared/bridge/payloads.ts";
import { type AppIconChoice, SETTING_CHOICES, type ThemeChoice } from "../../shared/core-port/settings.ts";
import { type Fields, isRecord } from "../../shared/is-record.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";

/** What the page sends is trusted only after its shape was checked here. */

const isMember = <Member>(members: readonly Member[], value: unknown): value is Member =>
  (members as readonly unknown[]).includes(value);

/** The value as a record of exactly these fields, in any order. */
function exactly(value: unknown, names: readonly string[]): Fields | undefined {
  // Equal counts together with every name present rule out extra fields, provided that names holds
  // no duplicates. For ["roomId"], the value { roomId: "a", x: 1 } has two keys against one name
  // and is refused.
  if (!isRecord(value)) return undefined;
  const own = Object.keys(value);
  return own.length === names.length && names.every((name) => Object.hasOwn(value, name)) ? value : undefined;
}

const isId = (value: unknown): value is string => typeof value === "string" && value !== "";
const isOptionalText = (value: unknown): boolean => value === undefined || typeof value === "string";

/**
 * The two optional ids may be missing or undefined, but null is refused.
 */
export const isPageState = (value: unknown): value is PageState =>
  isRecord(value) &&
  typeof value.desktopNotifications === "boolean" &&
  typeof value.autoUpdates === "boolean" &&
  typeof value.unreadTotal === "number" &&
  isOptionalText(value.chosenRoomId) &&
  isOptionalText(value.openThreadRootId);

export const isWindowNeed = (value: unknown): value is { readonly need: WindowNeed } =>
  isRecord(value) && isMember(WINDOW_NEED_KINDS, value.need);

export const isLoginItemChange = (value: unknown): value is { readonly on: boolean } =>
  isRecord(value) && typeof value.on === "boolean";

export const isStartSettingChange = (
  value: unknown,
): value is { readonly setting: StartSettingKind; readonly on: boolean } =>
  isRecord(value) && typeof value.on === "boolean" && isMember(START_SETTING_KINDS, value.setting);

/**
 * Number.isFinite converts nothing, so the string "110" fails while 110 passes; NaN, Infinity, 0
 * and negative numbers fail too. The Number call is for the type checker, as isFinite doesn't
 * narrow the type.
 */
export const isZoom = (value: unknown): value is { readonly percent: number } =>
  isRecord(value) && Number.isFinite(value.percent) && Number(value.percent) > 0;

export const isThemeChoice = (value: unknown): value is { readonly choice: ThemeChoice } =>
  isRecord(value) && isMember(SETTING_CHOICES.theme, value.choice);

export const isAppIconChoice = (value: unknown): value is { readonly choice: AppIconChoice } =>
  isRecord(value) && isMember(SETTING_CHOICES.appIcon, value.choice);

/**
 * Tries the key of a room first, then that of a thread. { roomId: "a", threadRootId: "b" } fails
 * the first test with two keys against one and passes the second. With an empty threadRootId it
 * fails both, so a broken thread key is never taken for its room.
 */
function timelineKeyOf(value: unknown): TimelineKey | undefined {
  const { roomId } = exactly(value, ["roomId"]) ?? {};
  if (isId(roomId)) return { roomId };
  const thread = exactly(value, ["roomId", "threadRootId"]);
  return isId(thread?.roomId) && isId(thread.threadRootId)
    ? { roomId: thread.roomId, threadRootId: thread.threadRootId }
    : undefined;
}

/** The source as a new record of its named fields; none when the value is anything else. */
function fileSourceOf(value: unknown): FileSource | undefined {
  // Both kinds have three fields, so their names tell them apart, and kind must match as well. If
  // the value is no row, row is undefined, timelineKeyOf gives undefined in turn, and the test for
  // a room file follows.
  const row = exactly(value, ["kind", "key", "itemId"]);
  const key = timelineKeyOf(row?.key);
  if (row?.kind === "TimelineRow" && key && isId(row.itemId)) return { kind: row.kind, key, itemId: row.itemId };
  const file = exactly(value, ["kind", "roomId", "eventId"]);
  return file?.kind === "RoomFile" && isId(file.roomId) && isId(file.eventId)
    ? { kind: file.kind, roomId: file.roomId, eventId: file.eventId }
    : undefined;
}

/**
 * The name only has to be a string, so an empty one passes here, unlike the ids inside the source.
 */
export function fileSaveOf(value: unknown): { readonly source: FileSource; readonly name: string } | undefined {
  const save = exactly(value, ["source", "name"]);
  const source = fileSourceOf(save?.source);
  return source && typeof save?.name === "string" ? { source, name: save.name } : undefined;
}

/**
 * The empty record stands in for a refused value so that text can be destructured; it is then
 * undefined and fails the string test. An empty text is accepted.
 */
export function themeFileSaveOf(value: unknown): { readonly text: string } | undefined {
  const { text } = exactly(value, ["text"]) ?? {};
  return typeof text === "string" ? { text } : undefined;
}
