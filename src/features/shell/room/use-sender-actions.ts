import { useMemo } from "react";
import type { SenderActions } from "../../../common/controls/people/profile-host.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import type { PeopleOperations } from "../people/use-people-layer.ts";

/** What the messages of a room or thread open on those who wrote them. `key` stays the same while its timeline does. */
export const useSenderActions = (people: PeopleOperations, key: TimelineKey): SenderActions =>
  useMemo(
    () => ({
      openCard: (person, target) => people.actions.openCard(person, key.roomId, target),
      openMenu: (person, point, target) => people.openMenu(person, key, point, target),
    }),
    [people, key],
  );
