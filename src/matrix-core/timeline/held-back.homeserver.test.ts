/*
 * Has three accounts talk through a homeserver to check that ignoring somebody hides their
 * messages and invitations, and that hearing them again puts everything back in its place. Kim
 * reads, Ada is ignored and later heard, and Ben talks throughout. While Ada is ignored her
 * messages can't be waited for, so the test waits for one that Ben sent after hers.
 */
import { expect, inject, onTestFinished, test } from "vitest";
import { newAccount } from "../../testing/homeserver.ts";
import { openMessages } from "../../testing/open-messages.ts";
import { writing } from "../session/session-context.ts";

test("what somebody wrote while they were ignored stands in its place once they are heard again", async () => {
  const [kim, ada, ben] = await Promise.all(
    ["kim", "ada", "ben"].map((name) => newAccount(inject("homeserver"), name)),
  );
  if (!kim || !ada || !ben) throw new Error("no accounts");
  const room = await ada.createRoom({ open: true });
  await Promise.all([kim.join(room), ben.join(room)]);
  const taken = await ben.say(room, "taken back by ada");
  await ada.say(room, "hello");
  const reader = openMessages(kim);
  onTestFinished(reader.close);
  await reader.sync();
  const chat = await reader.follow(room);
  const ignore = (...people: string[]) =>
    writing(reader.context, false).homeserver.setAccountData("m.ignored_user_list", async () => ({
      ignored_users: Object.fromEntries(people.map((person) => [person, {}])),
    }));

  await ignore(ada.userId);
  await chat.reach(() => !chat.texts().includes("hello"));
  await ben.say(room, "one");
  await ada.say(room, "two");
  const three = await ben.say(room, "three");
  await ada.say(room, "four");
  // An edit counts only from the sender of the message. Once this one is fetched, Ben's "three"
  // must keep its text and no row may be added.
  await ada.say(room, "* three!", {
    "m.new_content": { msgtype: "m.text", body: "not mine" },
    "m.relates_to": { rel_type: "m.replace", event_id: three },
  });
  await ben.say(room, "five");
  // Kim doesn't learn of this deletion while Ada is ignored, so the text stands in the first list
  // below and is gone from the second.
  await ada.call("PUT", `/rooms/${room}/redact/${encodeURIComponent(taken)}/1`, {});
  await ada.say(room, "six");
  await chat.reach(() => chat.texts().includes("five"));
  expect(chat.texts()).toEqual(["taken back by ada", "one", "three", "five"]);

  const party = await ada.createRoom({ name: "party", invite: [kim] });
  await ben.say(room, "last");
  await chat.reach(() => chat.texts().includes("last"));
  expect(reader.context.rooms.room(party)).toBeUndefined();

  // With nobody on the list, Ada moves from `ignored` to `due`, which starts the fetch.
  await ignore();
  await chat.reach(() => chat.texts().includes("two"));
  expect(chat.texts()).toEqual(["hello", "one", "two", "three", "four", "five", "six", "last"]);
  expect(reader.context.rooms.room(party)?.membership).toBe("invite");
  await ada.say(room, "seven");
  await chat.reach(() => chat.texts().includes("seven"));
  expect(chat.texts().at(-1)).toBe("seven");
});
