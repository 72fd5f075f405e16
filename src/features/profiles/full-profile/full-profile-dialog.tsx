import { useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { useOwnClose } from "../../../common/controls/dialogs/use-own-close.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { ProgressLine } from "../../../common/controls/notices/progress-line.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { openDirectMessage } from "../../../common/controls/person-menus/open-direct-message.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { PersonCardView } from "../card/person-card-view.tsx";
import { useShownCard } from "../card/shown-card.ts";
import styles from "./full-profile-dialog.module.css";
import { FullProfileFrame } from "./full-profile-frame.tsx";
import { SharedTabs } from "./shared-tabs.tsx";

interface FullProfileDialogProps {
  readonly host: ProfileHost;
  readonly person: PersonFace;
  readonly onClose: () => void;
}

const stay = (): void => {};

/** Everything about a person: their card, and what the reader shares with them. */
export function FullProfileDialog({ host, person: face, onClose }: FullProfileDialogProps) {
  const toast = useToast();
  const card = useShownCard(host, face, undefined);
  const { person } = card;
  const [isOpening, setOpening] = useState(false);
  const ownClose = useOwnClose(onClose);
  const message = async (): Promise<void> => {
    setOpening(true);
    if (await openDirectMessage(host, toast, person)) ownClose();
    else setOpening(false);
  };
  /** Whoever closes the profile while it waits stays where they are. */
  const leave = (): void => {
    if (isOpening) host.opening.stay();
    onClose();
  };
  const button = (
    <Button kind="Primary" type="button" onClick={() => void message()} className={styles.message}>
      <Glyph name="ChatCircle" />
      Message
    </Button>
  );
  return (
    <FullProfileFrame onClose={leave}>
      <div className={styles.pane}>
        <PersonCardView host={host} card={card} place="FullProfile" actions={button} onLeave={stay} />
        <ProgressLine text={isOpening ? "Opening" : undefined} />
      </div>
      <SharedTabs host={host} userId={person.userId} onLeave={onClose} />
    </FullProfileFrame>
  );
}
