/*
 * Checks how requests fare when the homeserver refuses their access token and the session has to
 * be renewed. `requests` puts a homeserver behind `renewal.over` whose `takes` says which tokens
 * it accepts, while the global `fetch` plays the place that renews them. `handedIn` shows how
 * often a refresh token was really spent, which most of the tests turn on.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openRenewal, type Tokens } from "./renewal.ts";

const first: Tokens = { accessToken: "access-0", refreshToken: "refresh-0" };
/** The refresh tokens that were handed in. */
let handedIn: (string | null)[] = [];

beforeEach(() => {
  handedIn = [];
  // The tokens are numbered by how many were handed in so far: refresh-0 brings access-1 and
  // refresh-1, so a token's name tells which renewal it came from.
  vi.stubGlobal("fetch", async (_: string, { body }: { body: URLSearchParams }) => {
    handedIn.push(body.get("refresh_token"));
    const number = handedIn.length;
    return Response.json({ access_token: `access-${number}`, refresh_token: `refresh-${number}` });
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/** Sends requests of a session that keeps its tokens by `keep`; each gives its answer. */
function requests(
  takes: (token: string) => boolean | Promise<boolean>,
  keep: (tokens: Tokens) => void = () => undefined,
  tokens = first,
) {
  const renewal = openRenewal({
    tokens,
    clientId: "talvero",
    place: async () => "https://homeserver.example/token",
    cut: () => new AbortController().signal,
    // Being async, this turns a `keep` that throws into a rejected promise, as a failing disk
    // would give.
    keep: async (tokens) => keep(tokens),
  });
  const send = renewal.over(async (_, init) => {
    const isTaken = await takes(new Headers(init?.headers).get("authorization")?.replace("Bearer ", "") ?? "");
    return isTaken ? Response.json({}) : Response.json({ errcode: "M_UNKNOWN_TOKEN" }, { status: 401 });
  });
  // The token given here doesn't matter: the tests expect `over` to send the session's current one
  // in its place.
  return () => send("https://homeserver.example/", { headers: { authorization: "Bearer any" } });
}

/**
 * With this mark the refresh token may have been used up by an earlier try, so its refusal is
 * expected to end in a soft logout, not a hard one.
 */
const handedInBefore = { ...first, isHandedIn: true };

// `soft` is the `soft_logout` expected in the answer, undefined where the session is not to end.
// The status counts as well as the error: invalid_grant with 400 gives 401, but with 500 it gives
// 503.
test.each<[said: string, answer: Response, status: number, soft?: boolean, tokens?: Tokens]>([
  ["refuses the refresh token", Response.json({ error: "invalid_grant" }, { status: 400 }), 401, false],
  [
    "refuses one that may be used up",
    Response.json({ error: "invalid_grant" }, { status: 400 }),
    401,
    true,
    handedInBefore,
  ],
  ["doesn't know this app any more", Response.json({ error: "invalid_client" }, { status: 401 }), 401, true],
  ["doesn't understand", Response.json({ error: "invalid_request" }, { status: 400 }), 503],
  ["speaks as the homeserver does", Response.json({ errcode: "M_FORBIDDEN", error: "no" }, { status: 403 }), 503],
  ["has too many questions", Response.json({ error: "slow_down" }, { status: 429 }), 429],
  ["refuses while it fails", Response.json({ error: "invalid_grant" }, { status: 500 }), 503],
  ["gives no token", Response.json({ access_token: 7 }), 503],
  ["leads elsewhere", new Response("", { status: 302, headers: { location: "/login" } }), 503],
])("where the place that renews tokens %s, a request ends as it should", async (_, answer, status, soft, tokens) => {
  vi.stubGlobal("fetch", async () => answer);
  const told = await requests(() => false, undefined, tokens)();
  expect(told.status).toBe(status);
  expect((await told.json()).soft_logout).toBe(soft);
});

test("a homeserver that refuses the tokens that it gives is not asked for new ones again and again", async () => {
  // Only `performance` is faked and nobody advances it, so all fifty requests fall into the same
  // moment by that clock.
  vi.useFakeTimers({ toFake: ["performance"] });
  const ask = requests(() => false);
  for (let count = 0; count < 50; count += 1) expect((await ask()).status).toBe(503);
  expect(handedIn).toEqual(["refresh-0"]);
});

test("new tokens are used once the disk has them, and not lost where it takes none for a while", async () => {
  const kept: Tokens[] = [];
  let isFull = true;
  const ask = requests(
    (token) => token === "access-1",
    (tokens) => {
      // The old tokens marked as handed in still get through; only the new ones fail. Once there
      // is room, access-1 must be kept and used without handing in refresh-0 a second time.
      if (isFull && tokens.accessToken !== first.accessToken) throw new Error("the disk is full");
      kept.push(tokens);
    },
  );
  expect((await ask()).status).toBe(503);
  isFull = false;
  await expect.poll(async () => (await ask()).status).toBe(200);
  expect(handedIn).toEqual(["refresh-0"]);
  expect(kept).toEqual([
    { ...first, isHandedIn: true },
    { accessToken: "access-1", refreshToken: "refresh-1" },
  ]);
});

test("requests that go out together under an old token renew the session once, however late one of them is refused", async () => {
  const late = Promise.withResolvers<void>();
  // The first request takes the only promise and hangs on it; later ones pop undefined and go on.
  // So access-0 is refused for the slow request only after the other has renewed the session, and
  // refresh-1 must stay unspent.
  const waits = [late.promise];
  const ask = requests(async (token) => {
    await waits.pop();
    return token !== "access-0";
  });
  const slow = ask();
  expect((await ask()).status).toBe(200);
  late.resolve();
  expect((await slow).status).toBe(200);
  expect(handedIn).toEqual(["refresh-0"]);
});
