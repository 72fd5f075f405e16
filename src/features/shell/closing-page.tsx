import { StatusPage } from "../../common/controls/notices/page-card.tsx";

/** Shown while the app's close waits for the key backup. */
export function ClosingPage() {
  return <StatusPage status="Backing up your encryption keys before Talvero closes." />;
}
