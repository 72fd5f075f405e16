/*
 * Checks whom typed words name in a room, and how many of those words the name takes up. Members
 * are written as state events into an offline room, then looked up through its database.
 */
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
  // The name is no string, so only the id can match "cleo".
  member("@Cleo:test", "join", { odd: true });
  member("@d:test", "join", "Tilda Holm");
  member("@e:test", "join", "Nils Holm");
  // Quotation marks and the double space drop out in comparison, which leaves three words.
  member("@f:test", "join", 'Zoë "Zo"  O’Neill');
  const found = ["örn", "ADA", "cleo", "test", "nobody", "tilda", "holm", "orn", "ni", "zoë", "t", ""].map((name) => [
    name,
  ]);
  const whole = ["Tilda Holm rose", '"Nils Holm"', "nils rose", "zoe zo o'neill", "“Zoë “Zo” O'Neill”", "@Tilda Holm"];
  const named = [...found, ...whole.map((words) => words.split(" "))].map((words) => {
    const person = memberNamed(context.database, room, words);
    // The number tells how many words belong to the name: "Tilda Holm rose" gives 2.
    return person && `${person.userId} ${person.words}`;
  });
  expect(named).toEqual([
    ...["@b:test 1", "@ada:test 1", "@Cleo:test 1", undefined, undefined, "@d:test 1", undefined, "@b:test 1"],
    ...["@e:test 1", "@f:test 1", "@d:test 1", undefined],
    ...["@d:test 2", "@e:test 2", "@e:test 1", "@f:test 3", "@f:test 3", "@d:test 2"],
  ]);
  await close();
});
