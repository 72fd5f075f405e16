import { StatusPage } from "../../common/controls/notices/page-card.tsx";
import type { Core } from "../../common/core/core.ts";
import type { VerificationStore } from "../../common/core/encryption/verification-store.ts";
import type { System } from "../../common/core/system.ts";
import type { RecoveryStep } from "../../shared/core-port/encryption.ts";

interface RecoveryStepPageProps {
  readonly core: Core;
  readonly refusal: Extract<RecoveryStep, { kind: "SetUp" }>["refusal"];
  readonly verification: VerificationStore;
  readonly system: System;
  /** Told whether the page must stay until its flow has ended. */
  readonly onHeld: (held: boolean) => void;
}

/** Stands in for the page that sets up recovery. */
export function RecoveryStepPage(_: RecoveryStepPageProps) {
  return <StatusPage status="Setting up recovery is not part of Talvero yet." />;
}
