import { type ComposerCommand, isModerating, type SendOutcome } from "../../shared/core-port/composing.ts";

type Refused = Extract<SendOutcome, { readonly kind: "Refused" }>;

/** The names by which the reader types the commands. */
const COMMAND_NAMES: Readonly<Record<ComposerCommand, string>> = {
  Ban: "ban",
  Kick: "kick",
  Unban: "unban",
  Leave: "leave",
  Msg: "msg",
  Me: "me",
  Shrug: "shrug",
  Spoiler: "spoiler",
  TableFlip: "tableflip",
  Unflip: "unflip",
};

/** What the reader is told of a command whose question came too late to be put to them. */
export const overtakenText = (command: ComposerCommand): string =>
  `/${COMMAND_NAMES[command]} was not carried out, since you went on meanwhile.`;

/** What the reader is told of a command that was not run. */
export function refusalText(refused: Refused): string {
  const { command } = refused;
  const name = `/${COMMAND_NAMES[command]}`;
  switch (refused.reason) {
    case "NeedsText":
      return `${name} needs a text after it.`;
    case "NotAllowed":
      return isModerating(command) ? "You may not do that here." : `You can't use ${name} in this room.`;
    case "NoPerson":
      return "Name a person after the command.";
    case "NotInRoom":
      return `${refused.person} is not ${command === "Unban" ? "banned here" : "in this room"}.`;
    case "SeveralPeople":
      return `Several people are called ${refused.person}. Mention the one you mean.`;
  }
}
