/*
 * Puts a person's card beside the tabs of what the reader shares with them, inside one dialogue
 * frame. The face passed in only starts the card off: the person that the card hands back is the
 * one who gets the message and whose id fills the tabs. The dialogue can't close itself. The
 * frame, the Message button and the tabs call the caller's `onClose`, and the card does not.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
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

/**
 * Given to the card as its `onLeave`, so that leaving from there keeps the dialogue open, unlike
 * leaving through the tabs.
 */
const stay = (): void => {};

/** Everything about a person: their card, and what the reader shares with them. */
export function FullProfileDialog({ host, person: face, onClose }: FullProfileDialogProps) {
  const toast = useToast();
  const card = useShownCard(host, face, undefined);
  const { person } = card;
  const message = (): void => {
    // What they type next is for that person.
    void openDirectMessage(host, toast, person);
    // The conversation is not waited for, so the profile closes at once, even if the opening is
    // slow or fails.
    onClose();
  };
  const button = (
    <Button kind="Primary" type="button" onClick={message} className={styles.message}>
      <Glyph name="ChatCircle" />
      Message
    </Button>
  );
  return (
    <FullProfileFrame onClose={onClose}>
      <div className={styles.pane}>
        <PersonCardView host={host} card={card} place="FullProfile" actions={button} onLeave={stay} />
      </div>
      <SharedTabs host={host} userId={person.userId} onLeave={onClose} />
    </FullProfileFrame>
  );
}
