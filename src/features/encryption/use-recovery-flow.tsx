import { createContext, type ReactNode, use, useEffect, useState } from "react";
import type { ConfirmationQuestion } from "../../common/controls/dialogs/confirmation-dialog.tsx";
import { useDialogLayer } from "../../common/controls/dialogs/use-dialog-layer.ts";
import { useLatest } from "../../common/controls/use-latest.ts";
import type { Core } from "../../common/core/core.ts";
import { signedInUser } from "../../common/core/signed-in-user.ts";
import type { System } from "../../common/core/system.ts";
import { useStorePart } from "../../common/core/use-store.ts";
import type { Account } from "../../shared/core-port/account.ts";
import type { RecoveryRefusal } from "../../shared/core-port/encryption.ts";
import type { UserId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";
import { EnterRecoveryKeyDialog } from "./enter-recovery-key-dialog.tsx";
import { NewRecoveryKeyDialog } from "./new-recovery-key-dialog.tsx";
import { refusalOf } from "./recovery-refusal.ts";
import { useIdentityReset } from "./use-identity-reset.tsx";

const logger = new Logger("features/encryption/use-recovery-flow");

const SET_UP_PROBLEM = "Setting up recovery failed. The log holds the details.";
const CHANGE_KEY_PROBLEM = "Changing the recovery key failed. The log holds the details.";
const CHANGE_KEY_QUESTION: ConfirmationQuestion = {
  title: "Change recovery key",
  text: "Your current recovery key stops working. Talvero shows the new one once; save it before you close it.",
  confirmLabel: "Change key",
  danger: false,
};

const WITHOUT_BACKUP_QUESTION: ConfirmationQuestion = {
  title: "Go on without your key backup",
  text: "Only its recovery key, or the passphrase that it was made from, opens your earlier encrypted messages. Talvero begins a new backup and won't ask for that key again.",
  confirmLabel: "Set up recovery",
  danger: true,
};

/** What goes on whatever the window shows: a new key must not be lost with the view that asked for it. */
interface KeyMaking {
  /** A key is being made, or an identity reset started. */
  readonly busy: boolean;
  /** That, or something of it waits for the reader. */
  readonly unfinished: boolean;
  /** Shows the key that `ask` gives; when it fails, gives what `problemOf` says of that. */
  readonly makeKey: (
    ask: () => Promise<string>,
    problemOf: (error: unknown) => string | undefined,
  ) => Promise<string | undefined>;
  readonly resetIdentity: () => Promise<string | undefined>;
}

const KeyMakingContext = createContext<KeyMaking | undefined>(undefined);

/** Whose account the window is for, also while their session waits for a new sign-in. */
function readerOf(account: Account): UserId | undefined {
  return "userId" in account ? account.userId : undefined;
}

interface RecoveryHostProps {
  readonly core: Core;
  readonly system: System;
  readonly children: ReactNode;
}

/** Stands round the whole window. A new recovery key stays on the screen until the reader has it or signs out. */
export function RecoveryHost({ core, system, children }: RecoveryHostProps) {
  const reader = useStorePart(core.account, readerOf);
  const session = useStorePart(core.account, signedInUser);
  const [making, setMaking] = useState(false);
  const [made, setMade] = useState<{ readonly recoveryKey: string; readonly reader: UserId | undefined }>();
  const [isSaved, setSaved] = useState(false);
  const showKey = (recoveryKey: string): void => setMade({ recoveryKey, reader });
  const reset = useIdentityReset(core, system, showKey);
  if (made && made.reader !== reader) setMade(undefined);
  const forgetReset = useLatest(reset.forget);
  // biome-ignore lint/correctness/useExhaustiveDependencies(session): what the reset asks goes with its session.
  useEffect(() => forgetReset, [forgetReset, session]);
  // The reader may say so while their session waits for a new sign-in.
  useEffect(() => {
    if (!isSaved || session === undefined) return;
    setSaved(false);
    core.recoveryKeySaved().catch((error: unknown) => logger.warn("a saved recovery key was not noted", { error }));
  }, [core, isSaved, session]);

  const makeKey: KeyMaking["makeKey"] = async (ask, problemOf) => {
    setMaking(true);
    try {
      showKey(await ask());
      return undefined;
    } catch (error) {
      logger.warn("no new recovery key was made", { error });
      return problemOf(error);
    } finally {
      // In one update with the key: in between, the set-up page would count as done.
      setMaking(false);
    }
  };

  const value: KeyMaking = {
    busy: making || reset.busy,
    unfinished: making || reset.open || made !== undefined,
    makeKey,
    resetIdentity: reset.start,
  };
  return (
    <KeyMakingContext value={value}>
      {children}
      {reset.dialogs}
      {made && (
        <NewRecoveryKeyDialog
          key={made.recoveryKey}
          recoveryKey={made.recoveryKey}
          system={system}
          onSaved={() => {
            setMade(undefined);
            setSaved(true);
          }}
        />
      )}
    </KeyMakingContext>
  );
}

/** Everything that a view can offer about recovery. What fails is given as words for the reader. */
export interface RecoveryFlow {
  readonly busy: boolean;
  /** The page that sets recovery up stays until this is over. */
  readonly unfinished: boolean;
  /** Gives nothing also when the recovery step will say why it can't be set up. `refusal` is what it says now. */
  readonly setUp: (refusal: RecoveryRefusal | undefined) => Promise<string | undefined>;
  readonly changeKey: () => Promise<string | undefined>;
  readonly enterKey: () => void;
  readonly resetIdentity: () => Promise<string | undefined>;
  /** The view's own dialogue, to be placed among its children. */
  readonly dialogs: ReactNode;
}

export function useRecoveryFlow(core: Core): RecoveryFlow {
  const keys = use(KeyMakingContext);
  if (!keys) throw new Error("a view asked for the recovery flow outside its host");
  const { confirm } = useDialogLayer();
  const [entering, setEntering] = useState(false);
  const { busy, unfinished, makeKey, resetIdentity } = keys;
  return {
    busy,
    unfinished,
    setUp: async (refusal) => {
      // Only the reader knows that the device is gone which they are told to verify with.
      if (refusal === "OtherDevice" || refusal === "ResetIdentity") return resetIdentity();
      if (refusal === "RecoveryKey" && !(await confirm(WITHOUT_BACKUP_QUESTION))) return undefined;
      return makeKey(core.setUpRecovery, (error) => (refusalOf(error) ? undefined : SET_UP_PROBLEM));
    },
    changeKey: async () =>
      (await confirm(CHANGE_KEY_QUESTION)) ? makeKey(core.changeRecoveryKey, () => CHANGE_KEY_PROBLEM) : undefined,
    enterKey: () => setEntering(true),
    resetIdentity,
    dialogs: entering && <EnterRecoveryKeyDialog core={core} onClose={() => setEntering(false)} />,
  };
}
