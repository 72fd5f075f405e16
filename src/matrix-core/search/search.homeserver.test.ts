/*
 * Two tests drive a logged-in session against a running homeserver. Each fills its rooms through
 * an account, opens the app in a folder of its own and then searches: parseSearchWords takes the
 * text apart, searchMessages gives the first results and allFound follows them to the end. The
 * first test covers encrypted rooms, the reach of a search, upgraded rooms and the list of files.
 * The second covers a long history with day limits, sort orders and links.
 */
import { afterEach, expect, inject, test } from "vitest";
import type { FileNews, SearchResults, SearchSort } from "../../shared/core-port/reading.ts";
import { type CoreFolder, coreFolder } from "../../testing/core-run.ts";
import { newAccount } from "../../testing/homeserver.ts";
import { allFound, followRoom } from "../../testing/open-messages.ts";
import { latest } from "../../testing/plain-reader.ts";

const folders: CoreFolder[] = [];
afterEach(async () => {
  // Taking the folders out of the list as they are removed keeps a later test from removing them
  // again.
  for (const folder of folders.splice(0)) await folder.remove();
});

test("finds messages and files in plain and in encrypted rooms", async () => {
  const kim = await newAccount(inject("homeserver"), "kim");
  const [plain, sealed] = [
    await kim.createRoom({ name: "plain" }),
    await kim.createRoom({ name: "sealed", encrypted: true }),
  ];
  // More than the first sync brings: only the homeserver can find the oldest.
  await kim.say(plain, "an old rose");
  await kim.say(plain, "an old tulip");
  await kim.chatter(plain, 30);
  await kim.say(plain, "a new tulip");

  const folder = coreFolder();
  folders.push(folder);
  const app = await folder.open();
  const session = await app.loginWithPassword(kim.homeserver, kim.userName, kim.password);
  const room = await followRoom(session, sealed);
  const box = room.timeline.composer();
  // The hit expected below shows this without its markup: the stars are gone and the hidden word
  // reads "(spoiler)".
  await box.send("a ||secret|| **rose** for you");
  await box.send("no flower");
  const bytes = Buffer.from("petals");
  await box.sendFiles([{ bytes, name: "rose.txt", mimeType: "text/plain" }], "");
  // Searching starts only once the file has its row and no row is a local echo, or the newest
  // messages might not be there to be found.
  await room.reach((rows) => rows.some((row) => row.media) && rows.every((row) => !row.isLocalEcho));

  // The room's name stands in front of each text, so that an expectation also tells where a hit
  // was found.
  const textsOf = ({ rooms }: SearchResults): readonly string[] =>
    rooms.flatMap(({ room, hits }) =>
      hits.map(({ runs }) => `${room.displayName}: ${runs.map((run) => run.text).join("")}`),
    );
  const search = async (roomId: string, text: string, place: "Home" | "Rooms" = "Rooms") => {
    const { words, filters } = await session.parseSearchWords(roomId, text);
    return textsOf(
      await allFound(session, await session.searchMessages({ kind: place }, roomId, words, filters, "Newest")),
    );
  };
  // The file was sent last and so comes first. It has no caption: its name alone matches.
  expect(await search(sealed, "ROSE")).toEqual(["sealed: rose.txt", "sealed: a (spoiler) rose for you"]);
  expect(await search(sealed, "rose has:file")).toEqual(["sealed: rose.txt"]);
  expect(await search(plain, "rose")).toEqual(["plain: an old rose"]);
  const none = { from: [], mentions: [], has: [], authorTypes: [] };
  // The first answer holds what is already here, the new tulip, and says with "Coming" that more
  // is on its way. Only following it through allFound brings the old one.
  const first = await session.searchMessages({ kind: "Rooms" }, plain, "tulip", none, "Newest");
  expect([first.left, textsOf(first)], "waits for nobody").toEqual(["Coming", ["plain: a new tulip"]]);
  expect(textsOf(await allFound(session, first))).toEqual(["plain: a new tulip", "plain: an old tulip"]);
  // With the scope "Place" the open room no longer limits the search: two roses lie in the sealed
  // room and one in the plain room.
  await app.setSetting("searchScope", "Place");
  expect(await search(plain, "rose")).toHaveLength(3);
  // Rooms on their own now count as part of Home as well, so the same three are found from there.
  await app.setSetting("roomsPlacement", "HomeSection");
  expect(await search(plain, "rose", "Home")).toHaveLength(3);

  // What was said before an upgrade is found from the new room.
  await app.setSetting("searchScope", "Room");
  const upgrade = `/rooms/${encodeURIComponent(plain)}/upgrade`;
  const { replacement_room } = await kim.call<{ replacement_room: string }>("POST", upgrade, { new_version: "11" });
  const next = await followRoom(session, replacement_room);
  // The new room must know which room it follows before a search in it can reach back there.
  await next.reach((rows) => rows.some((row) => row.system?.kind === "Upgraded" && row.system.earlierRoomId === plain));
  // The old room tells where it goes on with a sync of its own.
  await expect.poll(() => search(replacement_room, "rose")).toEqual(["plain: an old rose"]);

  const files = session.openRoomFiles(sealed);
  const page = await files.loadMore();
  expect(page).toMatchObject({ hasMore: false, files: [{ media: { filename: "rose.txt", kind: "File" } }] });
  // Following starts after rose.txt was sent, so the news is expected to name tulip.txt alone.
  const news = latest<FileNews>((take) => session.followNewFiles(sealed, take));
  await box.sendFiles([{ bytes, name: "tulip.txt", mimeType: "text/plain" }], "");
  await expect.poll(() => news()?.files.map(({ media }) => media.filename)).toEqual(["tulip.txt"]);
  files.close();
});

