/*
 * Floats a dialog beside the name that was pressed and fills it with the person's card. The card
 * that was read also decides the foot: the reader gets a way to their editor, anybody else a
 * message field. Escape, an action of the card that leads away, a press on Edit Profile and a sent
 * message all end in the `onClose` of the owner, which holds whether the card is open.
 */
import type { KeyboardEvent } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { FloatingCard } from "../../../common/controls/cards/floating-card.tsx";
import { besideSide, clientSize, type TargetBox } from "../../../common/controls/cards/placing.ts";
import { keepTabInside } from "../../../common/controls/dialogs/tab-stops.ts";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { MessageField } from "./message-field.tsx";
import { PersonCardView } from "./person-card-view.tsx";
import styles from "./profile-popout.module.css";
import { useShownCard } from "./shown-card.ts";

/** Between the card and what was pressed. */
const POPOUT_GAP = 16;

interface ProfilePopoutProps {
  readonly host: ProfileHost;
  readonly person: PersonFace;
  /** Where the reader met them. */
  readonly roomId: RoomId | undefined;
  /** The box of the name or face that was pressed. */
  readonly target: TargetBox;
  readonly onClose: () => void;
}

/** A person's card beside their name, with a field for a first message to them. */
export function ProfilePopout({ host, person: face, roomId, target, onClose }: ProfilePopoutProps) {
  const card = useShownCard(host, face, roomId);
  const { person, isReader } = card;
  // Tab is dealt with first and stays within the card. An Escape that something inside has already
  // used, or that belongs to an input composition, must not close the card as well.
  const keyPressed = (event: KeyboardEvent): void => {
    keepTabInside(event);
    if (event.key !== "Escape" || event.defaultPrevented || event.nativeEvent.isComposing) return;
    // Marks the key as used for handlers further out that look at `defaultPrevented`, as this one
    // does.
    event.preventDefault();
    onClose();
  };
  const editProfile = (): void => {
    // The card goes first, so that it isn't still open when the editor comes up.
    onClose();
    host.actions.editOwnProfile();
  };
  return (
    <FloatingCard
      anchor={{ kind: "Beside", target, gap: POPOUT_GAP, side: besideSide(target, clientSize().width) }}
      role="dialog"
      label={person.displayName}
      onClose={onClose}
      onKeyDown={keyPressed}
      className={styles.popout}
    >
      <PersonCardView {...{ host, card, roomId }} place="Popout" onLeave={onClose} />
      <div className={styles.foot}>
        {isReader ? (
          <Button kind="Secondary" type="button" onClick={editProfile} className={styles.edit}>
            Edit Profile
          </Button>
        ) : (
          <MessageField host={host} userId={person.userId} name={person.displayName} onSent={onClose} />
        )}
      </div>
    </FloatingCard>
  );
}
