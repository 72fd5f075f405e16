/*
 * Keeps a labelled aside on the page even while nobody is known to fill it. Once there is a
 * person, an inner frame reads their card through the shared hook and draws it, with a button to
 * the full profile below.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { PersonCardView } from "./person-card-view.tsx";
import styles from "./profile-column.module.css";
import { useShownCard } from "./shown-card.ts";

interface ProfileColumnProps {
  readonly host: ProfileHost;
  /** The other one in the conversation; none while the room is not known. */
  readonly person: PersonFace | undefined;
  readonly roomId: RoomId;
  readonly memberCount: number | undefined;
}

/** The profile beside a conversation of two. */
export function ProfileColumn({ person, ...props }: ProfileColumnProps) {
  return (
    <aside aria-label="User profile" className={styles.column}>
      {person && <ColumnFrame person={person} {...props} />}
    </aside>
  );
}

/**
 * The card view calls this when one of its actions leads away. The column belongs to the
 * conversation and has nothing to close.
 */
const stay = (): void => {};

/**
 * A component of its own because the hook needs a person and can't be called conditionally. It is
 * mounted only once there is one.
 */
function ColumnFrame({ host, person, roomId, memberCount }: ProfileColumnProps & { readonly person: PersonFace }) {
  const card = useShownCard(host, person, roomId);
  return (
    <div className={styles.frame}>
      <div className={styles.card}>
        <PersonCardView {...{ host, card, roomId, memberCount }} place="Column" onLeave={stay} />
      </div>
      <Button
        kind="Secondary"
        size="Large"
        type="button"
        onClick={() => host.actions.openFullProfile(card.person)}
        className={styles.more}
      >
        View Full Profile
      </Button>
    </div>
  );
}
