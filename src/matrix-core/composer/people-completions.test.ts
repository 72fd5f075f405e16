/*
 * Checks which people a composer offers for what was typed, in what order, and when it waits for
 * the homeserver's member list. Members are written straight into the room's state, and
 * `loadMembers` is replaced, so that each test decides when the list is complete.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import { showMember, takeOwnState } from "../sync/own-step.ts";

test("people are offered out of what is known, and somebody unknown once the homeserver has told the members", async () => {
  const room = offlineRoom();
  onTestFinished(room.close);
  const member = (name: string): void => {
    const userId = `@${name.toLowerCase().replace(" ", "-")}:test`;
    room.context.rooms.setState(room.room, {
      event_id: `$${name}`,
      type: "m.room.member",
      state_key: userId,
      sender: userId,
      origin_server_ts: 1,
      content: { membership: "join", displayname: name },
    });
  };
  const names = ["Anna Berg", "Zoe An", "Anton", "Hannah", "Léa"];
  for (const name of names) member(name);
  // As the last writer Anton gets the recency 0, which puts him ahead of people who match equally
  // well but have not written.
  room.take({ event: said("hello", { sender: "@anton:test" }) });
  let tell = (): void => undefined;
  const loaded = new Promise<void>((resolve) => {
    tell = resolve;
  });
  // The member list stays on its way until `tell` is called, so the first answer can only come
  // from what the store knows.
  Object.assign(room.context, { loadMembers: () => loaded });
  const composer = (await room.open()).timeline.composer();
  const offered = async (query: string) =>
    (await composer.complete("Members", query)).flatMap((row) => (row.kind === "Member" ? row.displayName : []));

  expect(await offered("an")).toEqual(["Anton", "Anna Berg", "Zoe An", "Hannah"]);
  // Whoever types on waits no second time for the homeserver: their Enter would come before the people.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // The short wait for the list ran out during the first query and is shared by later ones. Were
  // it begun anew, this would hang, as `setTimeout` now stands still.
  expect(await offered("lea")).toEqual(["Léa"]);
  const late = offered("Lars");
  member("Lars Lund");
  // The names read a moment ago would still serve for three seconds. They are kept under this flag
  // too, so changing it has them read again, and Lars is found.
  room.context.database.run("UPDATE room SET whole_members = 1 WHERE number = ?", room.room);
  tell();
  expect(await late).toEqual(["Lars Lund"]);
});

test("whoever is banned, or is about to be, is offered by their name", async () => {
  const { context, room, roomId, open, close } = offlineRoom();
  onTestFinished(close);
  Object.assign(context, { loadMembers: async () => undefined });
  const member = (userId: string, displayname: string): void => {
    const event = { event_id: `$${userId}`, type: "m.room.member", state_key: userId, sender: userId };
    context.rooms.setState(room, { ...event, origin_server_ts: 1, content: { membership: "join", displayname } });
  };
  member("@raider-1:test", "Zoe An");
  member("@raider-2:test", "Zoe Berg");
  // Neither ban carries a display name, so both names must come from the joins before them. The
  // first ban is taken into the state, the second is only shown ahead.
  takeOwnState(context, roomId, "m.room.member", "@raider-1:test", { membership: "ban" });
  showMember(context, roomId, "@raider-2:test", { membership: "ban" });
  const offered = await (await open()).timeline.composer().completeBanned("zoe");
  expect(offered).toMatchObject([{ displayName: "Zoe An" }, { displayName: "Zoe Berg" }]);
});
