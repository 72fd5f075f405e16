import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { SpaceTree } from "../../../shared/core-port/rooms.ts";
import type { Core, SessionReading } from "../core.ts";
import type { OnPage } from "../page-records.ts";
import { useStore } from "../use-store.ts";
import { ValueStore } from "../value-store.ts";

const NO_TREE: SessionReading<SpaceTree> = new ValueStore(undefined);

/** The rooms of a space, for a view that may show none; nothing until they are known. */
export const useSpaceTree = (
  core: Pick<Core, "spaceTree">,
  spaceId: SpaceId | undefined,
): OnPage<SpaceTree> | undefined => useStore(spaceId === undefined ? NO_TREE : core.spaceTree(spaceId));
