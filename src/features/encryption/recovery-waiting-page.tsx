import { StatusPage } from "../../common/controls/notices/page-card.tsx";
import type { Core } from "../../common/core/core.ts";

interface RecoveryWaitingPageProps {
  readonly core: Core;
}

/** Stands in for the page of a reader whose recovery is still being checked. */
export function RecoveryWaitingPage(_: RecoveryWaitingPageProps) {
  return <StatusPage status="Checking recovery with the homeserver." />;
}
