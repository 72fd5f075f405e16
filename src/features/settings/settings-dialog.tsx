import type { ReactNode } from "react";
import { useSignOut } from "../../common/controls/account/use-sign-out.ts";
import { Button } from "../../common/controls/buttons/button.tsx";
import card from "../../common/controls/dialogs/dialog-card.module.css";
import { DialogHead } from "../../common/controls/dialogs/dialog-head.tsx";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import type { Core } from "../../common/core/core.ts";
import type { PageStores } from "../../common/core/page-stores.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { System } from "../../common/core/system.ts";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";

export interface SettingsDialogProps {
  readonly core: Core;
  readonly platform: DesktopPlatform;
  readonly avatars: AvatarImages;
  readonly stores: PageStores;
  readonly system: System;
  readonly clock: () => number;
  readonly diagnostics: PageBridge;
  readonly updates: PageBridge;
  readonly startSettings: PageBridge;
  readonly changelog: string;
  /** What the accessibility settings show of their effect. */
  readonly preview: ReactNode;
  readonly onClose: () => void;
  readonly onEditProfiles: () => void;
  readonly onReport: () => void;
}

/** Stands in for the reader's settings; it can sign out. */
export function SettingsDialog({ core, onClose }: SettingsDialogProps) {
  const { problem, signOut } = useSignOut(core);
  return (
    <DialogOverlay label="Settings" onClose={onClose} onBackdrop={onClose}>
      <div className={card.card}>
        <DialogHead title="Settings" onClose={onClose} />
        <p>The settings are not part of Talvero yet.</p>
        {problem && <p role="alert">{problem}</p>}
        <Button type="button" kind="Danger" onClick={() => void signOut()}>
          Sign out
        </Button>
      </div>
    </DialogOverlay>
  );
}
