/*
 * Runs a session against a fake homeserver that tells who wrote one thread's root and fails for
 * the other's. The first sync brings a room without messages, and the second a reply in each
 * thread, whose roots the session must then ask for. The failed question must not keep the other
 * reply from being counted.
 */
import { onTestFinished, test } from "vitest";
import { coreFolder } from "../../testing/core-run.ts";
import { openFakeHomeserver } from "../../testing/fake-homeserver.ts";
import { listRows } from "../../testing/plain-reader.ts";
import { until } from "../../testing/plain-session.ts";

const [ROOM, KIM, ADA] = ["!talk:test", "@kim:test", "@ada:test"];
const member = (who: string) => ({
  event_id: `$join ${who}`,
  type: "m.room.member",
  state_key: who,
  sender: who,
  origin_server_ts: 1,
  content: { membership: "join" },
});
const reply = (event_id: string, root: string) => ({
  event_id,
  type: "m.room.message",
  sender: ADA,
  origin_server_ts: Date.now(),
  content: { msgtype: "m.text", body: event_id, "m.relates_to": { rel_type: "m.thread", event_id: root } },
});

test("a thread that the homeserver can't tell of hides no reply in the reader's own", async () => {
  const homeserver = await openFakeHomeserver(({ path, query }) => {
    // Kim as the sender of the root makes the thread the reader's own.
    if (path === `/rooms/${ROOM}/event/$own`) return { ...reply("$own", ""), sender: KIM };
    // A status of 500 says nothing about the thread, unlike a refusal with NotFound or Forbidden,
    // which counts as an answer.
    if (path.startsWith(`/rooms/${ROOM}/event/`)) return { status: 500, body: { errcode: "M_UNKNOWN" } };
    if (path !== "/sync") return undefined;
    const isFirst = !query.has("since");
    // The third sync never ends, so the session rests after the two steps.
    if (query.get("since") === "2") return new Promise<never>(() => undefined);
    const events = isFirst ? [] : [reply("$1", "$other"), reply("$2", "$own")];
    // Three members keep the room from being a conversation of two, where both replies would count
    // at once.
    const room = {
      state: { events: [KIM, ADA, "@ben:test"].map(member) },
      timeline: { events, limited: isFirst, prev_batch: "before" },
      summary: { "m.joined_member_count": 3 },
    };
    return { next_batch: isFirst ? "1" : "2", rooms: { join: { [ROOM]: room } } };
  });
  const folder = coreFolder();
  onTestFinished(async () => {
    await folder.remove();
    await homeserver.close();
  });
  const session = await (await folder.open()).loginWithPassword(homeserver.address, "kim", "password");
  const rows = listRows((take) => session.followRoomList("roomsByName", take));
  // The count is 1 and not 2: $2 counts once its root is known, while $1 stays undecided.
  await until(rows, ([talk]) => talk?.unreadMessages === 1);
});
