import { expect, onTestFinished, test, vi } from "vitest";
import { offlineRoom, said } from "../../testing/offline-room.ts";

test("an encrypted room's files are found newest first, and a later page looks through no message again", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  room.context.rooms.setState(room.room, {
    event_id: "$encryption",
    type: "m.room.encryption",
    sender: "@ada:test",
    state_key: "",
    origin_server_ts: 0,
    content: { algorithm: "m.megolm.v1.aes-sha2" },
  });
  const messages = Array.from({ length: 5000 }, (_, index) =>
    index % 100 === 0 ? said(`${index}.png`, { content: { msgtype: "m.image", url: "mxc://a/b" } }) : said("words"),
  );
  room.take(...messages.map((event) => ({ event })));
  const listed = vi.spyOn(room.context.events, "idsBetween");

  const files = room.openRoomFiles(room.roomId);
  const names: string[] = [];
  for (let hasMore = true; hasMore; ) {
    const page = await files.loadMore();
    names.push(...page.files.map(({ media }) => media.filename));
    hasMore = page.hasMore;
  }
  expect(names).toEqual(Array.from({ length: 50 }, (_, index) => `${4900 - index * 100}.png`));
  const looked = listed.mock.results.reduce((sum, { value }) => sum + value.length, 0);
  expect(looked).toBeLessThan(2 * messages.length);
});
