/*
 * Shows the reader's own card as a menu, with their face and status as its head. It follows the
 * own status in the core, has statusCardEntries turn it into entries, and binds those to the core,
 * the toasts and the callbacks of its parent.
 */
import type { RefObject } from "react";
import type { TargetBox } from "../../common/controls/cards/placing.ts";
import { copyUserId } from "../../common/controls/menus/clipboard-copy.ts";
import { Menu } from "../../common/controls/menus/menu.tsx";
import type { PresenceHost } from "../../common/controls/people/profile-host.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import { useStore } from "../../common/core/use-store.ts";
import { OwnCardTop } from "./own-card-top.tsx";
import { clearCustomStatus, pickStatus } from "./presence-actions.ts";
import { statusCardEntries } from "./status-card-entries.ts";

interface StatusCardProps {
  readonly host: PresenceHost;
  /** The box above which the card stands. */
  readonly target: TargetBox;
  readonly opener: RefObject<HTMLElement | null>;
  readonly onClose: () => void;
  readonly onEditProfile: () => void;
  readonly onSetStatus: () => void;
}

/** The reader's own card, on which they pick the status that others see. */
export function StatusCard({ host, target, opener, onClose, onEditProfile, onSetStatus }: StatusCardProps) {
  const { core, readerId, system } = host;
  const toast = useToast();
  const status = useStore(core.ownStatus);
  // Until the own status is known the menu has no entries, but the head is drawn all the same.
  const entries = status
    ? statusCardEntries(status, {
        editProfile: onEditProfile,
        // The promise can be dropped with void because pickStatus catches a failure and tells it
        // in a toast; clearCustomStatus does likewise.
        pickStatus: (choice) => void pickStatus(core, toast, choice),
        setCustomStatus: onSetStatus,
        clearCustomStatus: () => void clearCustomStatus(core, toast),
        copyUserId: () => void copyUserId(system, toast, readerId),
      })
    : [];
  // Used by the head, which is no menu entry: the card is closed here before the dialogue is asked
  // for. The entry above gets onSetStatus bare.
  const setStatus = (): void => {
    onClose();
    onSetStatus();
  };
  return (
    <Menu
      entries={entries}
      anchor={{ kind: "AboveLeftEdge", target }}
      label="Status card"
      width="Card"
      opener={opener}
      onClose={onClose}
      head={<OwnCardTop host={host} place={{ kind: "Card", onSetStatus: setStatus }} />}
    />
  );
}
