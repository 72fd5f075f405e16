import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/shell/workspace/choose-space");

/** Shows a space on the room last open in it. Never fails. */
export async function chooseSpace(chosenPlace: ChosenPlaceStore, spaceId: SpaceId): Promise<void> {
  try {
    await chosenPlace.choosePlace({ kind: "Space", spaceId });
  } catch (error) {
    logger.warn("the chosen space could not be remembered", { spaceId, error });
  }
}