test("asks the homeserver on until the question is answered, whatever it finds first", async () => {
  const elder = await newAccount(inject("homeserver"), "elder");
  const room = await elder.createRoom({ name: "bakery" });
  // Noon keeps each message well inside its day, since day filters count from midnight to midnight
  // on the reader's clock.
  const day = (month: number, date: number) => new Date(2026, month - 1, date, 12);
  const old = ["the first sourdough", "sourdough on https://example.org", "a sourdough in February"];
  // The three are dated 5 January, 5 February and 5 March, all before the limit of 1 April used
  // below.
  for (const [at, body] of old.entries()) await elder.sayAt(day(1 + at, 5), room, body);
  await elder.sayAt(day(4, 1), room, "see https://example.com");
  // These 120 match the word too but are newer than the limit, so a search that stopped at the
  // first matches would miss the three old ones.
  for (let at = 0; at < 120; at += 1) await elder.sayAt(day(5, 1), room, `sourdough ${at}`);
  await elder.chatter(room, 30);

  const folder = coreFolder();
  folders.push(folder);
  const session = await (await folder.open()).loginWithPassword(elder.homeserver, elder.userName, elder.password);
  const open = await followRoom(session, room);
  const search = async (text: string, sort: SearchSort = "Newest") => {
    const { words, filters } = await session.parseSearchWords(room, text);
    const { left, rooms } = await allFound(
      session,
      await session.searchMessages({ kind: "Rooms" }, room, words, filters, sort),
    );
    // Without a hit there is no room in the list, and the defaults give a count of 0 and no texts.
    const [{ count = 0, hits = [] } = {}] = rooms;
    return { left, count, texts: hits.map(({ runs }) => runs.map((run) => run.text).join("")) };
  };
  // toEqual passes over a field that is undefined, so this also demands that nothing is left to
  // come.
  expect(await search("sourdough before:2026-04-01")).toEqual({ count: 3, texts: old.toReversed() });
  // 3 old and 120 newer messages make 123. The texts need only contain the old ones, in whatever
  // order.
  expect(await search("sourdough", "Oldest")).toMatchObject({ count: 123, texts: expect.arrayContaining(old) });
  expect(await search("has:link")).toEqual({ count: 2, texts: ["see https://example.com", old[1]] });
  // The search has read the history that the open room goes on with.
  while (!(await open.timeline.paginateBackwards(50)));
  const said = [...old, "see https://example.com", ...Array.from({ length: 120 }, (_, at) => `sourdough ${at}`)];
  // 3 + 1 + 120 messages and the 30 of the chatter make 154 rows. An exact count shows that none
  // is missing or doubled after the search has read the same history.
  await open.reach(() => open.texts().length === said.length + 30);
  expect(open.texts().slice(0, said.length)).toEqual(said);
});
