import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openRenewal, type Tokens } from "./renewal.ts";

const first: Tokens = { accessToken: "access-0", refreshToken: "refresh-0" };
/** The refresh tokens that were handed in. */
let handedIn: (string | null)[] = [];

beforeEach(() => {
  handedIn = [];
  vi.stubGlobal("fetch", async (_: string, { body }: { body: URLSearchParams }) => {
    handedIn.push(body.get("refresh_token"));
    const number = handedIn.length;
    return Response.json({ access_token: `access-${number}`, refresh_token: `refresh-${number}` });
  });
});
afterEach(() => vi.unstubAllGlobals());

/** What the homeserver answers to requests of a session that keeps its tokens by `keep`. */
function requests(takes: (token: string) => boolean, keep: (tokens: Tokens) => void) {
  const renewal = openRenewal({
    tokens: first,
    clientId: "talvero",
    place: async () => "https://homeserver.example/token",
    cut: () => new AbortController().signal,
    keep: async (tokens) => keep(tokens),
  });
  const send = renewal.over(async (_, init) => {
    const isTaken = takes(new Headers(init?.headers).get("authorization")?.replace("Bearer ", "") ?? "");
    return isTaken ? Response.json({}) : Response.json({ errcode: "M_UNKNOWN_TOKEN" }, { status: 401 });
  });
  return async () => (await send("https://homeserver.example/", { headers: { authorization: "Bearer any" } })).status;
}

test("a homeserver that refuses the tokens that it gives is not asked for new ones again and again", async () => {
  const ask = requests(
    () => false,
    () => undefined,
  );
  for (let count = 0; count < 50; count += 1) expect(await ask()).toBe(503);
  expect(handedIn).toEqual(["refresh-0"]);
});

test("new tokens are used once the disk has them, and not lost where it takes none for a while", async () => {
  const kept: Tokens[] = [];
  let isFull = true;
  const ask = requests(
    (token) => token === "access-1",
    (tokens) => {
      if (isFull && tokens.accessToken !== first.accessToken) throw new Error("the disk is full");
      kept.push(tokens);
    },
  );
  expect(await ask()).toBe(503);
  isFull = false;
  await expect.poll(ask).toBe(200);
  expect(handedIn).toEqual(["refresh-0"]);
  expect(kept).toEqual([
    { ...first, isHandedIn: true },
    { accessToken: "access-1", refreshToken: "refresh-1" },
  ]);
});
