import { expect, test } from "vitest";
import { room, space } from "../../testing/records.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { told } from "../told.ts";
import type { RoomProfiles } from "./room-profiles.ts";
import { spaceProfileOperations } from "./space-profiles.ts";

const [garden, beds, shed] = [space("Garden").spaceId, room("beds").roomId, room("shed").roomId];

/** Writes a name in a space of two channels, in which a room answers with the refusal of its place. */
async function writing(...refusals: readonly (HomeserverError["kind"] | undefined)[]) {
  const asked: string[] = [];
  const profiles: Partial<RoomProfiles> = {
    async set(roomId) {
      const kind = refusals[asked.length];
      asked.push(roomId);
      if (kind) throw new HomeserverError({ kind, message: "no" });
    },
  };
  const channels = [room("beds"), room("shed")].map((summary) => [summary.roomId, { membership: "join", summary }]);
  const mapped = { spaceId: garden, displayName: "Garden", categories: [], children: [beds, shed].map(childOf) };
  const book = { entries: new Map(channels as never), spaceOf: () => mapped } as Partial<RoomBook> as RoomBook;
  const operations = spaceProfileOperations({} as SessionContext, book, profiles as RoomProfiles, told());
  const unwritten = await operations
    .setSpaceProfile(garden, "Bo", { kind: "Keep" })
    .catch((error: HomeserverError) => error.kind);
  return { unwritten, asked: asked.length };
}

const childOf = (roomId: string) => ({ roomId, via: [], isSuggested: false });

test("a name that no room of a space took counts as refused, and nobody waits for each room without a network", async () => {
  expect(await writing()).toEqual({ unwritten: [], asked: 3 });
  expect(await writing(undefined, "Forbidden")).toEqual({ unwritten: [beds], asked: 3 });
  expect(await writing(undefined, "Network")).toEqual({ unwritten: [beds, shed], asked: 2 });
  expect(await writing("Network")).toEqual({ unwritten: "Network", asked: 1 });
  expect(await writing("Forbidden", "Forbidden", "Forbidden")).toEqual({ unwritten: "Forbidden", asked: 3 });
});
