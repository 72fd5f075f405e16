import { useEffect, useState } from "react";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonCard } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";

const logger = new Logger("common/controls/people/use-person-card");

/**
 * A person's card as seen from a room, or from no room. While it is read again the card read before stays; another
 * person's is never given. A change of `showing` reads the card again.
 */
export function usePersonCard(
  core: Pick<Core, "personCard">,
  userId: UserId,
  roomId?: RoomId,
  showing?: unknown,
): PersonCard | undefined {
  const [card, setCard] = useState<PersonCard>();

  // biome-ignore lint/correctness/useExhaustiveDependencies(showing): the card is read again with what its owner shows.
  useEffect(() => {
    let isCurrent = true;
    core.personCard(userId, roomId).then(
      (read) => {
        if (isCurrent) setCard(read);
      },
      (error: unknown) => logger.warn("a person's card could not be read", { userId, roomId, error }),
    );
    return () => {
      isCurrent = false;
    };
  }, [core, userId, roomId, showing]);

  return card?.userId === userId ? card : undefined;
}
