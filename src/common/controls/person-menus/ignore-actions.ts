/*
 * Asks the reader before a person is ignored or unignored, and builds the menu item that offers
 * one of the two. Both exported actions prepare a question, a deferred write and a failure line,
 * then hand them to one shared routine that asks, writes and reports. The item takes its callbacks
 * from the caller, so the menu itself knows nothing of the core or the dialogs.
 */
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import type { ConfirmationQuestion } from "../dialogs/confirmation-dialog.tsx";
import type { DialogLayerHandle } from "../dialogs/use-dialog-layer.ts";
import { type MenuItem, menuItem } from "../menus/menu-entries.ts";
import { nameInSentence } from "../name-in-sentence.ts";
import type { ShowToast } from "../toasts/use-toast.ts";

const logger = new Logger("common/controls/person-menus/ignore-actions");

type Ignoring = Pick<Core, "ignore" | "unignore">;
type IgnoredPerson = Pick<PersonFace, "userId" | "displayName">;

/**
 * Expects a name that has already been through `nameInSentence`, since it goes unchanged into both
 * the title and the text.
 */
const ignoreQuestion = (name: string): ConfirmationQuestion => ({
  title: `Ignore '${name}'`,
  text: `You will no longer see messages from ${name}. They are not told, and a direct message with them stays in your list.`,
  confirmLabel: "Ignore",
  danger: true,
});

const unignoreQuestion = (name: string): ConfirmationQuestion => ({
  title: `Unignore '${name}'`,
  text: `Messages from ${name} will show again.`,
  confirmLabel: "Unignore",
  danger: false,
});

async function writeAfterAsking(
  dialogs: DialogLayerHandle,
  toast: ShowToast,
  question: ConfirmationQuestion,
  write: () => Promise<void>,
  failure: string,
): Promise<void> {
  // A no ends here with neither a write nor a toast.
  if (!(await dialogs.confirm(question))) return;
  try {
    // Success is silent too; only a rejected write is logged and told in a toast.
    await write();
  } catch (error) {
    logger.warn("the ignore list could not be written", { error });
    toast({ kind: "Failure", text: failure });
  }
}

/** Hides a person's messages from the reader after a yes. Never fails: the reader is told. */
export function ignoreAfterAsking(
  core: Ignoring,
  dialogs: DialogLayerHandle,
  toast: ShowToast,
  { userId, displayName }: IgnoredPerson,
): Promise<void> {
  // Wrapped in a function so that the core isn't called until the reader has said yes.
  const write = () => core.ignore(userId);
  const failure = `${nameInSentence(displayName)} could not be ignored.`;
  return writeAfterAsking(dialogs, toast, ignoreQuestion(nameInSentence(displayName)), write, failure);
}

/** Shows an ignored person's messages again after a yes. Never fails: the reader is told. */
export function unignoreAfterAsking(
  core: Ignoring,
  dialogs: DialogLayerHandle,
  toast: ShowToast,
  { userId, displayName }: IgnoredPerson,
): Promise<void> {
  const write = () => core.unignore(userId);
  const failure = `${nameInSentence(displayName)} could not be unignored.`;
  return writeAfterAsking(dialogs, toast, unignoreQuestion(nameInSentence(displayName)), write, failure);
}

/** The menu's item that ignores a person, or ends that. The reader's own menu has none. */
export function ignoreEntries(
  { isReader, ignored }: { readonly isReader: boolean; readonly ignored: boolean },
  actions: { readonly ignore: () => void; readonly unignore: () => void },
): readonly MenuItem[] {
  if (isReader) return [];
  // `as const` keeps each pair a tuple; as a plain array, `word` and `run` would both be typed as
  // string or function. With `ignored` true the pair is "Unignore" and `actions.unignore`.
  const [word, run] = ignored ? (["Unignore", actions.unignore] as const) : (["Ignore", actions.ignore] as const);
  return [menuItem(word, word, run)];
}
