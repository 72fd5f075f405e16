/*
 * Exercises the app parts on real database files in temporary folders, where opening the same
 * folder again plays the part of a restart. A second, raw SQLite connection writes rows that the
 * operations would not write, or holds a lock so that writes fail. The checks cover what reaches
 * the disk, what holds in memory when it does not, and how emoji are sorted, searched and counted.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterAll, expect, test } from "vitest";
import { defaultLookSettings } from "../../shared/look/look-settings.ts";
import { openAppParts } from "./app-operations.ts";

const folders: string[] = [];
afterAll(() => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

/**
 * Each call gives a folder of its own, so no test sees another's "app.db"; noting it in `folders`
 * lets the last step delete it.
 */
function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "talvero-app-"));
  folders.push(folder);
  return folder;
}

test("settings, switches, places and the list's width are there again after a restart", async () => {
  const folder = newFolder();
  const first = openAppParts(folder).operations;
  expect(await first.setting("colourTheme")).toBe("None");
  expect(await first.setting("channelListWidth")).toBe("Default");
  expect(await first.rememberedPlaces()).toEqual({ shown: { kind: "Home" }, spaceRooms: {} });
  await first.setSetting("theme", "Onyx");
  await first.setSetting("colourTheme", "MOSS_HOLLOW");
  await first.setSettingFlag("Embeds", false);
  await first.setSetting("channelListWidth", 300.5);
  await first.setSetting("lookSettings", { ...(await first.setting("lookSettings")), fontSize: 20 });
  // The calls are made without waiting in between, yet each does its work before it returns its
  // promise, so they take effect in the order written. For "!s" the room "!b" replaces "!a", and
  // "!dm" is set and then forgotten.
  await Promise.all([
    first.rememberPlace({ kind: "Space", spaceId: "!s" }),
    first.rememberRoom({ kind: "Space", spaceId: "!s" }, "!a"),
    first.rememberRoom({ kind: "Space", spaceId: "!s" }, "!b"),
    first.rememberRoom({ kind: "Home" }, "!dm"),
    first.rememberRoom({ kind: "Rooms" }, "!r"),
    first.forgetHomeRoom(),
  ]);

  const second = openAppParts(folder).operations;
  expect(await second.setting("theme")).toBe("Onyx");
  expect(await second.setting("colourTheme")).toBe("MOSS_HOLLOW");
  expect(await second.settingFlag("Embeds")).toBe(false);
  expect(await second.settingFlag("Reactions")).toBe(true);
  expect(await second.setting("channelListWidth")).toBe(300.5);
  expect((await second.setting("lookSettings")).fontSize).toBe(20);
  // No `homeRoomId` is left, and the place shown is still the space, as remembering a room does
  // not change what is shown.
  const places = { shown: { kind: "Space", spaceId: "!s" }, spaceRooms: { "!s": "!b" }, roomsRoomId: "!r" };
  expect(await second.rememberedPlaces()).toEqual(places);
  // Going back to "None" has to be stored like any other choice, or the older theme would return
  // at the next start.
  await second.setSetting("colourTheme", "None");
  expect(await openAppParts(folder).operations.setting("colourTheme")).toBe("None");
});

test("what an earlier version kept is read", async () => {
  const folder = newFolder();
  // This opening only creates the tables; it is closed before the raw connection fills them.
  openAppParts(folder).close();
  const file = new DatabaseSync(join(folder, "app.db"));
  for (const [name, value] of [
    ["theme", '"Onyx"'],
    ["colourTheme", '"MOSS_HOLLOW"'],
    ["channelListWidth", "300.5"],
    ["replyMention", "false"],
    ["emojiSkinTone", '"Medium"'],
    ["flag Embeds", "false"],
    // By a version that knew fewer fields, and another density.
    ["lookSettings", '{"fontSize":20,"uiDensity":"Airy"}'],
  ] as const) {
    // Values are stored as JSON text, which is why the strings above carry their own double
    // quotes.
    file.prepare("INSERT INTO setting VALUES (?, ?)").run(name, value);
  }
  file.close();
  const { settings } = openAppParts(folder);
  const names = ["theme", "colourTheme", "channelListWidth", "replyMention", "emojiSkinTone"] as const;
  expect(names.map(settings.read)).toEqual(["Onyx", "MOSS_HOLLOW", 300.5, false, "Medium"]);
  expect([settings.isOn("Embeds"), settings.isOn("Reactions")]).toEqual([false, true]);
  // Fields are judged one by one here: the font size of 20 survives, while the unknown density and
  // the absent fields take their defaults.
  expect(settings.read("lookSettings")).toEqual({ ...defaultLookSettings(), fontSize: 20 });
});

