import type { ReactNode } from "react";
import type { WindowPoint } from "../../common/controls/people/profile-host.ts";
import type { Core } from "../../common/core/core.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { UserId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";

export interface FriendsPageProps {
  readonly core: Core;
  readonly avatars: AvatarImages;
  /** Drawn under the page's header. */
  readonly notices: ReactNode;
  /** The person whose profile menu is open. */
  readonly menuFor: UserId | undefined;
  readonly actions: {
    /** Absent while there is no such menu; the rows have no button for it then. */
    readonly openMenu: ((person: PersonFace, button: Element, point: WindowPoint) => void) | undefined;
    readonly message: (person: PersonFace) => void;
    readonly newMessage: () => void;
  };
}

/** Stands in for the Friends page. */
export function FriendsPage({ notices }: FriendsPageProps) {
  return <section aria-label="Friends">{notices}</section>;
}
