/*
 * Runs an identity reset from the first question to the new recovery key. Once the reader agrees,
 * the core starts the reset and says how it must be confirmed: not at all, on the account page, or
 * with the password. Each of these ends in showKey when it succeeds. The last two go on in a
 * dialogue after `start` has returned, which is why `open` covers more than `busy`.
 */
import { type ReactNode, useState } from "react";
import type { ConfirmationQuestion } from "../../common/controls/dialogs/confirmation-dialog.tsx";
import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import type { Core } from "../../common/core/core.ts";
import { stillNotWriting } from "../../common/core/reader-input.ts";
import type { System } from "../../common/core/system.ts";
import { Logger } from "../../shared/log.ts";
import { ResetBrowserDialog } from "./reset-browser-dialog.tsx";
import { ResetPasswordDialog } from "./reset-password-dialog.tsx";
import { resetProblemOf } from "./reset-problems.ts";
import { useResetApproval } from "./use-reset-approval.ts";

const logger = new Logger("features/encryption/use-identity-reset");

const RESET_IDENTITY_QUESTION: ConfirmationQuestion = {
  title: "Reset your identity",
  text: "Only reset if you have no other signed-in device and no recovery key. Your account, rooms and settings stay. People you talk to see a new identity and must verify you again, and messages that only your lost keys could read stay unreadable.",
  confirmLabel: "Reset identity",
  danger: true,
};

const OVERTAKEN = "Your identity was not reset, since you went on meanwhile.";

interface IdentityReset {
  /** The reset is being started. */
  readonly busy: boolean;
  /** It is being started or waits for the reader's confirmation. */
  readonly open: boolean;
  /** Asks the reader and resets their identity; gives what went wrong, where no dialogue says it. */
  readonly start: () => Promise<string | undefined>;
  /** Takes the dialogues away, as their session has ended. */
  readonly forget: () => void;
  readonly dialogs: ReactNode;
}

/** Gives the reader a new identity, confirmed in the way that the homeserver asks for. */
export function useIdentityReset(core: Core, system: System, showKey: (recoveryKey: string) => void): IdentityReset {
  const { confirm } = useDialogLayer();
  const [busy, setBusy] = useState(false);
  const [askingPassword, setAskingPassword] = useState(false);
  const approval = useResetApproval(core, system, showKey);

  const act = async (): Promise<string | undefined> => {
    // Taken before the core is asked, so that the test further down covers the time the reader
    // spent waiting for the answer.
    const isStillNotWriting = stillNotWriting();
    const confirmation = await core.startIdentityReset();
    // With no confirmation needed, the reset is finished at once and its failure reaches the catch
    // in `start`. The approval is deliberately not awaited: `busy` would otherwise last until the
    // reader had approved. Its progress and its problem come through approval.state instead.
    if (confirmation.kind === "None") showKey(await core.finishIdentityReset());
    else if (confirmation.kind === "AccountPage") void approval.approve(confirmation.url);
    else if (isStillNotWriting()) setAskingPassword(true);
    else {
      // The rest of the sentence would be sent as the password.
      await core.cancelIdentityReset();
      // Returned as a problem and not thrown, so `start` hands it on as it stands, without the log
      // entry and the wording for errors.
      return OVERTAKEN;
    }
    return undefined;
  };
  const start = async (): Promise<string | undefined> => {
    // A reader who says no has nothing to be told, so the result is undefined, the same as for a
    // reset that went well. `busy` is not yet set here.
    if (!(await confirm(RESET_IDENTITY_QUESTION))) return undefined;
    setBusy(true);
    try {
      return await act();
    } catch (error) {
      logger.warn("the identity reset did not finish", { error });
      return resetProblemOf(error);
    } finally {
      // Also runs when `act` has just opened a dialogue. For a password, `busy` turns false while
      // askingPassword is true, so `open` stays true without a gap.
      setBusy(false);
    }
  };
  const forget = (): void => {
    setAskingPassword(false);
    // Leaving also moves the approval's generation on, so a key or an error that arrives for it
    // later is dropped.
    approval.leave();
  };
  const cancel = async (): Promise<void> => {
    // Comes before the await, so the dialogue goes at once and stays away even when the core fails
    // to cancel. Such a failure is only logged.
    forget();
    try {
      await core.cancelIdentityReset();
    } catch (error) {
      logger.warn("the identity reset could not be cancelled", { error });
    }
  };

  const dialogs = (
    <>
      {askingPassword && (
        <ResetPasswordDialog
          core={core}
          onFinished={(recoveryKey) => {
            // SecretDialog stays open after a successful check, so it must be taken away here
            // before the key is shown.
            setAskingPassword(false);
            showKey(recoveryKey);
          }}
          onCancel={() => void cancel()}
        />
      )}
      {approval.state && (
        <ResetBrowserDialog
          waiting={approval.state.waiting}
          problem={approval.state.problem}
          onOpenAgain={() => void approval.openAgain()}
          onCancel={() => void cancel()}
        />
      )}
    </>
  );
  return { busy, open: busy || askingPassword || approval.state !== undefined, start, forget, dialogs };
}