// The casts get values past the compiler that the types forbid, so that the check at run time is
// what refuses them.
test("a value that can't be is refused and changes nothing", async () => {
  const { operations } = openAppParts(newFolder());
  const look = await operations.setting("lookSettings");
  const refused = { kind: "InvalidSetting" };
  await expect(operations.setSetting("theme", "Pink" as never)).rejects.toMatchObject(refused);
  await expect(operations.setSetting("lookSettings", { ...look, accent: "red; } body {" })).rejects.toMatchObject(
    refused,
  );
  await expect(operations.setSetting("lookSettings", { ...look, zoom: Number.NaN })).rejects.toMatchObject(refused);
  await expect(operations.setSetting("lookSettings", { ...look, uiDensity: "Dense" as never })).rejects.toMatchObject(
    refused,
  );
  // Every plain object inherits `toString`, so a lookup that also saw inherited members would take
  // it for a known name.
  await expect(operations.setSettingFlag("toString" as never, true)).rejects.toMatchObject(refused);
  await expect(operations.setSetting("toString" as "theme", "Onyx")).rejects.toMatchObject(refused);
  await expect(operations.setSetting("autoUpdates", "no" as never)).rejects.toMatchObject(refused);
  expect(await operations.setting("theme")).toBe("System");
  expect(await operations.setting("lookSettings")).toEqual(look);
});

test("a setting that the disk does not take is in force until the end and fails with the kind Store", async () => {
  const folder = newFolder();
  const { operations, settings } = openAppParts(folder);
  const other = new DatabaseSync(join(folder, "app.db"));
  // Takes SQLite's write lock at once, so a write through the app's own connection fails until the
  // rollback.
  other.exec("BEGIN IMMEDIATE");
  let changes = 0;
  settings.follow(() => {
    changes += 1;
  });
  // The call rejects, but the new value is in force and followers have been told once.
  await expect(operations.setSetting("roomsPlacement", "HomeSection")).rejects.toMatchObject({ kind: "Store" });
  expect(changes).toBe(1);
  expect(await operations.setting("roomsPlacement")).toBe("HomeSection");
  other.exec("ROLLBACK");
  // A new opening reads the file, which the refused write never reached, so the default is back.
  expect(await openAppParts(folder).operations.setting("roomsPlacement")).toBe("Server");
});

// Entering a place puts the room of the place being left at the front, since that one was
// certainly open until then.
test("a room that a place opened on counts as open until then, but not one that another was opened instead of", async () => {
  const { operations, recentRooms } = openAppParts(newFolder());
  const inSpace = (spaceId: string) => ({ kind: "Space", spaceId }) as const;
  const open = async (spaceId: string, roomId: string): Promise<void> => {
    await operations.rememberPlace(inSpace(spaceId));
    await operations.rememberRoom(inSpace(spaceId), roomId);
  };
  await open("!s", "!a");
  await open("!t", "!b");
  await open("!u", "!c");
  await operations.rememberPlace(inSpace("!s"));
  await operations.rememberPlace(inSpace("!u"));
  // Going to "!s" reopens "!a" without a `rememberRoom`; it moves to the front only on leaving for
  // "!u", which turns "!c", "!b", "!a" into "!a", "!c", "!b".
  expect(recentRooms()).toEqual(["!a", "!c", "!b"]);
  await open("!t", "!d");
  // Leaving "!u" puts "!c" first. "!t" would have opened on "!b", but "!d" takes its place before
  // "!t" is left, so "!b" stays last.
  expect(recentRooms()).toEqual(["!d", "!c", "!a", "!b"]);
});

test("a sign-in forgets the places of the account before, also while the disk takes nothing", async () => {
  const folder = newFolder();
  const { operations, forgetPlaces, recentRooms } = openAppParts(folder);
  await operations.rememberRoom({ kind: "Home" }, "!theirs");
  const other = new DatabaseSync(join(folder, "app.db"));
  other.exec("BEGIN IMMEDIATE");
  // Memory is changed before the write is tried, so the places are gone for this run although the
  // lock makes the write fail; that error is only logged.
  forgetPlaces();
  expect([recentRooms(), await operations.rememberedPlaces()]).toEqual([
    [],
    { shown: { kind: "Home" }, spaceRooms: {} },
  ]);
  // Here the failed write does reach the caller, while the list in memory already holds the new
  // room.
  await expect(operations.rememberRoom({ kind: "Home" }, "!own")).rejects.toMatchObject({ kind: "Store" });
  expect(recentRooms()).toEqual(["!own"]);
  // Without a use here it could be collected before, and its lock with it.
  other.close();
});

