/*
 * Signs a reader in through a proxy that refuses some of the homeserver's requests, and checks
 * what has to work without them. Each row of the table joins a pattern of refused requests with a
 * flow; `readerWithout` prepares the proxy, the accounts and the session, and the flow gets them
 * as a `Reader`. The test accounts are made at the homeserver's own address, so they can prepare
 * rooms and look at results where the session is refused.
 */
import sharp from "sharp";
import { expect, inject, onTestFinished, test } from "vitest";
import type { OwnStatus } from "../../shared/core-port/people.ts";
import type { ThreadEntry } from "../../shared/core-port/reading.ts";
import { coreFolder } from "../../testing/core-run.ts";
import { inBulk, newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { type HomeserverProxy, openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { followRoom, followRows } from "../../testing/open-messages.ts";
import { latest, listRows } from "../../testing/plain-reader.ts";
import { until } from "../../testing/plain-session.ts";
import type { CoreSession } from "../interface.ts";

/**
 * One case of the table. Without a `refusal`, the homeserver answers as one that doesn't know the
 * request.
 */
interface Row {
  /** What the homeserver lacks, by "METHOD /path". */
  readonly lost: RegExp;
  /** What it says there. */
  readonly refusal?: typeof UNKNOWN;
  /** What works all the same. */
  readonly does: (reader: Reader) => Promise<void>;
}

interface Reader {
  readonly session: CoreSession;
  readonly kim: TestAccount;
  /** Somebody else, on a homeserver that has everything. */
  readonly ada: TestAccount;
  /**
   * Lets a flow lift the refusals midway, and keeps the requests for the check at the end of the
   * test.
   */
  readonly proxy: HomeserverProxy;
  /**
   * Signs Kim in once more with a folder of its own, as another device of the same account.
   */
  signInAgain(): Promise<CoreSession>;
}

const UNKNOWN = { status: 404, body: { errcode: "M_UNRECOGNIZED", error: "Unrecognized request" } };
/**
 * `goesWithout` looks for this error's words where recovery can't be set up.
 */
const FORBIDDEN = { status: 403, body: { errcode: "M_FORBIDDEN", error: "Not for you" } };
const REFUSED = { status: 400, body: { errcode: "M_UNKNOWN", error: "Switched off here" } };
/**
 * Unlike the refusals above, this one may pass: the reader is let in for now, and asked again
 * later.
 */
const FAILING = { status: 500, body: { errcode: "M_UNKNOWN", error: "Internal server error" } };
/**
 * The lookahead keeps what follows out of the match, so only the prefix is replaced:
 * `/media/v3/download/x` becomes `/client/v1/media/download/x`. Other paths, such as that of an
 * upload, stay as they are.
 */
const OLDER_MEDIA = /\/media\/v3(?=\/(download|thumbnail|config))/;
const path = (roomId: string): string => `/rooms/${encodeURIComponent(roomId)}`;

async function readerWithout({ lost, refusal = UNKNOWN }: Row): Promise<Reader> {
  const [proxy, ada] = await Promise.all([
    openHomeserverProxy(inject("homeserver")),
    newAccount(inject("homeserver"), "ada"),
  ]);
  // Has to be in place before the sign-in, whose own requests may already be among the lost ones.
  // What is lost is looked at first: without small pictures, the older path for them is refused
  // too, and not led on to the newer one.
  proxy.intercept((method, path) => {
    if (lost.test(`${method} ${path}`)) return refusal;
    // The homeserver of the tests keeps its files from people without a sign-in; an older one gives them here.
    return OLDER_MEDIA.test(path) ? { path: path.replace(OLDER_MEDIA, "/client/v1/media") } : undefined;
  });
  const kim = await newAccount(inject("homeserver"), "kim");
  const signIn = async (): Promise<CoreSession> => {
    const folder = coreFolder();
    onTestFinished(folder.remove);
    const session = await (await folder.open()).loginWithPassword(proxy.address, kim.userName, kim.password);
    // The flows begin with a session whose sync is running.
    await until(latest<string>(session.followSync), (state) => state === "Running");
    return session;
  };
  onTestFinished(() => proxy.close());
  return { session: await signIn(), signInAgain: signIn, kim, ada, proxy };
}

/** Sets recovery up on the page that the reader can't pass otherwise, and reads on another device what there is to recover. */
const recovers = async ({ session, kim, signInAgain }: Reader): Promise<void> => {
  const room = await kim.createRoom({ encrypted: true });
  const step = latest(session.followRecoveryStep);
  await until(step, (now) => now?.kind === "SetUp");
  const key = await session.setUpRecovery();
  // Which of the two comes depends on what the row takes away; both count as set up.
  const isSetUp = (now: unknown): boolean => now === "Enabled" || now === "WithoutBackup";
  const status = latest<string>(session.followRecovery);
  await until(status, isSetUp);
  await until(step, (now) => now?.kind === "Passed");
  await (await followRoom(session, room)).timeline.composer().send("between us");
  const hasBackup = status() === "Enabled";
  // One message in one encrypted room makes one key. It has to be in the backup before the second
  // device looks for it there.
  if (hasBackup) await expect.poll(() => kim.call("GET", "/room_keys/version")).toMatchObject({ count: 1 });
  const second = await signInAgain();
  await until(latest(second.followNotice), (now) => now?.recovery === "EnterKey");
  await second.recover(key);
  await until(latest(second.followRecovery), isSetUp);
  const { texts } = await followRoom(second, room);
  // Without a backup, it is enough that the second device accepts the recovery key: the older
  // message needn't be readable there.
  if (hasBackup) await until(texts, (now) => now.includes("between us"));
};

/** Lets the reader in meanwhile, and asks them to set recovery up once that can be. */
const letsIn = async ({ session, proxy }: Reader): Promise<void> => {
  const step = latest(session.followRecoveryStep);
  await until(step, (now) => now?.kind === "Passed");
  // From here on nothing is refused, and the step has to go from passed back to setting up without
  // a new sign-in.
  proxy.intercept(undefined);
  await until(step, (now) => now?.kind === "SetUp");
};

/** Lets the reader in without recovery, which can't be set up. */
const goesWithout = async ({ session, kim }: Reader): Promise<void> => {
  const step = latest(session.followRecoveryStep);
  await until(step, (now) => now?.kind === "SetUp" || now?.kind === "Passed");
  // The page may show or be passed by itself. Where it shows, the attempt has to fail with the
  // homeserver's own words, which are those of `FORBIDDEN`, and the reader must get in after it.
  if (step()?.kind === "SetUp") await expect(session.setUpRecovery()).rejects.toThrow("Not for you");
  await until(step, (now) => now?.kind === "Passed");
  await until(latest<string>(session.followRecovery), (now) => now === "NotOffered");
  const { timeline } = await followRoom(session, await kim.createRoom());
  expect(await timeline.composer().send("here")).toEqual({ kind: "Sent" });
};

const showsPicture = async ({ session, ada, kim }: Reader): Promise<void> => {
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  const chat = await followRoom(session, room);
  const picture = await sharp({ create: { width: 900, height: 450, channels: 3, background: "#c0ffee" } })
    .png()
    .toBuffer();
  await chat.timeline
    .composer()
    .sendFiles([{ bytes: picture, name: "sea.png", mimeType: "image/png", width: 900, height: 450 }], "");
  // A local echo has its picture from this device; the wait goes on until the message is no longer
  // one.
  const rows = await chat.reach((rows) => rows.some((row) => row.media && !row.isLocalEcho));
  const itemId = rows.find((row) => row.media)?.itemId ?? "";
  const { width, height } = await sharp(await chat.timeline.timelinePicture(itemId, 400, 300)).metadata();
  // The picture is 900 by 450, so within 400 by 300 it would be 400 by 200. One cropped to the box
  // would give 4:3 and fail; the whole picture, in place of a small one, passes.
  expect(width / height).toBe(2);
  expect(Buffer.from(await chat.timeline.timelineMedia(itemId))).toEqual(picture);
};

/**
 * Spreads a thread over a long room: its root and first answer come before sixty other messages,
 * and its last answer after them. The session has to put them together in order, though it can't
 * ask for relations or for the list of threads.
 */
const opensThread = async ({ session, ada, kim }: Reader): Promise<void> => {
  const room = await ada.createRoom({ open: true });
  const root = await ada.say(room, "shall we?");
  const answer = { "m.relates_to": { rel_type: "m.thread", event_id: root } };
  await ada.say(room, "yes", answer);
  // More than a first answer of the sync brings.
  await inBulk(60, (index) => ada.say(room, `${index}`));
  await ada.say(room, "let's", answer);
  await kim.join(room);
  // Kim joined by a request of the account, not through the session, which learns of the room only
  // by its sync.
  await expect.poll(() => session.roomSettings(room)).toBeDefined();
  const list = await session.openThreadList(room);
  const threads = latest<readonly ThreadEntry[]>((take) => list.followThreads(take));
  expect(await list.loadMore()).toBe(true);
  const thread = followRows(await session.openThread(room, root));
  await until(thread.texts, (texts) => texts.join(" ") === "shall we? yes let's");
  // The root isn't counted: "yes" and "let's" make two.
  await until(threads, (now) => now?.[0]?.replyCount === 2);
};

const previews = async ({ session, ada }: Reader): Promise<void> => {
  const room = await ada.createRoom({ name: "Harbour", open: true });
  const alias = `#harbour-${ada.userName}:${ada.userId.replace(/^[^:]*:/, "")}`;
  await ada.call("PUT", `/directory/room/${encodeURIComponent(alias)}`, { room_id: room });
  const found = await session.previewRoom(alias);
  expect(found).toMatchObject({ roomId: room, isSpace: false });
  // Where no description of the room can be had, its address stands in for the name.
  expect(["Harbour", alias]).toContain(found.displayName);
  // A request that the homeserver doesn't know is answered with 404 as well, so an address that
  // leads nowhere has to be told apart from it.
  await expect(session.previewRoom(`#nothing-${alias.slice(1)}`)).rejects.toMatchObject({ kind: "NotFound" });
  expect(await session.joinRoom(alias)).toMatchObject({ roomId: room });
};

/**
 * Makes a space with a channel through the reader's session, and gives the channel's ID to a flow
 * that needs one.
 */
const ofChannel = (does: (reader: Reader, channel: string) => Promise<void>) => async (reader: Reader) => {
  const space = await reader.session.createSpace("Club", "");
  await does(reader, await reader.session.createChannel(space, "general", "SpaceMembers"));
};

// The patterns are tested against the method and the path together. So `POST
// .*\/room_keys\/version` stops a backup from being made, while asking for one still gets through,
// and `summary\/` takes in more paths than `/room_summary/` does.
test.each<[string, Row]>([
  ["a key backup", { lost: /\/room_keys\//, does: recovers }],
  ["identities", { lost: /\/device_signing\/upload/, does: recovers }],
  ["leave for a key backup", { lost: /\/room_keys\//, refusal: FORBIDDEN, does: recovers }],
  ["leave to begin a key backup", { lost: /POST .*\/room_keys\/version/, refusal: FORBIDDEN, does: recovers }],
  ["leave for an identity", { lost: /\/device_signing\/upload/, refusal: FORBIDDEN, does: recovers }],
  ["a key backup, for a reason of its own", { lost: /\/room_keys\//, refusal: REFUSED, does: recovers }],
  ["identities, for a reason of its own", { lost: /\/device_signing\/upload/, refusal: REFUSED, does: recovers }],
  ["a key backup that works", { lost: /\/room_keys\//, refusal: FAILING, does: letsIn }],
  ["leave to keep secrets", { lost: /account_data\/m\.secret_storage/, refusal: FORBIDDEN, does: goesWithout }],
  ["keys of any kind", { lost: /\/(keys|room_keys)\//, does: goesWithout }],
  ["media for signed-in people alone", { lost: /\/client\/v1\/media\//, does: showsPicture }],
  ["small pictures", { lost: /\/thumbnail\//, does: showsPicture }],
  ["relations", { lost: /\/relations\//, does: opensThread }],
  ["a list of threads", { lost: /\/threads$/, does: opensThread }],
  ["room summaries", { lost: /\/room_summary\//, does: previews }],
  ["room summaries in any place", { lost: /summary\//, does: previews }],
  ["any description of a room", { lost: /summary\/|\/hierarchy/, does: previews }],
  [
    "lists of invitations alone",
    {
      lost: /simplified_msc3575/,
      async does({ session, kim, ada }) {
        const invitations = listRows((take) => session.followRoomList("invitations", take));
        // Comes before the invitation, so that the sync meets it while Ada is ignored.
        await session.ignore(ada.userId);
        await ada.createRoom({ name: "party", invite: [kim] });
        // The sync goes past the invitation without it.
        const later = await kim.createRoom({ name: "later" });
        await expect.poll(() => session.roomPlace(later)).toBeDefined();
        await session.unignore(ada.userId);
        // An empty list has no first row, and the wait goes on.
        await until(invitations, ([first]) => first?.displayName === "party");
      },
    },
  ],
  [
    "presence",
    {
      lost: /\/presence\//,
      async does({ session }) {
        const status = latest<OwnStatus>((take) => session.followOwnStatus(take as never));
        await session.setCustomStatus({ emoji: "", text: "at the sea" });
        // Read without a wait: the new status has to be told by the time that setting it is done.
        expect(status()?.customStatus).toEqual({ emoji: "", text: "at the sea" });
      },
    },
  ],
  [
    "a list of mentions",
    {
      lost: /\/notifications$/,
      async does({ kim, ada, signInAgain }) {
        const room = await ada.createRoom({ name: "Trip", open: true });
        await kim.join(room);
        await ada.say(room, "Kim?", { "m.mentions": { user_ids: [kim.userId] } });
        // Puts ten messages after the mention, and the session that looks for it signs in only
        // then: it has to find what was said before it began.
        await ada.chatter(room, 10);
        const session = await signInAgain();
        const mentions = () => session.inboxMentions();
        // The array has to match in length too, so the mention may be listed only once.
        await expect.poll(mentions).toMatchObject({ mentions: [{ message: { preview: "Kim?" } }] });
      },
    },
  ],
  [
    "a directory of people",
    {
      lost: /\/user_directory\//,
      async does({ session, ada }) {
        expect(await session.searchPeople(ada.userId)).toMatchObject([{ userId: ada.userId }]);
        // A full user ID can be found without the directory, but a mere name can't. That gives an
        // empty list, not an error.
        expect(await session.searchPeople("ada")).toEqual([]);
      },
    },
  ],
  [
    "a list of a room's addresses",
    {
      lost: /\/aliases$/,
      does: ofChannel(async ({ session, kim }, channel) => {
        const alias = `#general-${kim.userName}:${kim.userId.replace(/^[^:]*:/, "")}`;
        const address = `/directory/room/${encodeURIComponent(alias)}`;
        await kim.call("PUT", address, { room_id: channel });
        // Names the alias in the room's state, where the session can still read it when the list
        // of addresses is refused.
        await kim.putState(channel, "m.room.canonical_alias", "", { alias });
        await session.deleteChannel(channel);
        const { joined_rooms: joined } = await kim.call<{ joined_rooms: string[] }>("GET", "/joined_rooms");
        expect(joined).not.toContain(channel);
        // Deleting the channel has to free its address as well: asked directly, the homeserver
        // must no longer know it.
        await expect(kim.call("GET", address)).rejects.toThrow("404");
      }),
    },
  ],
  [
    "a directory of rooms",
    {
      lost: /\/directory\/list\//,
      does: ofChannel(async ({ session, kim }, channel) => {
        await session.setRoomPrivate(channel, true);
        // Read from the homeserver itself: the channel must end up open to invited people alone,
        // even though its entry in the directory can't be reached.
        expect(await kim.call("GET", `${path(channel)}/state/m.room.join_rules`)).toMatchObject({
          join_rule: "invite",
        });
      }),
    },
  ],
])("without %s", async (_, row) => {
  const reader = await readerWithout(row);
  await row.does(reader);
  // Fails a row whose pattern met no request, as its flow would have shown nothing about the loss.
  await expect.poll(() => reader.proxy.requests.filter((request) => row.lost.test(request))).not.toEqual([]);
});
