/*
 * Fills the store of room positions beyond its limit and checks which rooms still have one, first
 * by how recently they were left, then after a room is forgotten and after the user changes.
 */
import { expect, test } from "vitest";
import type { Account } from "../../../shared/core-port/account.ts";
import { ValueStore } from "../value-store.ts";
import { type KeptRoomPosition, RoomPositionsStore } from "./room-positions.ts";

const signedIn = (userId: string): Account => ({ kind: "SignedIn", userId, sync: "Running" });
const at = (top: number): KeptRoomPosition => ({ kind: "AtRow", itemId: "item", top, leftAtMs: 0 });

test("the positions of the five rooms left last are kept, until somebody else signs in", () => {
  const account = new ValueStore<Account>(signedIn("@ada:home"));
  const positions = new RoomPositionsStore(account);
  const rooms = ["!1", "!2", "!3", "!4", "!5", "!6"];
  const kept = () => rooms.filter((roomId) => positions.positionOf(roomId));
  // Keeping "!1" a second time makes it the latest, so "!6" pushes out "!2" instead.
  for (const roomId of ["!1", "!2", "!3", "!4", "!5", "!1"]) positions.keep(roomId, at(1));
  expect(kept()).toEqual(["!1", "!2", "!3", "!4", "!5"]);
  positions.keep("!6", at(6));
  expect(kept()).toEqual(["!1", "!3", "!4", "!5", "!6"]);
  expect(positions.positionOf("!6")).toEqual(at(6));
  positions.forget("!6");
  // Forgetting "!6" has freed a place, so "!2" comes back without pushing out another.
  positions.keep("!2", at(2));
  expect(kept()).toEqual(["!1", "!2", "!3", "!4", "!5"]);
  account.set(signedIn("@eve:home"));
  expect(kept()).toEqual([]);
});
