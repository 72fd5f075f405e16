/*
 * Shows one strip about verification and makes sure that an end without a line is still told. The
 * core's `line` and the store's state together give the look, whose button either starts a
 * verification or cancels it. An incoming request takes the strip's place and has its own two
 * answers. Beside the drawing, useUnseenEnd watches the same state and tells each end once, by
 * speech, toast or the recovery key's dialogue, or leaves it to the line that shows it.
 */
import { useEffect } from "react";
import { Button } from "../../common/controls/buttons/button.tsx";
import { onSinglePress } from "../../common/controls/buttons/on-single-press.ts";
import { NoticeLine, NoticeStrip } from "../../common/controls/notices/notice-strip.tsx";
import { speak } from "../../common/controls/speak.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { VerificationState, VerificationStore } from "../../common/core/encryption/verification-store.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { IncomingRequest, VerificationLine } from "../../shared/core-port/encryption.ts";
import { Logger } from "../../shared/log.ts";
import { ComparisonCard } from "./answered-comparison.tsx";
import styles from "./notice-bar.module.css";
import { endTextOf, requestSubjectOf, requestTextOf, stateLineOf } from "./own-verification.ts";
import { VERIFY_WITH_DEVICE } from "./verification-look.ts";

const logger = new Logger("features/encryption/verification-notice");

interface VerificationNoticeProps {
  /** What the core says of this device. */
  readonly line: VerificationLine | undefined;
  readonly core: Core;
  readonly verification: VerificationStore;
  /** Asks for the recovery key, where that verifies this device too. */
  readonly enterKey?: (() => void) | undefined;
}

/** Shows a request to verify, or else how this device's own verification stands. */
export function VerificationNotice({ line, core, verification, enterKey }: VerificationNoticeProps) {
  const state = useStore(verification);
  const look = stateLineOf(line, state);
  // Stands above the returns below, because a hook must run on every render, also when a request
  // or nothing at all is drawn.
  useUnseenEnd(state, look !== undefined, verification, enterKey);
  // A request goes first: while it stands, `look` is not drawn, even if there is one.
  if (line?.kind === "Request") {
    return (
      <NoticeStrip>
        <RequestLine request={line.request} core={core} verification={verification} />
      </NoticeStrip>
    );
  }
  if (!look) return null;
  const verifies = look.button === "Verify";
  // Both other buttons lead to the same call: with "Close", for example, the button is a Row
  // button labelled Close, and pressing it runs cancel().
  const press = (): void => (verifies ? verification.start({ kind: "Request" }) : verification.cancel());
  return (
    <NoticeStrip>
      <NoticeLine
        icon="Warning"
        tone="Warning"
        actions={
          <Button kind={verifies ? "Primary" : "Row"} type="button" onClick={onSinglePress(press)}>
            {verifies ? VERIFY_WITH_DEVICE : look.button}
          </Button>
        }
      >
        {look.text}
      </NoticeLine>
      {look.emojis && <ComparisonCard emojis={look.emojis} verification={verification} />}
    </NoticeStrip>
  );
}

/** The ends that were told, by a line until it went for instance: for a request, or as the device was verified by another way. */
const toldEnds = new WeakSet<VerificationState>();

/** A verified device has no line of its own, so how its verification of another one came to nothing is told in passing. */
function useUnseenEnd(
  state: VerificationState,
  hasLine: boolean,
  verification: VerificationStore,
  enterKey: (() => void) | undefined,
): void {
  const toast = useToast();
  useEffect(() => {
    const text = endTextOf(state);
    // The effect runs again when hasLine, toast or enterKey changes, not only for a new state. The
    // set goes by the state object itself, so the same end is not told twice, while a later end is
    // a new object and is told.
    if (toldEnds.has(state)) return;
    // Marked before it is spoken, so a second run stays silent. There is no return here: if this
    // end also has a text, the steps below still deal with it.
    if (state.kind === "Ended" && state.stage.kind === "Done" && state.subject.kind === "ThisDevice") {
      toldEnds.add(state);
      // Whoever sees the notices sees the line go.
      speak(document.body, "Verified.");
    }
    if (text === undefined) return;
    // The line already tells this end, so it is only marked. When the line goes, hasLine turns
    // false and the effect runs again with the same state; without the mark, a toast would then
    // repeat what the reader has read.
    if (hasLine) {
      toldEnds.add(state);
      return;
    }
    // With no other device to verify with, the recovery key is asked for in place of a toast.
    // Where the caller gave no enterKey, the refusal is told like other failures.
    if (enterKey && state.kind === "Refused" && state.error.kind === "NoOtherDevice") enterKey();
    else toast({ kind: "Failure", text });
    // Without a line there is no button to answer this end, so it is dismissed here, after it was
    // told.
    verification.dismiss();
  }, [state, hasLine, toast, verification, enterKey]);
}

interface RequestLineProps {
  readonly request: IncomingRequest;
  readonly core: Core;
  readonly verification: VerificationStore;
}

function RequestLine({ request, core, verification }: RequestLineProps) {
  const toast = useToast();
  const { flowId, isOwnDevice, displayName, userId } = request;
  // Accepting goes through the store, whose state the notice reads, so the comparison can follow
  // in the same strip. Declining goes straight to the core.
  const accept = (): void => verification.start({ kind: "Accept", flowId }, requestSubjectOf(request));
  // Success changes nothing here: the request stays on the screen until `line` says something
  // else. After a failure the buttons are still there, so the reader can try again.
  const decline = async (): Promise<void> => {
    try {
      await core.declineRequest(flowId);
    } catch (error) {
      logger.warn("the verification request could not be declined", { error });
      toast({ kind: "Failure", text: "The verification request could not be declined." });
    }
  };
  return (
    <NoticeLine
      icon="ShieldCheck"
      tone="Accent"
      actions={
        <>
          <Button kind="Row" type="button" onClick={onSinglePress(() => void decline())}>
            Decline
          </Button>
          <Button kind="Primary" type="button" onClick={onSinglePress(accept)}>
            Accept
          </Button>
        </>
      }
    >
      {!isOwnDevice && <span className={styles.requester}>{displayName ?? userId}</span>} {requestTextOf(request)}
    </NoticeLine>
  );
}
