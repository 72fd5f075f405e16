/*
 * Answers what the reader has typed so far with rows for the completion card: people, rooms, emoji
 * or commands. One call picks the list, and each list has its own way to match and order: rooms by
 * distance of the folded names, commands by the start of their name, emoji by the search of the
 * emoji part, which is awaited at each request. The counts of used commands are kept through the
 * session's rooms, so a use counted now changes the order of later answers.
 */
import type { CompletionList, CompletionRow } from "../../shared/core-port/composing.ts";
import type { SkinTone } from "../../shared/core-port/emoji.ts";
import { folded } from "../../shared/folded.ts";
import { NO_MATCH, nameDistance } from "../../shared/name-distance.ts";
import { type ComposerCommand, SLASH_COMMANDS } from "../../shared/slash-commands.ts";
import type { AppParts } from "../app/app-operations.ts";
import type { RoomView } from "../events/room-view.ts";
import { isListed } from "../rooms/rail.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Membership } from "../storage/room-store.ts";
import { compareNames } from "../text/name-order.ts";
import { peopleCompletions } from "./people-completions.ts";

/** How many rows the card offers. */
const MOST_ROWS = 12;
const FREQUENT_COMMANDS = 3;
const COMMAND_USES = "composer/commands";

/**
 * Keeps the order of the command table, which is also the order of the built-in section.
 * Object.entries gives plain strings as keys, hence the cast.
 */
const COMMANDS = Object.entries(SLASH_COMMANDS).map(([command, { name, description }]) => ({
  command: command as ComposerCommand,
  name,
  description,
}));

/** What completes the words that the reader types in one room. */
export interface Completions {
  /**
   * `spaceId` matters for rooms only; undefined means that no space is preferred.
   */
  complete(list: CompletionList, query: string, spaceId: string | undefined): Promise<readonly CompletionRow[]>;
  people(query: string, membership: Membership): Promise<readonly CompletionRow[]>;
  /** Counts a command's use, for the frequent ones. */
  commandUsed(command: ComposerCommand): void;
}

export function completionsOf(
  context: SessionContext,
  view: RoomView,
  book: Pick<RoomBook, "entries" | "placeOf">,
  emoji: AppParts["emoji"],
  skinTone: () => SkinTone,
): Completions {
  const { rooms } = context;

  const people = peopleCompletions(context, view, MOST_ROWS);

  // An empty query offers both words, as every string starts with it; "ro" offers only the first.
  const roomWords = (query: string): readonly CompletionRow[] => [
    ...("room".startsWith(query.toLowerCase()) ? [{ kind: "RoomMention" } as const] : []),
    ...("here".startsWith(query.toLowerCase()) ? [{ kind: "HereMention" } as const] : []),
  ];

  /** Rooms of the space that the reader is in come before others that match as well. */
  const roomRows = (query: string, spaceId: string | undefined): readonly CompletionRow[] => {
    const distanceOf = nameDistance(folded(query));
    return [...book.entries.values()]
      .filter(isListed)
      .map(({ summary: { roomId, displayName } }) => {
        // Half a step puts a room from elsewhere behind an equal match but not behind a worse one:
        // at distance 1 it counts as 1.5, after a room of the space at 1 and before one at 2.
        // Names decide between equal distances.
        const isElsewhere = spaceId !== undefined && book.placeOf(roomId)?.spaceId !== spaceId;
        return {
          roomId,
          displayName,
          distance: distanceOf(folded(displayName)) + (isElsewhere ? 0.5 : 0),
        };
      })
      .filter(({ distance }) => distance < NO_MATCH)
      .sort((a, b) => a.distance - b.distance || compareNames(a.displayName, b.displayName))
      .slice(0, MOST_ROWS)
      .map(({ roomId, displayName }) => ({ kind: "Room", roomId, displayName }));
  };

  const emojiRows = async (query: string): Promise<readonly CompletionRow[]> =>
    (await emoji())
      .search(query, skinTone())
      .slice(0, MOST_ROWS)
      .map(({ emoji, shortcode, name }) => ({ kind: "Emoji", emoji, shortcode: shortcode ?? name }));

  const uses = (): Readonly<Record<string, number>> => rooms.kept(COMMAND_USES) ?? {};
  // A frequent command is listed twice, once in each section. With counts of 5, 3, 2 and 1 among
  // the matches, the first three lead the card. The filter makes a new array, so sorting it leaves
  // the built-in order alone.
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
          // The words that call the whole room come after the people, and only where the reader
          // may use them.
          return [...(await people(query, "join")), ...(view.may("MentionRoom") ? roomWords(query) : [])];
        case "Rooms":
          return roomRows(query, spaceId);
        case "Emoji":
          return emojiRows(query);
        case "Commands":
          return commandRows(query);
      }
    },
    commandUsed(command) {
      const { name } = SLASH_COMMANDS[command];
      // Keeps the whole record anew with one count raised, so the other counts have to be copied
      // along. A first use is stored as 1, under the command's typed name and not its key.
      rooms.keep(COMMAND_USES, { ...uses(), [name]: (uses()[name] ?? 0) + 1 });
    },
  };
}
