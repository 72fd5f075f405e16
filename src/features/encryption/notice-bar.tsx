/*
 * Renders one live region that gathers the notices on connection, waiting, verification and
 * recovery, after whatever lead it is handed. The sync, wait and recovery parts render nothing
 * while they have nothing to tell, but the section itself stays mounted, so it can be announced
 * from and can take the focus. A single recovery flow is made in the bar and shared by the notices
 * and the dialogs, so a dialog can outlive the notice that opened it. Two timing hooks hold back
 * what would be over too soon to read.
 */
import { type ReactNode, type RefCallback, useCallback, useEffect, useState } from "react";
import { Button } from "../../common/controls/buttons/button.tsx";
import { watchFocus } from "../../common/controls/focus/watch-focus.ts";
import { NoticeLine, NoticeStrip } from "../../common/controls/notices/notice-strip.tsx";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { VerificationStore } from "../../common/core/encryption/verification-store.ts";
import type { PageStores } from "../../common/core/page-stores.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { EncryptionNotice } from "../../shared/core-port/encryption.ts";
import { waitText } from "../../shared/wait-text.ts";
import styles from "./notice-bar.module.css";
import { SYNC_LINES } from "./sync-lines.ts";
import { type RecoveryFlow, useRecoveryFlow } from "./use-recovery-flow.tsx";
import { VerificationNotice } from "./verification-notice.tsx";

interface NoticeBarProps {
  readonly core: Core;
  readonly encryption: PageStores;
  /** Stands before the bar's own notices. */
  readonly lead: ReactNode;
}

/** What the reader should know whatever they read: the state of the connection, of this device and of their keys. */
export function NoticeBar({ core, encryption, lead }: NoticeBarProps) {
  const notice = useStore(core.encryptionNotice);
  const flow = useRecoveryFlow(core);
  const keptFocus = useFocusAtNotices(encryption.verification);
  return (
    <section ref={keptFocus} aria-label="Notices" aria-live="polite" tabIndex={-1} className={styles.bar}>
      {lead}
      <SyncNotice core={core} />
      <WaitNotice core={core} />
      <VerificationNotice
        line={notice?.verification}
        core={core}
        verification={encryption.verification}
        enterKey={notice?.recovery === "EnterKey" ? flow.enterKey : undefined}
      />
      {notice?.recovery && <RecoveryNotice kind={notice.recovery} flow={flow} />}
      {flow.dialogs}
    </section>
  );
}

/** Whoever accepts a verification by keyboard stays here, where the emoji come. */
function useFocusAtNotices(verification: VerificationStore): RefCallback<HTMLElement> {
  // The callback must keep its identity between renders. With a new one React would detach and
  // attach the bar again, and what was noted about the keyboard would be lost.
  return useCallback(
    (bar: HTMLElement | null) => {
      if (!bar) return;
      let isByKeyboard = false;
      const note = ({ target }: FocusEvent): void => {
        // Noted as the focus arrives, because the callback below is told of no element that it
        // could still ask.
        isByKeyboard = target instanceof Element && target.matches(":focus-visible");
      };
      bar.addEventListener("focusin", note);
      const unwatch = watchFocus(bar, () => {
        // Read at the moment of the call, so the current state counts without a subscription that
        // would make a new callback.
        const { kind } = verification.snapshot();
        // Both conditions are needed: a mouse user is not moved, and the focus is not drawn to the
        // bar unless a verification is under way.
        if (isByKeyboard && (kind === "Starting" || kind === "Running")) bar.focus();
      });
      return () => {
        bar.removeEventListener("focusin", note);
        unwatch();
      };
    },
    [verification],
  );
}

/** Every start connects. Only one that takes longer is worth a notice, under which the whole content moves down. */
const CONNECTING_PATIENCE_MS = 2000;

/**
 * Turns true once isConnecting has held for the whole patience. A connection made after 1500 ms
 * clears the timer and shows nothing; one that takes 3000 ms is called slow for its last 1000 ms.
 */
