/*
 * Carries out moderation in a room: kicks, bans, unbans, withdrawn invitations and role changes.
 * Each exported action builds a question, a deferred write and a failure line, and one shared
 * routine confirms, writes and reports. That routine also raises the shared `moderationWrites`
 * counter around each write. The promise gives true only when the write succeeded, so a no and a
 * refusal look the same to the caller.
 */
import { reasonOf } from "../../../shared/core-error.ts";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace, RoleChoice } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";
import type { ModeratingCommand } from "../../../shared/slash-commands.ts";
import type { Core } from "../../core/core.ts";
import type { ConfirmationQuestion } from "../dialogs/confirmation-dialog.tsx";
import type { DialogLayerHandle } from "../dialogs/use-dialog-layer.ts";
import { nameInSentence } from "../name-in-sentence.ts";
import type { ShowToast } from "../toasts/use-toast.ts";
import { moderationWrites } from "./moderation-writes.ts";
import { withArticle } from "./roles.ts";

const logger = new Logger("common/controls/person-menus/moderating");

export type ModeratingCore = Pick<Core, "kick" | "ban" | "unban">;
export type ModeratedPerson = Pick<PersonFace, "userId" | "displayName">;

/**
 * Asks the reader, and writes after a yes. Gives whether it was done; a refusal is told in a toast that begins with the
 * failure line.
 */
async function writeAfterAsking(
  dialogs: DialogLayerHandle,
  toast: ShowToast,
  userId: UserId,
  question: ConfirmationQuestion & { readonly text: string },
  write: () => Promise<void>,
  failureLine: string,
): Promise<boolean> {
  // Others may go by the same name, or have gone by it until they were banned.
  const text = [{ text: `${question.text}\n\n` }, { text: userId, bold: true }];
  // `text` stands after the spread so that the two-part version, with the user ID in bold,
  // replaces the question's plain text. A no returns before the counter is touched.
  if (!(await dialogs.confirm({ ...question, text }))) return false;
  try {
    // The write is started but not yet awaited, so the counter goes up while it is still under
    // way. Awaiting here would move the first increase to after the outcome.
    const writing = write();
    // From now on the core tells how things will be.
    moderationWrites.increase();
    await writing;
    return true;
  } catch (error) {
    logger.warn("a moderation action was refused", { title: question.title, error });
    toast({ kind: "Failure", text: `${failureLine}: ${reasonOf(error)}.` });
    return false;
  } finally {
    // Runs after success and refusal alike, and before the caller's promise settles, so whoever
    // awaits the result finds the counter already raised. If `write` throws at once, this is the
    // only increase.
    moderationWrites.increase();
  }
}

/** What the reader is asked before they moderate somebody. */
const MODERATIONS = {
  Kick: {
    by: "kick",
    done: "kicked",
    danger: true,
    text: (name: string) =>
      `Are you sure you want to kick ${name} from this room? They will be able to join again with a new invite.`,
  },
  Ban: {
    by: "ban",
    done: "banned",
    danger: true,
    text: (name: string) =>
      `Are you sure you want to ban ${name}? They will be removed and cannot join again until the ban is lifted.`,
  },
  Unban: {
    by: "unban",
    done: "unbanned",
    danger: false,
    text: (name: string) => `${name} will be able to join this room again.`,
  },
} as const satisfies Readonly<Record<ModeratingCommand, object>>;

/**
 * Kicks, bans or unbans after a yes. The command picks the wording and, through `by`, the core
 * method: "Ban" calls `core.ban`, and a refusal begins "… could not be banned". The reason goes to
 * the core but isn't shown in the question. `carryOut` receives the write and decides how it is
 * run; by default it runs at once. It is called only after the yes.
 */
export const moderateAfterAsking = (
  core: ModeratingCore,
  dialogs: DialogLayerHandle,
  toast: ShowToast,
  roomId: RoomId,
  command: ModeratingCommand,
  { userId, displayName }: ModeratedPerson,
  reason?: string,
  carryOut = (write: () => Promise<void>) => write(),
): Promise<boolean> => {
  const name = nameInSentence(displayName);
  const { by, done, danger, text } = MODERATIONS[command];
  return writeAfterAsking(
    dialogs,
    toast,
    userId,
    { title: `${command} '${name}'`, text: text(name), confirmLabel: command, danger },
    () => carryOut(() => core[by](roomId, userId, reason)),
    `${name} could not be ${done}`,
  );
};

/** Withdraws a person's invitation. */
export const revokeAfterAsking = (
  core: Pick<Core, "revokeInvitation">,
  dialogs: DialogLayerHandle,
  toast: ShowToast,
  roomId: RoomId,
  { userId, displayName }: ModeratedPerson,
): Promise<boolean> =>
  writeAfterAsking(
    dialogs,
    toast,
    userId,
    {
      title: "Revoke Invite",
      text: `${nameInSentence(displayName)} will no longer be able to join with this invitation.`,
      confirmLabel: "Revoke",
      danger: true,
    },
    () => core.revokeInvitation(roomId, userId),
    `The invitation of ${nameInSentence(displayName)} could not be revoked`,
  );

/** Another role for a person in a room. */
interface RoleChange {
  readonly roomId: RoomId;
  readonly person: ModeratedPerson;
  readonly choice: RoleChoice;
  readonly readerId: UserId;
}

/** What the reader is told before a role is given. */
export function changeText({ person, choice, readerId }: Omit<RoleChange, "roomId">): string {
  const role = withArticle(choice.role);
  // The reader's own change gets its own warning, whatever `lowers` says.
  if (person.userId === readerId) {
    return `You will be ${role} in this room. You cannot take your role back yourself; only someone above you can give it to you again.`;
  }
  const given = `${nameInSentence(person.displayName)} will be ${role} in this room`;
  return choice.lowers ? `${given} and lose what their role allows above it.` : `${given}.`;
}

/**
 * Gives a person another role after a yes. The button is marked as dangerous only when the choice
 * lowers the role, whereas the warning about the reader's own role depends on who is changed.
 */
export const changeRoleAfterAsking = (
  core: Pick<Core, "setPersonRole">,
  dialogs: DialogLayerHandle,
  toast: ShowToast,
  change: RoleChange,
): Promise<boolean> => {
  const { roomId, person, choice } = change;
  const { userId, displayName } = person;
  return writeAfterAsking(
    dialogs,
    toast,
    userId,
    {
      title: `Change Role of '${nameInSentence(displayName)}'`,
      text: changeText(change),
      confirmLabel: "Change Role",
      danger: choice.lowers,
    },
    () => core.setPersonRole(roomId, userId, choice.role),
    `The role of ${nameInSentence(displayName)} was not changed`,
  );
};
