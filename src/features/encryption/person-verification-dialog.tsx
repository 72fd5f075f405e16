/*
 * Puts the verification of another person into an overlay, with their name, the current text, the
 * emoji to compare and the buttons that fit. The store's state is turned into a person and a look
 * elsewhere; this code renders that look and sends the reader's choices back to the store, whose
 * next state renders the card anew. Where the look leads to this device, a further button starts a
 * request that names no person.
 */
import { Button } from "../../common/controls/buttons/button.tsx";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import type { VerificationStore, VerifiedPerson } from "../../common/core/encryption/verification-store.ts";
import { useStore } from "../../common/core/use-store.ts";
import { AnsweredComparison } from "./answered-comparison.tsx";
import { personVerificationOf } from "./person-verification.ts";
import styles from "./person-verification-dialog.module.css";
import { VERIFY_WITH_DEVICE, type VerificationLook } from "./verification-look.ts";

interface PersonVerificationDialogProps {
  readonly verification: VerificationStore;
}

/** Shows a person's verification from the request to its end. */
export function PersonVerificationDialog({ verification }: PersonVerificationDialogProps) {
  // Undefined while no person's verification is there, which leaves nothing rendered.
  const shown = personVerificationOf(useStore(verification));
  return shown && <VerificationCard {...shown} verification={verification} />;
}

interface VerificationCardProps extends PersonVerificationDialogProps {
  readonly person: VerifiedPerson;
  readonly look: VerificationLook;
}

function VerificationCard({ person, look, verification }: VerificationCardProps) {
  const { text, button, emojis, leadsToThisDevice } = look;
  // The user id stands in for a missing display name, and is shown below the title in either case.
  const name = person.displayName ?? person.userId;
  // The look's button decides what leaving means: with Cancel the verification is called off, with
  // any other label the ended one is put away. The overlay's close and its backdrop go the same
  // way, so a click beside the card also cancels a running verification.
  const leave = (): void => (button === "Cancel" ? verification.cancel() : verification.dismiss());

  return (
    <DialogOverlay label={`Verify ${name}`} onClose={leave} onBackdrop={leave}>
      <div className={styles.card}>
        <p className={styles.label}>VERIFY</p>
        <h2 className={styles.title}>{name}</h2>
        <p className={styles.userId}>{person.userId}</p>
        <p role="status" className={styles.text}>
          {text}
        </p>
        {emojis && (
          <div className={styles.comparison}>
            <AnsweredComparison emojis={emojis} verification={verification} />
          </div>
        )}
        <div className={styles.foot}>
          <Button kind="Secondary" size="Large" type="button" onClick={leave}>
            {button}
          </Button>
          {leadsToThisDevice && (
            <Button kind="Primary" size="Large" type="button" onClick={() => verification.start({ kind: "Request" })}>
              {VERIFY_WITH_DEVICE}
            </Button>
          )}
        </div>
      </div>
    </DialogOverlay>
  );
}
