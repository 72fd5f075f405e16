import type { RoomAction } from "./core-port/people.ts";

interface CommandWords {
  /** As typed after the slash. */
  readonly name: string;
  readonly description: string;
}

/** What a command does with the text after it. */
type CommandAction =
  | { readonly does: "Moderate"; readonly person: PeopleOffered; readonly right: RoomAction }
  | { readonly does: "MessagePerson"; readonly person: PeopleOffered }
  | { readonly does: "SendWithGesture"; readonly gesture: string }
  | { readonly does: "Leave" | "SendAsAction" | "SendHidden" };

/** The people among whom the command's person is looked for. */
type PeopleOffered = "Others" | "Banned";

const addsGesture = (name: string, gesture: string) =>
  ({ name, description: `Put ${gesture} after your message`, does: "SendWithGesture", gesture }) as const;

/** Every slash command of the message box, in the order of the completion's list. */
export const SLASH_COMMANDS = {
  Ban: {
    name: "ban",
    description: "Ban a person from this room",
    does: "Moderate",
    person: "Others",
    right: "BanMembers",
  },
  Kick: {
    name: "kick",
    description: "Remove a person from this room",
    does: "Moderate",
    person: "Others",
    right: "KickMembers",
  },
  Leave: { name: "leave", description: "Leave this room", does: "Leave" },
  Me: { name: "me", description: "Say what you are doing", does: "SendAsAction" },
  Msg: { name: "msg", description: "Send a person a direct message", does: "MessagePerson", person: "Others" },
  Shrug: addsGesture("shrug", "¯\\_(ツ)_/¯"),
  Spoiler: { name: "spoiler", description: "Hide your message until it is clicked", does: "SendHidden" },
  TableFlip: addsGesture("tableflip", "(╯°□°)╯︵ ┻━┻"),
  Unban: {
    name: "unban",
    description: "Let a banned person come back",
    does: "Moderate",
    person: "Banned",
    right: "BanMembers",
  },
  Unflip: addsGesture("unflip", "┬─┬ノ( º _ ºノ)"),
} as const satisfies Readonly<Record<string, CommandWords & CommandAction>>;

export type ComposerCommand = keyof typeof SLASH_COMMANDS;

export type ModeratingCommand = {
  [Command in ComposerCommand]: (typeof SLASH_COMMANDS)[Command]["does"] extends "Moderate" ? Command : never;
}[ComposerCommand];

/** The commands that only shape the text after them. */
export type ShapingCommand = {
  [Command in ComposerCommand]: (typeof SLASH_COMMANDS)[Command]["does"] extends `Send${string}` ? Command : never;
}[ComposerCommand];

export const isShaping = (command: ComposerCommand): command is ShapingCommand =>
  SLASH_COMMANDS[command].does.startsWith("Send");

export const isModerating = (command: ComposerCommand): command is ModeratingCommand =>
  SLASH_COMMANDS[command].does === "Moderate";

/** Who is offered after the command's name, where it takes a person. */
export function peopleOffered(command: ComposerCommand): PeopleOffered | undefined {
  const action: CommandAction = SLASH_COMMANDS[command];
  return "person" in action ? action.person : undefined;
}

/** The command of a name, which may have capitals. */
export const commandNamed = (name: string): ComposerCommand | undefined =>
  (Object.keys(SLASH_COMMANDS) as ComposerCommand[]).find(
    (command) => SLASH_COMMANDS[command].name === name.toLowerCase(),
  );

/**
 * The command that a text begins with, and the rest of the text, which a person may begin without a blank before them. A slash
 * before any other word is plain text.
 */
export function commandOf(markdown: string): { readonly command: ComposerCommand; readonly rest: string } | undefined {
  const [, name, rest] = /^\/([a-z]+)(?:$|\s+|(?=@|\[))(.*)$/is.exec(markdown.trimStart()) ?? [];
  const command = name === undefined ? undefined : commandNamed(name);
  return command && { command, rest: rest ?? "" };
}
