/*
 * Feeds a session one odd value after another in the fields of room events, and checks that no
 * sync fails, no error is logged and the lists go on hearing of changes. One plain answer first
 * makes a joined room and a joined space, then the followers are opened, and only then do the odd
 * answers pass through `applySync`. Failures are gathered under a label instead of thrown, so that
 * one run names each combination that breaks.
 */
import { expect, test } from "vitest";
import { startLog } from "../../shared/log.ts";
import { TestAccount } from "../../testing/homeserver.ts";
import { plainSession } from "../../testing/plain-session.ts";
import { startFamilies } from "../account/families.ts";
import { openAppParts } from "../app/app-operations.ts";
import type { CryptoLink } from "../crypto/crypto-link.ts";
import type { Content, MatrixEvent } from "../matrix-event.ts";
import type { SyncAnswer } from "../session/answers.ts";
import { applySync, type SyncEncryption, syncPosition } from "./sync-apply.ts";

const KIM = "@kim:x";
const [ROOM, SPACE] = ["!room:x", "!space:x"];

const STATE = `m.room.name m.room.topic m.room.avatar m.room.canonical_alias m.room.power_levels m.room.join_rules
  m.room.history_visibility m.room.encryption m.room.tombstone m.room.pinned_events m.room.create m.room.member
  m.space.child m.space.parent`.split(/\s+/);
const MESSAGES = `m.room.message m.reaction m.sticker m.poll.start m.poll.response m.poll.end m.room.redaction
  m.room.encrypted org.matrix.msc3381.poll.start`.split(/\s+/);
/**
 * An event carries all of these fields at once, so a type also meets fields that it has no use
 * for.
 */
const FIELDS = `name topic url alias alt_aliases users users_default events events_default notifications type
  room_version predecessor join_rule allow history_visibility algorithm replacement_room pinned via order suggested
  membership displayname avatar_url is_direct reason msgtype formatted_body format info file m.mentions redacts
  m.relates_to m.new_content m.poll org.matrix.msc3381.poll.start m.text creator additional_creators session_id
  filename body`.split(/\s+/);
const ODD: readonly unknown[] = [
  null,
  -1.5,
  1e300,
  "",
  "\ud800",
  true,
  [null],
  [[7]],
  { "": null },
  { [KIM]: "100" },
  { a: { b: null } },
  { rel_type: 7, event_id: "$1", key: {} },
  { rel_type: "m.replace", event_id: "$1" },
  { kind: 7, question: [], answers: [null, { id: 7 }], max_selections: "x" },
];

/**
 * Decryption answers "keys" as the reason for the lock, so an encrypted event stays unread here
 * instead of failing.
 */
const encryption: SyncEncryption = {
  takeKeys: async () => undefined,
  decrypt: async () => ({ locked: "keys" }),
  afterSync: () => undefined,
};

