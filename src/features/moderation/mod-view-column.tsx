/*
 * Fits the moderator's view to a target that is a person in a room. It takes the reader and the
 * system from the profile host, joins them with the core, and ties the message action to that host
 * and the toasts.
 */
import type { ProfileHost } from "../../common/controls/people/profile-host.ts";
import { openDirectMessage } from "../../common/controls/person-menus/open-direct-message.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import { ModView } from "./mod-view.tsx";

/** The person whom a moderator looks at, and in which room. */
export interface ModViewTarget {
  readonly person: PersonFace;
  readonly roomId: RoomId;
}

interface ModViewColumnProps {
  readonly core: Core;
  readonly profileHost: ProfileHost;
  readonly target: ModViewTarget;
  readonly onClose: () => void;
}

/** A moderator's view of a member, beside the open room. */
export function ModViewColumn({ core, profileHost, target, onClose }: ModViewColumnProps) {
  const toast = useToast();
  const { readerId, system } = profileHost;
  const { person, roomId } = target;
  // The key holds room and person, so another target mounts a new view: its page choice starts
  // over and its focus effect runs again.
  return (
    <ModView
      key={`${roomId} ${person.userId}`}
      host={{ core, readerId, system }}
      person={person}
      roomId={roomId}
      onMessage={() => void openDirectMessage(profileHost, toast, person)}
      onClose={onClose}
    />
  );
}
