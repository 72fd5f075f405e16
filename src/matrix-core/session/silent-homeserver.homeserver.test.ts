/*
 * Signs one account in through a proxy, while the other talks to the homeserver directly and fills
 * the rooms. Once the first sync is through, the proxy begins to hold requests, and many
 * operations of the session are started side by side. Each runs under a timer that notes its name
 * when it takes too long, and the sign-out comes last.
 */
import { expect, inject, onTestFinished, test } from "vitest";
import type { SearchFilters } from "../../shared/core-port/reading.ts";
import { coreFolder } from "../../testing/core-run.ts";
import { newAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { followRoom, followRows } from "../../testing/open-messages.ts";
import { latest } from "../../testing/plain-reader.ts";
import { until } from "../../testing/plain-session.ts";

/** Far less than a call may take, and enough for a busy machine. */
const SOON_MS = 25_000;

test("a homeserver that takes calls and never answers holds up nothing that is known here, nor the sign-out", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const [kim, ada] = await Promise.all([
    newAccount(inject("homeserver"), "kim"),
    newAccount(inject("homeserver"), "ada"),
  ]);
  const roomId = await ada.createRoom({ open: true, name: "club" });
  const talk = await ada.createRoom({ open: true });
  const rootId = await ada.say(talk, "shall we?");
  const answer = { "m.relates_to": { rel_type: "m.thread", event_id: rootId } };
  // Seven replies are more than the sync hands over, so the thread is known here only in part. The
  // check on the replies at the end needs that gap between the first and the last.
  for (let reply = 1; reply <= 7; reply += 1) await ada.say(talk, `reply ${reply}`, answer);
  for (const room of [roomId, talk]) await kim.join(room);
  const own = await kim.createRoom({ open: true });
  await ada.join(own);
  const folder = coreFolder();
  onTestFinished(folder.remove);
  const app = await folder.open();
  const session = await app.loginWithPassword(proxy.address, kim.userName, kim.password);
  await until(latest<string>(session.followSync), (state) => state === "Running");
  // The first answer of a sync brings the last replies only.
  await session.threadRoot(talk, rootId);
  const room = await followRoom(session, roomId);
  const box = room.timeline.composer();
  const ownBox = (await followRoom(session, own)).timeline.composer();
  // What the later calls are to answer from the stores must have arrived before this line, so the
  // sync, the thread's root and both composers come first.
  proxy.intercept(() => "Held");

  const filters: SearchFilters = { from: [], mentions: [], has: [], authorTypes: [] };
  const late: string[] = [];
  // A slow call is not broken off, only noted by name, so the last check can tell which one was
  // late. The timer is cleared on failure too, as some calls are meant to be refused.
  const soon = async <Result>(name: string, work: () => Promise<Result>): Promise<Result> => {
    const timer = setTimeout(() => late.push(name), SOON_MS);
    return work().finally(() => clearTimeout(timer));
  };
  const file = { bytes: Buffer.from("petals"), name: "rose.txt", mimeType: "text/plain" };
  // Not awaited yet, so that the thread opens while the calls below are under way as well.
  const thread = soon("a thread", () => session.openThread(talk, rootId));
  // What only the homeserver can tell must fail with "Network" within the limit instead of
  // hanging; the other calls must succeed.
  const [offered, sent] = await Promise.all([
    soon("people to mention", () => box.complete("Members", "ad")),
    soon("files", () => box.sendFiles([file], "for you")),
    expect(soon("a command", () => ownBox.send(`/kick ${ada.userId}`))).resolves.toMatchObject({ kind: "Moderate" }),
    soon("a person's card", () => session.personCard(ada.userId)),
    soon("shared rooms", () => session.sharedRooms(ada.userId)),
    soon("people to invite", () => session.inviteCandidates(roomId)),
    soon("a channel's menu", () => session.mayDeleteChannel(roomId)),
    expect(soon("mentions", () => session.inboxMentions())).rejects.toMatchObject({ kind: "Network" }),
    soon("a search", () => session.searchMessages({ kind: "Home" }, roomId, "shall", filters, "Newest")),
    expect(soon("who is banned", () => session.bannedMembers(roomId))).rejects.toMatchObject({ kind: "Network" }),
    expect(soon("devices", () => session.devices())).rejects.toMatchObject({ kind: "Network" }),
  ]);
  expect(offered).toMatchObject([{ userId: ada.userId }]);
  expect(sent).toEqual({ kind: "Sent" });
  const replies = followRows(await thread);
  await replies.reach((rows) => rows.length > 0);
  // The newest reply is shown although the first one can't be fetched.
  expect([replies.texts().includes("reply 1"), replies.texts().at(-1)]).toEqual([false, "reply 7"]);
  await soon("the sign-out", async () => {
    expect(await app.signOut(session)).toBe(false);
    await session.close();
  });
  expect(late).toEqual([]);
});
