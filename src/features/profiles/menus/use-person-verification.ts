/*
 * Reads a person's verification in one room from their card in the core. A failed read is logged
 * and becomes "NotVerified", so those who use the hook meet no error, only "Reading" or a
 * verification.
 */
import { useRead } from "../../../common/controls/use-read.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { Verification } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/profiles/menus/use-person-verification");

type CardReader = Pick<Core, "personCard">;

async function readVerification(core: CardReader, userId: UserId, roomId: RoomId): Promise<Verification> {
  try {
    return (await core.personCard(userId, roomId)).verification;
  } catch (error) {
    logger.warn("a person's verification could not be read", { userId, roomId, error });
    // On screen a failed read looks the same as a person who isn't verified; only the log tells
    // them apart.
    return "NotVerified";
  }
}

/** Whether the reader has verified a person; "NotVerified" where it can't be read. */
export function usePersonVerification(core: CardReader, userId: UserId, roomId: RoomId): "Reading" | Verification {
  // The array holds what the read depends on, in the order in which `readVerification` takes it
  // after the core.
  return useRead(core, [userId, roomId], readVerification);
}
