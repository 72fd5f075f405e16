import type { RoomMode } from "../../shared/core-port/rooms.ts";
import { IGNORED, ignoredPeople } from "../events/ignored.ts";
import type { Changes } from "../session/changes.ts";
import type { RoomStore } from "../storage/room-store.ts";
import type { PushRules } from "./push-rules.ts";
import { roomModes } from "./room-modes.ts";

/** The account data that holds the reader's push rules. */
export const PUSH_RULES = "m.push_rules";

/** What the reader wants to hear of, as they set it on any device. */
export interface ReaderWishes {
  readonly rules: PushRules | undefined;
  /** The rooms that have a mode of their own. */
  readonly modes: ReadonlyMap<string, RoomMode>;
  readonly ignored: ReadonlySet<string>;
}

export function readWishes(rooms: RoomStore): ReaderWishes {
  const rules = rooms.accountData(0, PUSH_RULES);
  return { rules, modes: roomModes(rules ?? {}), ignored: ignoredPeople(rooms) };
}

export const mayChangeWishes = ({ accountData }: Changes): boolean =>
  accountData.includes(PUSH_RULES) || accountData.includes(IGNORED);
