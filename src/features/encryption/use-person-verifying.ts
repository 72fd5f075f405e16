import type { PeopleActions } from "../../common/controls/people/profile-host.ts";
import type { Core } from "../../common/core/core.ts";
import type { VerificationStore } from "../../common/core/encryption/verification-store.ts";

export type PersonVerifying = Pick<PeopleActions, "verifyPerson" | "withdrawVerification">;

const NOTHING: PersonVerifying = { verifyPerson: () => {}, withdrawVerification: () => {} };

/** Stands in for the verifying of people. */
export function usePersonVerifying(_core: Core, _verification: VerificationStore): PersonVerifying {
  return NOTHING;
}
