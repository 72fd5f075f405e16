import { useCallback, useId, useRef, useState } from "react";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import type { LandLater } from "../../common/controls/room-menus/room-requests.ts";
import { TabList } from "../../common/controls/tabs/tab-list.tsx";
import { useLatest } from "../../common/controls/use-latest.ts";
import type { Core } from "../../common/core/core.ts";
import { CreatePage } from "./create-page.tsx";
import styles from "./join-or-create-dialog.module.css";
import { JoinPage } from "./join-page.tsx";
import { useLanding } from "./use-landing.ts";

const LABEL = "Join or create";
const TABS = ["Create", "Join"] as const;

/** A showing of a tab: coming back to one begins it anew. */
interface Showing {
  readonly tab: (typeof TABS)[number];
}

interface JoinOrCreateDialogProps {
  readonly core: Core;
  /** Given, the dialogue opens on joining the room of that address. */
  readonly address?: string | undefined;
  readonly landLater: LandLater;
  readonly onClose: () => void;
}

/** Makes a room or space, or joins one by its address, and takes the reader there. */
export function JoinOrCreateDialog({ core, address, landLater, onClose }: JoinOrCreateDialogProps) {
  const [showing, setShowing] = useState<Showing>({ tab: address === undefined ? "Create" : "Join" });
  const firstField = useRef<HTMLInputElement>(null);
  const panel = useId();
  const { land, leave } = useLanding(landLater, onClose);
  const isLatest = useLatest((from: Showing) => from === showing);
  const toFirstField = useCallback((shown: HTMLElement | null) => {
    if (shown) firstField.current?.focus();
  }, []);

  const { tab } = showing;
  const landFromTab: LandLater = (address) => {
    const open = land(address);
    // Whoever has turned to the other tab meanwhile is busy with that.
    return (joined) => open(isLatest(showing) ? joined : undefined);
  };
  return (
    <DialogOverlay label={LABEL} initialFocus={firstField} initialCaret="End" onClose={leave} onBackdrop={leave}>
      <div className={styles.card}>
        <TabList
          label={LABEL}
          tabs={TABS}
          shown={tab}
          onShow={(chosen) => {
            if (chosen !== tab) setShowing({ tab: chosen });
          }}
          panel={panel}
          className={styles.tabs}
        />
        <div key={tab} ref={toFirstField} id={panel} role="tabpanel" aria-label={tab}>
          {tab === "Create" ? (
            <CreatePage core={core} firstField={firstField} landLater={landFromTab} />
          ) : (
            <JoinPage core={core} firstField={firstField} startAddress={address} landLater={landFromTab} />
          )}
        </div>
      </div>
    </DialogOverlay>
  );
}
