import { StatusPage } from "../../common/controls/notices/page-card.tsx";
import type { Core } from "../../common/core/core.ts";

interface SignInPageProps {
  readonly core: Core;
}

/** Stands in for the sign-in page. */
export function SignInPage(_: SignInPageProps) {
  return <StatusPage status="Signing in is not part of Talvero yet." />;
}
