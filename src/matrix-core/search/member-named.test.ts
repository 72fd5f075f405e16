import { expect, it } from "vitest";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { memberNamed } from "./member-named.ts";

it("finds members by their names and ids, those who are there first", async () => {
  const { context, room, close } = offlineRoom();
  const member = (userId: string, membership: string, displayname?: unknown) =>
    context.rooms.setState(
      room,
      said("", { type: "m.room.member", state_key: userId, content: { membership, displayname } }),
    );
  member("@a:test", "leave", "Örn");
  member("@b:test", "join", "Örn");
  member("@Cleo:test", "join", { odd: true });
  member("@d:test", "join", "Tilda Holm");
  member("@e:test", "join", "Nils Holm");
  const named = ["örn", "ADA", "cleo", "test", "nobody", "tilda", "holm"];
  const found = named.map((name) => memberNamed(context.database, room, name));
  expect(found).toEqual(["@b:test", "@ada:test", "@Cleo:test", undefined, undefined, "@d:test", undefined]);
  await close();
});