test("a damaged file is set aside, and kept values of a newer version count as never set", async () => {
  const folder = newFolder();
  // The text lacks the header of a SQLite file, so the opening renames it and starts a fresh one
  // under the old name.
  writeFileSync(join(folder, "app.db"), "this is no database, and it is long enough to be read as one".repeat(20));
  const { operations } = openAppParts(folder);
  await operations.setSetting("theme", "Light");
  expect(await openAppParts(folder).operations.setting("theme")).toBe("Light");
  // Just one file was set aside, so the second opening accepted the new database.
  expect(readdirSync(folder).filter((name) => name.includes("damaged"))).toHaveLength(1);

  const file = new DatabaseSync(join(folder, "app.db"));
  // The single quotes belong to SQL and the double ones to the JSON text; "Sepia" is no known
  // theme, so reading falls back to "System".
  file.exec(`UPDATE setting SET value = '"Sepia"' WHERE name = 'theme'`);
  expect(await openAppParts(folder).operations.setting("theme")).toBe("System");
});

test("emoji come by section, in the reader's skin tone, and are found by what people call them", async () => {
  const folder = newFolder();
  const app = openAppParts(folder);
  const { operations } = app;
  const sections = await operations.emojiSections();
  expect(sections.map(({ category }) => category)).toEqual([
    "FrequentlyUsed",
    "People",
    "Nature",
    "Food",
    "Activities",
    "Travel",
    "Objects",
    "Symbols",
    "Flags",
  ]);
  // Index 1 is "People", as the frequent ones come first.
  expect(sections[1]?.emoji[0]).toEqual({ emoji: "😀", name: "grinning face", shortcode: "grinning" });
  const first = async (text: string) => (await operations.searchEmoji(text))[0]?.emoji;
  expect(await first("thumbsup")).toBe("👍️");
  expect(await first(":tada:")).toBe("🎉");
  expect(await first("  Heart ")).toBe("❤️");
  // No name or code begins with the whole text, so this match rests on each word beginning some
  // word of the entry, in either order.
  expect(await first("laugh floor")).toBe("🤣");
  expect(await first("flag german")).toBe("🇩🇪");
  // The colon is dropped. A flag's two-letter code does not count as an exact match, so it only
  // ties with names beginning with "sm", and the tie keeps the order of the data.
  expect(await first(":sm")).toBe("😃");
  expect(await first("👋")).toBe("👋");
  expect(await operations.searchEmoji("no such thing")).toEqual([]);

  await operations.setSetting("emojiSkinTone", "Medium");
  expect(await first("wave")).toBe("👋🏽");
  // Nothing has been used yet, so these are the first favourites; the heart and the laughing face
  // have no skin tones and stay as they are.
  expect(await operations.quickReactions(3)).toEqual(["👍🏽", "❤️", "😂"]);
  const { ofEmoticon } = await app.emoji();
  expect([":)", ":tada:", ":thumbsup:", ":nothing:"].map((typed) => ofEmoticon(typed, "Medium"))).toEqual([
    "🙂",
    "🎉",
    "👍🏽",
    undefined,
  ]);
  // A nose is removed before the lookup, and "xD" is exempt from the rule that plain letters are a
  // word.
  expect([":-)", ":-P", ":'-(", "xD", "<3"].map((face) => ofEmoticon(face, "Default"))).not.toContain(undefined);
  const words = ["XP", "8D", "D:", "8)", "8#", ">0)", ":s", ":-"];
  expect(words.filter((word) => ofEmoticon(word, "Default"))).toEqual([]);
  // The fox scores about 2 and the wave about 1, counted without its dark tone and shown in the
  // reader's; the last text is in no entry and is ignored.
  for (const used of ["🦊", "🦊", "👋🏿", "not an emoji"]) app.emojiUsed(used);
  // `emojiUsed` returns before the count is made, hence the polling.
  await expect.poll(() => operations.quickReactions(3)).toEqual(["🦊", "👋🏽", "👍🏽"]);
  expect(await openAppParts(folder).operations.quickReactions(1)).toEqual(["🦊"]);
});
