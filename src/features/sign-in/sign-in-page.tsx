/*
 * Chooses the card for the present account: one for an account that can't be opened, one for a
 * known reader who comes back, and one for anybody else.
 */
import type { Core } from "../../common/core/core.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { Account } from "../../shared/core-port/account.ts";
import { ResumeCard, type ResumeSubject } from "./resume-card.tsx";
import { SignInCard } from "./sign-in-card.tsx";
import { UnavailableCard } from "./unavailable-card.tsx";

/** Whom the page signs in again; nobody while it is for any reader. */
function resumeOf(account: Account): ResumeSubject | undefined {
  if (account.kind !== "SoftLoggedOut" && account.kind !== "SigningIn") return undefined;
  const { userId, isKeyless = false } = account;
  // A sign-in under way without a user id is an ordinary one, and stays on the card for any
  // reader.
  if (userId === undefined) return undefined;
  // While signing in, the way is read back from the step: "Browser" stays "Browser", and
  // "KeyStore", for one, counts as "Password", which keeps the field in place.
  const way = account.kind === "SoftLoggedOut" ? account.way : account.step === "Browser" ? "Browser" : "Password";
  return { userId, way, isKeyless };
}

interface SignInPageProps {
  readonly core: Core;
}

/** What the window shows while nobody is signed in. */
export function SignInPage({ core }: SignInPageProps) {
  const account = useStore(core.account);
  if (account.kind === "Unavailable") return <UnavailableCard core={core} trouble={account.trouble} />;
  const resume = resumeOf(account);
  // The key gives another reader a fresh card, while the same reader keeps theirs, typed password
  // included, as the account goes to signing in and back.
  return resume ? (
    <ResumeCard key={resume.userId} core={core} account={account} resume={resume} />
  ) : (
    <SignInCard core={core} account={account} />
  );
}
