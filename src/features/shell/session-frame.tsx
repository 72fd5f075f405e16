/*
 * Chooses between the workspace and the pages of encryption recovery for an account that is signed
 * in. The core's recovery step and the flag that the set-up page raises go through `pageOf`, whose
 * answer picks one of two frames. The lists are followed from here, above that choice, so they go
 * on when the page changes.
 */
import { useState } from "react";
import { useStore } from "../../common/core/use-store.ts";
import { pageOf } from "../../common/core/window-page.ts";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";
import type { Account } from "../../shared/core-port/account.ts";
import { RecoveryStepPage } from "../encryption/recovery-step-page.tsx";
import { RecoveryWaitingPage } from "../encryption/recovery-waiting-page.tsx";
import { ZoomKeys } from "../settings/accessibility/zoom-keys.tsx";
import frame from "./frame.module.css";
import { Frame } from "./frame.tsx";
import { PlaceBand } from "./place-band.tsx";
import type { Surroundings } from "./surroundings.ts";
import { TitleBand } from "./title-band.tsx";
import { useFollowedLists } from "./use-followed-lists.ts";
import { Workspace } from "./workspace/workspace.tsx";

interface SessionFrameProps extends Surroundings {
  readonly account: Extract<Account, { kind: "SignedIn" }>;
  readonly platform: DesktopPlatform;
  readonly zoomKeys: PageBridge;
}

/** The frame of a signed-in reader: recovery comes before the workspace. */
export function SessionFrame({ account, zoomKeys, ...surroundings }: SessionFrameProps) {
  const { core, chosenPlace, encryption, platform, clock, opener, updates } = surroundings;
  const { explore } = chosenPlace;
  const step = useStore(core.recoveryStep);
  // `RecoveryStepPage` sets this through `onHeld`, and `pageOf` reads it next to the step. It has
  // to live above that page, since it takes part in choosing it.
  const [held, setHeld] = useState(false);
  // While the step is undefined the lists wait; any step at all, `Checking` included, starts them.
  useFollowedLists(core, step !== undefined);
  // No close is handed on, because `AccountFrame` shows the closing page in place of this frame
  // once there is one.
  const page = pageOf(account, step, held, undefined);

  if (page === "Workspace") {
    const band = <PlaceBand {...{ core, chosenPlace, explore, platform, clock, opener, updates }} />;
    return (
      <Frame
        band={band}
        page={
          <>
            <Workspace {...surroundings} userId={account.userId} explore={explore} />
            <ZoomKeys core={core} bridge={zoomKeys} />
          </>
        }
      />
    );
  }
  return (
    <Frame
      band={<TitleBand title="" />}
      isOther={page === "RecoverySetUp"}
      page={
        page === "RecoverySetUp" ? (
          <RecoveryStepPage
            core={core}
            refusal={step?.kind === "SetUp" ? step.refusal : undefined}
            verification={encryption.verification}
            onHeld={setHeld}
          />
        ) : (
          <div className={frame.late}>
            <RecoveryWaitingPage core={core} />
          </div>
        )
      }
    />
  );
}
