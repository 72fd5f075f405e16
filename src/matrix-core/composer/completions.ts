import type { CompletionList, CompletionRow } from "../../shared/core-port/composing.ts";
import type { SkinTone } from "../../shared/core-port/emoji.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import type { AppParts } from "../app/app-operations.ts";
import { localPartOf } from "../people/face.ts";
import { isListed } from "../rooms/rail.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import { compareNames } from "../rooms/summary.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Membership } from "../storage/room-store.ts";
import type { RoomView } from "../timeline/room-view.ts";
import { COMMANDS } from "./commands.ts";

/** How many rows the card offers. */
const MOST_ROWS = 12;
/** Of the newest messages, those whose writers are offered first. */
const RECENT_MESSAGES = 200;
const FREQUENT_COMMANDS = 3;
const COMMAND_USES = "composer/commands";

/** What completes the words that the reader types in one room. */
export interface Completions {
  complete(list: CompletionList, query: string, spaceId: string | undefined): Promise<readonly CompletionRow[]>;
  people(query: string, membership: Membership): Promise<readonly CompletionRow[]>;
  /** Counts a command's use, for the frequent ones. */
  commandUsed(name: string): void;
}

export function completionsOf(
  context: SessionContext,
  view: RoomView,
  book: Pick<RoomBook, "entries" | "placeOf">,
  emoji: AppParts["emoji"],
  skinTone: () => SkinTone,
): Completions {
  const { rooms, database } = context;

  const people = async (query: string, membership: Membership): Promise<readonly CompletionRow[]> => {
    try {
      await context.loadMembers(view.roomId);
    } catch {
      // Without a network those are offered whom the store knows.
    }
    const writers = database
      .all<{ sender: string }>(
        `SELECT sender FROM (SELECT sender, time FROM event WHERE room = ? AND state_key IS NULL
         ORDER BY segment DESC, position DESC LIMIT ?) GROUP BY sender ORDER BY max(time) DESC`,
        view.room,
        RECENT_MESSAGES,
      )
      .map((row) => row.sender);
    const place = new Map(writers.map((userId, index) => [userId, index]));
    const recency = ({ userId }: PersonFace): number => place.get(userId) ?? writers.length;
    return rooms
      .memberIds(view.room, membership)
      .filter((userId) => userId !== context.userId)
      .map(view.face)
      .map((face) => ({ face, distance: distanceOf(query, face.displayName, localPartOf(face.userId)) }))
      .filter(({ distance }) => distance < NO_MATCH)
      .sort(
        (a, b) =>
          a.distance - b.distance ||
          recency(a.face) - recency(b.face) ||
          compareNames(a.face.displayName, b.face.displayName),
      )
      .slice(0, MOST_ROWS)
      .map(({ face }) => ({ kind: "Member", ...face }));
  };

  const roomWords = (query: string): readonly CompletionRow[] => [
    ...("room".startsWith(query.toLowerCase()) ? [{ kind: "RoomMention" } as const] : []),
    ...("here".startsWith(query.toLowerCase()) ? [{ kind: "HereMention" } as const] : []),
  ];

  /** Rooms of the space that the reader is in come before others that match as well. */
  const roomRows = (query: string, spaceId: string | undefined): readonly CompletionRow[] =>
    [...book.entries.values()]
      .filter(isListed)
      .map(({ summary: { roomId, displayName } }) => {
        const isElsewhere = spaceId !== undefined && book.placeOf(roomId)?.spaceId !== spaceId;
        return { roomId, displayName, distance: distanceOf(query, displayName) + (isElsewhere ? 0.5 : 0) };
      })
      .filter(({ distance }) => distance < NO_MATCH)
      .sort((a, b) => a.distance - b.distance || compareNames(a.displayName, b.displayName))
      .slice(0, MOST_ROWS)
      .map(({ roomId, displayName }) => ({ kind: "Room", roomId, displayName }));

  const emojiRows = async (query: string): Promise<readonly CompletionRow[]> =>
    (await emoji())
      .search(query, skinTone())
      .slice(0, MOST_ROWS)
      .map(({ emoji, shortcode, name }) => ({ kind: "Emoji", emoji, shortcode: shortcode ?? name }));

  const uses = (): Readonly<Record<string, number>> => rooms.kept(COMMAND_USES) ?? {};
  const commandRows = (query: string): readonly CompletionRow[] => {
    const matching = COMMANDS.filter(({ name }) => name.startsWith(query.toLowerCase()));
    const used = uses();
    const frequent = matching
      .filter(({ name }) => used[name] !== undefined)
      .sort((a, b) => (used[b.name] ?? 0) - (used[a.name] ?? 0))
      .slice(0, FREQUENT_COMMANDS);
    return [
      ...frequent.map((words) => ({ kind: "Command" as const, ...words, section: "FrequentlyUsed" as const })),
      ...matching.map((words) => ({ kind: "Command" as const, ...words, section: "BuiltIn" as const })),
    ];
  };

  return {
    people,
    async complete(list, query, spaceId) {
      switch (list) {
        case "Members":
          return [...(await people(query, "join")), ...(view.may("MentionRoom") ? roomWords(query) : [])];
        case "Rooms":
          return roomRows(query, spaceId);
        case "Emoji":
          return emojiRows(query);
        case "Commands":
          return commandRows(query);
      }
    },
    commandUsed(name) {
      rooms.keep(COMMAND_USES, { ...uses(), [name]: (uses()[name] ?? 0) + 1 });
    },
  };
}

const NO_MATCH = 3;

/** 0 when a name begins with what was typed, 1 when a later word does, 2 when it stands anywhere. */
function distanceOf(query: string, ...names: readonly string[]): number {
  const typed = query.toLowerCase();
  if (typed === "") return 0;
  const distances = names.map((name) => {
    const lower = name.toLowerCase();
    if (lower.startsWith(typed)) return 0;
    if (lower.split(/[^\p{L}\p{N}]+/u).some((word) => word.startsWith(typed))) return 1;
    return lower.includes(typed) ? 2 : NO_MATCH;
  });
  return Math.min(...distances);
}
