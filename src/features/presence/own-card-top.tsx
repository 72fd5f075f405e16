/*
 * Draws the top of the reader's own profile card from two stores of the core, their profile and
 * their status. The place decides about the bubble: on the card it shows the stored status and
 * opens the editing, in a preview it shows the draft that the caller passes in. The dot follows
 * the stored status in both.
 */
import { NO_FACE } from "../../common/controls/people/avatar-content.ts";
import { ownStatusDot } from "../../common/controls/people/own-status.ts";
import { ProfileCardTop } from "../../common/controls/people/profile-card-top.tsx";
import type { PresenceHost } from "../../common/controls/people/profile-host.ts";
import { type BubbleContent, ownBubbleOf, StatusBubble } from "../../common/controls/people/status-bubble.tsx";
import { useStore } from "../../common/core/use-store.ts";
import type { CustomStatus, OwnStatus } from "../../shared/core-port/people.ts";

/** On the status card the bubble opens the status for editing; a preview shows what is being written. */
type OwnCardPlace =
  | { readonly kind: "Card"; readonly onSetStatus: () => void }
  | { readonly kind: "Preview"; readonly custom: CustomStatus | undefined };

interface OwnCardTopProps {
  readonly host: PresenceHost;
  readonly place: OwnCardPlace;
}

/**
 * A preview already has the shape of a bubble's content and passes through unchanged, even when
 * its custom status is undefined.
 */
const bubbleOf = (place: OwnCardPlace, status: OwnStatus | undefined): BubbleContent =>
  place.kind === "Preview" ? place : ownBubbleOf(status, place.onSetStatus);

/** The reader as others see them, with their status. */
export function OwnCardTop({ host, place }: OwnCardTopProps) {
  const { core, readerId } = host;
  const profile = useStore(core.ownProfile);
  const status = useStore(core.ownStatus);
  // The id and name come after the spread so that they win over it. With `||` an empty display
  // name falls back to the user id too, not just a missing profile.
  const person = { ...(profile ?? NO_FACE), userId: readerId, displayName: profile?.displayName || readerId };
  return (
    <ProfileCardTop
      size="Normal"
      person={person}
      verification="NotVerified"
      dot={ownStatusDot(status)}
      bubble={<StatusBubble content={bubbleOf(place, status)} pointerOnly={place.kind === "Card"} />}
    />
  );
}
