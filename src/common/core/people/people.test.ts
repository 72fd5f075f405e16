/*
 * Runs the stores about people against a paired core, where the host's side feeds lists, holds
 * answers back and records what it was asked. The tests concentrate on order: which room, reading
 * or set of people counts when several overlap. A wait follows a step wherever its effect has to
 * cross between the two sides first.
 */
import { expect, test, vi } from "vitest";
import { pairedCore } from "../../../testing/paired-core.ts";
import { member } from "../../../testing/records.ts";
import { DeviceListStore } from "../encryption/device-list-store.ts";
import { MemberListStore } from "./member-list-store.ts";
import { ProfileScopeRegistry } from "./profile-scope.ts";

const pair = pairedCore();

test("the member list follows one room at a time", async () => {
  const { core, host } = pair;
  const members = new MemberListStore(core);
  members.open("!a");
  await host.followed("members", "!a");
  host.feeds("members", { isDirect: false, groups: [] });
  members.open("!b");
  // Opening "!b" has to cancel the follow of "!a", so the host is left with one.
  await vi.waitFor(() => expect(host.follows("members")).toEqual([["!b"]]));
  // The list of "!a" is gone at once: the new room starts without members, not with those of the
  // room before.
  expect(members.snapshot()).toEqual({ kind: "Opening", roomId: "!b" });
  host.feeds("members", { isDirect: true, groups: [] });
  await vi.waitFor(() =>
    expect(members.snapshot()).toMatchObject({ kind: "Open", roomId: "!b", list: { isDirect: true } }),
  );
  host.ends("members");
  await vi.waitFor(() => expect(members.snapshot()).toEqual({ kind: "Ended", roomId: "!b" }));
  members.close();
  expect(members.snapshot()).toEqual({ kind: "Closed" });
});

test("members who stay as they are remain the same to the views of them", async () => {
  const { core, host } = pair;
  const members = new MemberListStore(core);
  const [ada, eve] = [member("Ada"), member("Eve")];
  // Flattens the groups, and gives an empty list in the states that have none, so it can be polled
  // before the first list arrives.
  const shown = () => {
    const state = members.snapshot();
    return state.kind === "Open" ? state.list.groups.flatMap((group) => group.members) : [];
  };
  members.open("!a");
  await host.followed("members", "!a");
  host.feeds("members", { isDirect: false, groups: [{ role: "Member", members: [ada] }] });
  await vi.waitFor(() => expect(shown()).toHaveLength(1));
  const [before] = shown();
  host.feeds("members", { isDirect: false, groups: [{ role: "Member", members: [ada, eve] }] });
  await vi.waitFor(() => expect(shown()).toHaveLength(2));
  // `toBe` compares identity: Ada has to be the very object of the first list although a whole new
  // list came, or her row would count as changed.
  expect(shown()[0]).toBe(before);
  members.close();
});

test("each person on show is named once, and an empty scope when the last goes", async () => {
  const { core, host } = pair;
  host.answers("watchPresence", undefined);
  const scope = new ProfileScopeRegistry(core);
  // Two hosts, told apart by identity although both are empty objects.
  const [card, profile] = [{}, {}];
  scope.show(card, "@ada:home");
  // The set of people is still Ada alone, so this second host causes no call.
  scope.show(profile, "@ada:home");
  scope.show(profile, "@eve:home");
  // Eve remains on the other host, so the scope shrinks to her; the same call again changes
  // nothing and is not sent.
  scope.show(card, undefined);
  scope.show(card, undefined);
  scope.show(profile, undefined);
  // Six calls of `show` make four requests, as two of them left the set as it was.
  await host.asked("watchPresence", 4);
  expect(host.sent("watchPresence").map(([, people]) => people)).toEqual([
    ["@ada:home"],
    ["@ada:home", "@eve:home"],
    ["@eve:home"],
    [],
  ]);
});

test("only the latest reading of the devices counts, and the list before stays meanwhile", async () => {
  const { core, host } = pair;
  const device = (id: string) => ({ id, isVerified: true, isThisDevice: false });
  await pair.signIn("@ada:home");
  const devices = new DeviceListStore(core);
  // Both readings are held, so that they can be answered in the wrong order.
  const [first, second] = [host.holds("devices"), host.holds("devices")];
  const reads = [devices.read(), devices.read()];
  (await second).answer([device("B")]);
  // The earlier reading answers last, and its "A" must not replace the "B" of the later one.
  (await first).answer([device("A")]);
  await Promise.all(reads);
  expect(devices.snapshot()).toEqual({ kind: "Read", devices: [device("B")] });

  host.refuses("renameDevice", "Forbidden").answers("signOutDevice", undefined);
  // A refusal goes back to the caller, who can tell the reader why the name was not changed.
  await expect(devices.rename("B", "new")).rejects.toMatchObject({ kind: "Forbidden" });
  host.answers("renameDevice", undefined);
  // The rename and the sign-out each start a reading, and both are held to show the list between
  // the change and its confirmation.
  const [renamed, reading] = [host.holds("devices"), host.holds("devices")];
  await devices.rename("B", "new");
  // The new name shows at once, while the reading that is to confirm it is still on its way.
  expect(devices.snapshot()).toEqual({ kind: "Reading", devices: [{ ...device("B"), name: "new" }] });
  // The rename's reading has to reach the host before the sign-out begins, so that the second hold
  // meets the later one.
  await renamed;
  await devices.signOut("B", "secret");
  expect(devices.snapshot()).toEqual({ kind: "Reading", devices: [] });
  (await reading).refuse("Network");
  await vi.waitFor(() => expect(devices.snapshot()).toMatchObject({ kind: "Failed", error: { kind: "Network" } }));

  // Begun over a lost network, a reading may fail after that is back.
  const lost = host.holds("devices");
  void devices.read();
  const { refuse } = await lost;
  host.answers("devices", [device("C")]);
  // The return from "Offline" to "Running" makes the store read again, without waiting for the
  // reading that is still held.
  for (const sync of ["Offline", "Running"] as const)
    host.feeds("account", { kind: "SignedIn", userId: "@ada:home", sync });
  await vi.waitFor(() => expect(devices.snapshot()).toEqual({ kind: "Read", devices: [device("C")] }));
  refuse("Network");
  devices.close();
  expect(devices.snapshot()).toEqual({ kind: "Unread" });
});
