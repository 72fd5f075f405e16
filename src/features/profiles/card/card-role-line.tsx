import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { PersonRoleLine } from "../../../common/controls/person-menus/person-role-line.tsx";
import type { Moderation } from "../../../common/controls/person-menus/use-person-moderation.ts";
import type { ReadOf } from "../../../common/controls/room-menus/room-rights.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import styles from "./person-card-view.module.css";

interface CardRoleLineProps {
  readonly host: ProfileHost;
  readonly person: PersonFace;
  readonly roomId: RoomId;
  readonly moderation: ReadOf<Moderation>;
  readonly onLeave: () => void;
}

/** The role of the person on a card. Its place is kept free until it is known, so that the card does not jump. */
export function CardRoleLine({ host, person, roomId, moderation, onLeave }: CardRoleLineProps) {
  if (!moderation) return null;
  if (moderation === "Reading") return <div aria-busy="true" className={styles.role} />;
  return (
    <div className={styles.role}>
      <PersonRoleLine
        {...{ roomId, person, onLeave }}
        core={host.core}
        readerId={host.readerId}
        permissions={moderation.permissions}
      />
    </div>
  );
}
