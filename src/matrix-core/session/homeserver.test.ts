/*
 * Puts calls to `homeserverOver` through a transport made up for each test, and in one test
 * through a real connection to a server on this machine. The made-up transports note the paths
 * they are asked for, or answer and fail in a set order. What gets checked is thus what happens
 * between a call and its transport: ids are escaped, answers are read, waits are kept and lost
 * requests are repeated. Where a flag or a counter decides the next answer, it belongs to one test
 * or one row, so the order of requests within it matters.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { colourPicture } from "../../testing/pictures.ts";
import { uploadAvatar } from "../media/avatar-upload.ts";
import { connect } from "./connection.ts";
import { type Homeserver, homeserverOver, type Transport } from "./homeserver.ts";
import { HomeserverError } from "./homeserver-error.ts";

test.each(["..", ".", "../../account/whoami", "a/../../b?c#d", "%2e%2e", "@ada:x"])(
  "no id of a stranger's choosing leads to another endpoint: %s",
  async (id) => {
    const asked: string[] = [];
    const ask = async (path: string) => {
      // `URL` resolves steps such as `..` as a real request would, so an id that got through
      // unescaped would show as another path. `..` is sent as `..%20`, and `%2e%2e` as
      // `%252e%252e`, which are no steps any more.
      asked.push(new URL(`http://x/v3${path}`).pathname);
      return {};
    };
    const transport = {
      request: (_: string, path: string) => ask(path),
      download: ask,
    } as unknown as Transport;
    const homeserver = homeserverOver(transport, "@me:x");
    await homeserver.profile(id);
    await homeserver.leaveRoom(id);
    await homeserver.mediaFile(`mxc://${id}`, {});
    await homeserver.mediaFile(`mxc://x/${id}`, {});
    const [profile, leave, ...files] = asked;
    expect(profile).toMatch(/^\/v3\/profile\/[^/]+$/);
    expect(leave).toMatch(/^\/v3\/rooms\/[^/]+\/leave$/);
    for (const file of files) expect(file).toMatch(/^\/v3\/download\/[^/]+\/[^/]*$/);
  },
);

test("an id that is too long for an address is asked for as one that nobody has", async () => {
  const asked: string[] = [];
  const request = async (_: string, path: string) => void asked.push(path);
  const homeserver = homeserverOver({ request } as unknown as Transport, "@me:x");
  // The id is cut to 1000 UTF-16 units: the `$` and 333 pairs of three units each. A pair takes 18
  // characters when escaped, so the path comes to about 6,000 instead of 360,000. Only the path
  // counts here, so a failure to read the empty answer is dropped.
  await homeserver.event("!room", `$${"𝒳ü".repeat(20_000)}`).catch(() => undefined);
  expect(asked[0]?.length).toBeLessThan(16_000);
});

test.each([null, ""])("nothing follows a page whose next one is written as %j", async (none) => {
  // One answer serves all six lists, which don't agree on the name for where the next page starts.
  const request = async () => ({ next_batch: none, next_token: none, end: none });
  const homeserver = homeserverOver({ request } as unknown as Transport, "@me:x");
  const limit = 1;
  const pages = await Promise.all([
    homeserver.relations("!room", "$event", "m.thread", { limit }),
    homeserver.threads("!room", { limit }),
    homeserver.notifications({ limit, only: "highlight" }),
    homeserver.messages("!room", { dir: "b", limit, filter: "{}" }),
    homeserver.publicRooms({}),
    homeserver.hierarchy("!space", { limit }),
  ]);
  // Looks at the keys and not at their values, so a key that is there but undefined fails too.
  for (const page of pages) expect(Object.keys(page)).not.toContainEqual(expect.stringMatching(/next|end/));
});

test("nothing follows a page that names itself as the next one", async () => {
  const homeserver = homeserverOver({ request: async () => ({ next_batch: "here" }) } as unknown as Transport, "@me:x");
  const page = (from?: string) => homeserver.relations("!room", "$event", "m.thread", { limit: 1, from });
  // The first call names no `from`, so "here" is news and stays. The second started from "here"
  // and would be asked for again without end.
  expect([await page(), await page("here")]).toEqual([{ chunk: [], next_batch: "here" }, { chunk: [] }]);
});

test.each(["{}", "[]", "null", '{ "room_id": 7, "content_uri": "https://x/y" }'])(
  "what was not made, joined or uploaded counts as a failure, though the homeserver answers %s",
  async (answer) => {
    const server = createServer((_, response) => response.end(answer));
    // Port 0 lets the system choose a free one, which `address()` can tell only once the server
    // listens.
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const connection = connect({ baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}` });
    const homeserver = homeserverOver(connection, "@me:x");
    const refused = { kind: "Server" };
    await expect(homeserver.createRoom({})).rejects.toMatchObject(refused);
    await expect(homeserver.joinRoom("!a:x")).rejects.toMatchObject(refused);
    await expect(homeserver.upload(new Uint8Array(1), { mimeType: "a/b" })).rejects.toMatchObject(refused);
    connection.close();
    server.close();
  },
);

test.each<[what: string, outcome: string, ask: (homeserver: Homeserver) => Promise<unknown>]>([
  ["a new room", "Taken", (homeserver) => homeserver.createRoom({})],
  ["a new name", "Taken", (homeserver) => homeserver.setProfileField("displayname", "Kim")],
  ["a new picture", "Taken", async (homeserver) => uploadAvatar(homeserver, await colourPicture(8, 8, "#c0ffee"))],
  ["a picture to show", "Taken", (homeserver) => homeserver.mediaFile("mxc://x/y", {})],
  ["a deletion", "Taken", (homeserver) => homeserver.redact("!room", "$event", "1")],
  ["what is changed next", "Taken", (homeserver) => homeserver.stateContent("!room", "m.room.power_levels", "")],
  [
    "a message, which the outbox sends again",
    "RateLimited",
    (homeserver) => homeserver.sendNow("!room", "m.room.message", "1", {}),
  ],
  ["a typing notice, which would come too late", "RateLimited", (homeserver) => homeserver.typing("!room", true, 1)],
])("a homeserver asks to wait with %s: %s", async (_, outcome, ask) => {
  // Only the first request of a row is turned away, so "Taken" means that a second one went out
  // after the wait.
  let isBusy = true;
  const answer = async () => {
    if (!isBusy) return { room_id: "!room", event_id: "$event" };
    isBusy = false;
    throw new HomeserverError({ kind: "RateLimited", message: "slowly!", retryAfterMs: 1 });
  };
  const homeserver = homeserverOver(
    { request: answer, upload: answer, download: answer } as unknown as Transport,
    "@me:x",
  );
  // Turns a failure into its kind, so that both outcomes compare as plain words.
  const asking = ask(homeserver).then(
    () => "Taken",
    (error: HomeserverError) => error.kind,
  );
  expect(await asking).toBe(outcome);
});

test("what the reader does is sent again under the same name when its answer was lost, and fails without a network", async () => {
  const paths: string[] = [];
  // Asked after the path is noted, so a length of 1 means the very first request.
  let isLost = (): boolean => paths.length === 1;
  const request = async (_: string, path: string) => {
    paths.push(path);
    if (isLost()) throw new HomeserverError({ kind: "Network", message: "no answer" });
    return { event_id: "$event" };
  };
  const homeserver = homeserverOver({ request } as unknown as Transport, "@me:x");
  const react = () => homeserver.send("!room", "m.reaction", "transaction", {});
  expect(await react()).toEqual({ event_id: "$event" });
  expect([paths.length, new Set(paths).size]).toEqual([2, 1]);
  isLost = () => true;
  await expect(react()).rejects.toMatchObject({ kind: "Network" });
  // Two from before, then the request and a single repeat: a repeat that gets no answer either
  // ends it, though five tries are allowed.
  expect(paths).toHaveLength(4);
});

test("what a homeserver took as it went down counts as done, and not as failed", async () => {
  // "Network" has to come first, since `once` starts repeating only after that kind. The repeats
  // then outlast both "Server" failures, and the fourth request gets the answer.
  const failures = ["Network", "Server", "Server"] as const;
  let asked = 0;
  const request = async () => {
    const kind = failures[asked];
    asked += 1;
    if (kind) throw new HomeserverError({ kind, message: "not now" });
    return { event_id: "$event" };
  };
  const homeserver = homeserverOver({ request } as unknown as Transport, "@me:x");
  expect(await homeserver.send("!room", "m.reaction", "transaction", {})).toEqual({ event_id: "$event" });
});