function useIsSlow(isConnecting: boolean): boolean {
  const [isSlow, setIsSlow] = useState(false);
  useEffect(() => {
    if (!isConnecting) return;
    const timer = setTimeout(() => setIsSlow(true), CONNECTING_PATIENCE_MS);
    return () => {
      clearTimeout(timer);
      // Without this reset the next connecting phase would count as slow from its first moment.
      setIsSlow(false);
    };
  }, [isConnecting]);
  return isSlow;
}

function SyncNotice({ core }: { readonly core: Core }) {
  const account = useStore(core.account);
  const sync = account.kind === "SignedIn" ? account.sync : undefined;
  const isSlow = useIsSlow(sync === "Idle");
  // Idle has to prove slow first, while the other states get their line at once. Signed out there
  // is no sync state, and so no text.
  const text = sync && (sync !== "Idle" || isSlow) ? SYNC_LINES[sync] : undefined;
  return (
    text && (
      <NoticeStrip>
        <NoticeLine icon="Warning" tone="Warning">
          {text}
        </NoticeLine>
      </NoticeStrip>
    )
  );
}

/** A shorter wait, as that for the next message, is over before it is read of. */
const WAIT_PATIENCE_MS = 5500;

/** The homeserver lets everybody do only so much in a time. */
function WaitNotice({ core }: { readonly core: Core }) {
  const account = useStore(core.account);
  const untilMs = account.kind === "SignedIn" ? account.waitsUntilMs : undefined;
  const leftMs = useTimeLeft(untilMs);
  if (leftMs === undefined) return null;
  return (
    <NoticeStrip>
      <NoticeLine icon="Warning" tone="Warning">
        The homeserver asks to wait. What you did takes <span aria-live="off">{waitText(leftMs)}</span> more.
      </NoticeLine>
    </NoticeStrip>
  );
}

/** How long it is until then, told anew each second; nothing when it was soon. */
function useTimeLeft(untilMs = 0): number | undefined {
  // Undefined means that no notice stands, both before a long wait is found and after it has run
  // out.
  const [leftMs, setLeftMs] = useState<number>();
  useEffect(() => {
    const look = (): void => {
      const left = untilMs - Date.now();
      setLeftMs(left > 0 ? left : undefined);
      // The interval ends itself here, so it does not go on ticking until the component leaves or
      // the time changes.
      if (left <= 0) clearInterval(timer);
    };
    // Judged once for each new untilMs. A wait of 5000 ms is never shown, but one of 8000 ms is
    // counted down all the way, also below the 5500. The default of 0 lies far in the past and so
    // clears the notice.
    if (untilMs - Date.now() < WAIT_PATIENCE_MS) return setLeftMs(undefined);
    const timer = setInterval(look, 1000);
    // Gives the first value at once instead of a second later. It must come after timer is set, as
    // look may read it.
    look();
    return () => clearInterval(timer);
  }, [untilMs]);
  return leftMs;
}

interface RecoveryNoticeProps {
  readonly kind: NonNullable<EncryptionNotice["recovery"]>;
  readonly flow: RecoveryFlow;
}

/**
 * Indexed by the kind of the notice, so a new kind without an entry here does not compile.
 */
const RECOVERY_LINES = {
  EnterKey: { text: "Your encrypted message history is locked on this device.", button: "Enter recovery key" },
  ResetIdentity: { text: "Your encryption keys cannot be restored on this device.", button: "Reset identity" },
} as const;

function RecoveryNotice({ kind, flow }: RecoveryNoticeProps) {
  const toast = useToast();
  const { text, button } = RECOVERY_LINES[kind];
  const reset = async (): Promise<void> => {
    const problem = await flow.resetIdentity();
    // A reset that brings back no sentence is passed over in silence.
    if (problem) toast({ kind: "Failure", text: problem });
  };
  return (
    <NoticeStrip>
      <NoticeLine
        icon="Lock"
        tone="Warning"
        actions={
          <Button
            kind="Primary"
            type="button"
            disabled={kind === "ResetIdentity" && flow.busy}
            onClick={() => (kind === "EnterKey" ? flow.enterKey() : void reset())}
          >
            {button}
          </Button>
        }
      >
        {text}
      </NoticeLine>
    </NoticeStrip>
  );
}
