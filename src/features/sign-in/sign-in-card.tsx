/*
 * Signs in a reader who names their homeserver first. The first submit can only ask the server for
 * its way; when the answer is a password, the attempt's state brings up two more fields and the
 * next submit sends them. Editing the homeserver reports the change, which hides those fields
 * again, since the answer belonged to the earlier server.
 */
import { useEffect, useId, useRef, useState } from "react";
import { useFocusBack } from "../../common/controls/focus/use-focus-back.ts";
import { PageCard } from "../../common/controls/notices/page-card.tsx";
import type { Core } from "../../common/core/core.ts";
import type { Account, SignedOutNotice } from "../../shared/core-port/account.ts";
import { CardField } from "./card-field.tsx";
import { CardFoot } from "./card-foot.tsx";
import { canCancel, isSigningIn, problemLineOf, stageOf } from "./sign-in-lines.ts";
import { usePasswordAgain } from "./use-password-again.ts";
import { useSignInAttempt } from "./use-sign-in-attempt.ts";

/** A public homeserver that anybody can join. */
const FIRST_HOMESERVER = "matrix.org";

/**
 * Typed as a full record, so a new kind of notice does not compile until it has its words here.
 */
const NOTICES: Readonly<Record<SignedOutNotice, string>> = {
  SessionEnded: "This device was signed out. Sign in again.",
  SessionLost: "The stored session could not be read. Sign in again.",
  ServerNotReached: "Signed out here; the server was not reached, so this device may still be listed.",
};

const NO_ACCOUNT = `No account yet? Sign in at ${FIRST_HOMESERVER}: the page that opens lets you make one.`;

const noticeOf = (account: Account): string | undefined =>
  account.kind === "SignedOut" && account.notice ? NOTICES[account.notice] : undefined;

interface SignInCardProps {
  readonly core: Core;
  readonly account: Account;
}

/** Signs a reader in on a homeserver of their choice. */
export function SignInCard({ core, account }: SignInCardProps) {
  const { state, signIn, cancel, homeserverChanged } = useSignInAttempt(core);
  // The homeserver of the session that ended, where the account still names it.
  const before = account.kind === "SignedOut" ? account.homeserver : undefined;
  // Only the value at the first drawing counts. A later change of the account does not overwrite
  // what the reader typed.
  const [homeserver, setHomeserver] = useState(before ?? FIRST_HOMESERVER);
  const [user, setUser] = useState("");
  const [password, setPassword] = useState("");
  const homeserverField = useRef<HTMLInputElement>(null);
  const userField = useRef<HTMLInputElement>(null);
  const passwordField = useRef<HTMLInputElement>(null);
  const noticeId = useId();
  const { passwordPart } = state;
  // Why the reader was signed out comes first. The hint about making an account goes once a
  // password is asked for, as it speaks of a page that opens in the browser.
  const notice = noticeOf(account) ?? (passwordPart ? undefined : NO_ACCOUNT);
  const problem = problemLineOf(state);
  const signingIn = isSigningIn(account, state);
  // Blank text counts as empty: a user name of three spaces keeps the button disabled. The
  // password is not checked, and the user name only while its field is there.
  const canSignIn = !signingIn && homeserver.trim() !== "" && (!passwordPart || user.trim() !== "");

  // Selects the server filled in beforehand, so that typing replaces it.
  useEffect(() => homeserverField.current?.select(), []);
  // Does nothing at the first drawing, when no password is asked for yet. Once the fields appear,
  // the reader goes on at the user name.
  useEffect(() => {
    if (passwordPart) userField.current?.select();
  }, [passwordPart]);
  usePasswordAgain(passwordField, problem);
  useFocusBack(signingIn);

  return (
    <PageCard
      title="Welcome to Talvero"
      lead="Sign in with your Matrix account. Your homeserver's sign-in page opens in your browser, or it asks for your password here."
      onSubmit={() => {
        // Server and user name are trimmed, but the password goes as typed, because spaces can be
        // part of it: " secret " is sent with both of its spaces.
        if (canSignIn) void signIn(homeserver.trim(), user.trim(), password);
      }}
    >
      <CardField
        ref={homeserverField}
        label="Homeserver"
        kind="Text"
        value={homeserver}
        autoComplete="url"
        onChange={(text) => {
          // The field keeps the text as typed, since trimming here would swallow a space while the
          // reader is still writing.
          setHomeserver(text);
          // Trimmed just as for signing in, so both calls name the same server alike.
          homeserverChanged(text.trim());
        }}
        // The reader begins here, and would not hear why they are here again.
        describedBy={notice && noticeId}
        hint={`A server name such as ${FIRST_HOMESERVER}, or the homeserver's address.`}
      />
      {passwordPart && (
        <>
          <CardField
            ref={userField}
            label="User Name"
            kind="Text"
            value={user}
            autoComplete="username"
            onChange={setUser}
          />
          <CardField
            ref={passwordField}
            label="Password"
            kind="Password"
            value={password}
            autoComplete="current-password"
            onChange={setPassword}
          />
        </>
      )}
      <CardFoot
        label="Sign in"
        canSubmit={canSignIn}
        stage={stageOf(account, state)}
        problem={problem}
        notice={notice === undefined ? undefined : { id: noticeId, text: notice }}
        onCancel={canCancel(account, state) ? cancel : undefined}
      />
    </PageCard>
  );
}
