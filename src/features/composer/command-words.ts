import type { SendOutcome } from "../../shared/core-port/composing.ts";
import { type ComposerCommand, isModerating, peopleOffered, SLASH_COMMANDS } from "../../shared/slash-commands.ts";

type Refused = Extract<SendOutcome, { readonly kind: "Refused" }>;

/** What the reader is told of a command whose question came too late to be put to them; `person` is whom it was about. */
export const overtakenText = (command: ComposerCommand, person?: string): string =>
  `/${SLASH_COMMANDS[command].name}${person ? ` ${person}` : ""} was not carried out, since you went on meanwhile.`;

/** What the reader is told of a command that was not run. */
export function refusalText(refused: Refused): string {
  const { command } = refused;
  const name = `/${SLASH_COMMANDS[command].name}`;
  switch (refused.reason) {
    case "NeedsText":
      return `${name} needs a text after it.`;
    case "NotAllowed":
      return isModerating(command) ? "You may not do that here." : `You can't use ${name} in this room.`;
    case "WithFiles":
      return `${name} can't go with files. Nothing was sent.`;
    case "NoPerson":
      return "Name a person after the command.";
    case "NotInRoom":
      return `${refused.person} is not ${peopleOffered(command) === "Banned" ? "banned here" : "in this room"}.`;
    case "Mistyped":
      return `/${refused.typed} is no command, so nothing was sent. Did you mean ${name}? To send it as text, put a space before it.`;
    case "SeveralPeople":
      return `Several people are called ${refused.person}. Mention the one you mean.`;
  }
}