test("whatever strangers write into a room, the sync goes on and every list follows it", async () => {
  // A promise that never settles: whoever asks for the crypto or its client goes on waiting, and
  // neither succeeds nor reports an error.
  const never = () => new Promise<never>(() => undefined);
  const account = new TestAccount("http://127.0.0.1:9", "", { user_id: KIM, device_id: "D", access_token: "" });
  const { context, close } = plainSession(account);
  const app = openAppParts(context.folder);
  const { operations, close: closeFamilies } = startFamilies(context, {
    app: { ...app, gifKey: { read: async () => undefined } } as unknown as Parameters<typeof startFamilies>[1]["app"],
    link: {
      whenOpen: () => undefined,
      crypto: never,
      client: never,
      verificationSteps: { whenYielding: () => undefined },
    } as unknown as CryptoLink,
    way: "Password",
    typedPassword: () => undefined,
  });

  // One counter gives event ids, timestamps and sync positions. The join gets $1, the first
  // message $2, the space's creation $3, and the first position is then "4".
  let number = 0;
  const event = (type: string, content: object, key?: string): MatrixEvent => {
    number += 1;
    const of = {
      event_id: `$${number}`,
      type,
      sender: "@ada:x",
      origin_server_ts: number,
      content: content as Content,
    };
    return key === undefined ? of : { ...of, state_key: key };
  };
  const take = (rooms: object): Promise<void> => {
    number += 1;
    return applySync({ next_batch: `${number}`, rooms }, syncPosition(context.rooms), context, encryption);
  };
  const joined = event("m.room.member", { membership: "join" }, KIM);
  await take({
    join: {
      [ROOM]: { state: { events: [joined] }, timeline: { events: [event("m.room.message", { body: "first" })] } },
      [SPACE]: { state: { events: [event("m.room.create", { type: "m.space" }, ""), joined] } },
    },
  });

  const problems: string[] = [];
  let what = "";
  // A follower or a family may catch an error and only log it, which would leave the sync looking
  // fine. So logged errors count as problems too.
  const stopLog = startLog(({ level, message, fields }) => {
    const { stack = "" } = (fields.error ?? {}) as Error;
    if (level === "error") problems.push(`${what}: ${message} ${stack.split("\n").slice(0, 3).join(" ")}`);
  });
  let heard = 0;
  const hear = (): void => {
    heard += 1;
  };
  operations.watchPresence("MemberList", ["@ada:x"]);
  const timeline = await operations.openTimeline(ROOM);
  const followers = [
    timeline.followRows(hear),
    operations.followRoomList("roomsByActivity", hear),
    operations.followRail(hear),
    operations.followSpace(SPACE, hear),
    operations.followMembers(ROOM, hear),
    operations.followPins(ROOM, hear),
    operations.followFriends(hear),
    operations.followInboxUnread(hear),
    operations.followTyping(ROOM, hear),
    operations.followPresence(hear),
  ];

  for (const odd of ODD) {
    const content = Object.fromEntries(FIELDS.map((field) => [field, odd]));
    const worded = { ...content, body: "words", msgtype: "m.text" };
    // The odd membership goes to Ada. Under Kim's key it would replace the join that keeps the
    // reader in both rooms.
    const keyOf = (type: string): string =>
      type === "m.room.member" ? "@ada:x" : type.startsWith("m.space") ? "!x:x" : "";
    for (const type of [...STATE, ...MESSAGES]) {
      what = `${type} with ${JSON.stringify(odd)}`;
      // Makes new events at each call, so the room and the space don't share ids. A message goes
      // out twice: wholly odd, and with a proper body and msgtype, so that it gets past a first
      // check of those two.
      const events = (): MatrixEvent[] =>
        STATE.includes(type) ? [event(type, content, keyOf(type))] : [event(type, content), event(type, worded)];
      const invitation = { invite_state: { events: STATE.includes(type) ? events() : [] } };
      // The events are made before the invitation's key is worked out, so `number` has moved on
      // and each round invites to another room.
      await take({
        join: { [ROOM]: { timeline: { events: events() } }, [SPACE]: { timeline: { events: events() } } },
        invite: { [`!${number}:x`]: invitation },
      }).catch((error: Error) => problems.push(`${what}: ${error.stack?.split("\n").slice(0, 3).join(" ")}`));
    }
  }
  for (const odd of ODD) {
    what = `what passes by with ${JSON.stringify(odd)}`;
    const content = Object.fromEntries(
      ["presence", "status_msg", "last_active_ago", "currently_active"].map((name) => [name, odd]),
    );
    // The odd value stands at each depth in turn: for the whole event, for its readers, for one
    // reader's receipt and for the fields within it.
    const receipts = {
      $1: odd,
      $2: { "m.read": odd },
      $3: { "m.read": { "@ada:x": odd, "@eve:x": { ts: odd, thread_id: odd } } },
    };
    const ephemeral = [
      { type: "m.typing", content: { user_ids: odd } },
      { type: "m.typing", content: { user_ids: [odd, "@ada:x"] } },
      { type: "m.receipt", content: receipts },
    ];
    number += 1;
    const answer = {
      next_batch: `${number}`,
      presence: { events: [{ type: "m.presence", sender: "@ada:x", content }] },
      rooms: { join: { [ROOM]: { ephemeral: { events: ephemeral } } } },
    };
    await applySync(answer as SyncAnswer, syncPosition(context.rooms), context, encryption).catch((error: Error) =>
      problems.push(`${what}: ${error.stack?.split("\n").slice(0, 3).join(" ")}`),
    );
  }
  expect(problems).toEqual([]);
  // 14 values times 14 state types make 196. With fewer calls than that the lists would have
  // stopped following, even if nothing had failed.
  expect(heard).toBeGreaterThan(ODD.length * STATE.length);
  stopLog();
  for (const follower of followers) follower.close();
  await closeFamilies();
  app.close();
  await close();
});
