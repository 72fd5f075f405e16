import { useEffect, useState } from "react";
import { readCapabilities } from "../../common/controls/room-menus/room-rights.ts";
import { type ShowToast, useToast } from "../../common/controls/toasts/use-toast.ts";
import { useLatest } from "../../common/controls/use-latest.ts";
import { useNewest } from "../../common/controls/use-newest.ts";
import type { Core } from "../../common/core/core.ts";
import { reasonOf } from "../../shared/core-error.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";
import { type LoadedSettings, withReload } from "./loaded-settings.ts";
import { offeredPlacesOf, placementOf, placesToAddTo } from "./placement.ts";
import { NO_RIGHTS } from "./settings-draft.ts";
import { settingsSaves } from "./settings-saving.ts";

const logger = new Logger("features/room-settings/use-settings-load");

type LoadingCore = Pick<Core, "roomSettings" | "roomCapabilities" | "mayDeleteChannel" | "spaceTree">;

async function readMayDelete(core: Pick<Core, "mayDeleteChannel">, roomId: RoomId): Promise<boolean> {
  try {
    return await core.mayDeleteChannel(roomId);
  } catch (error) {
    logger.warn("whether the room may be deleted could not be read", { roomId, error });
    return false;
  }
}

/** Reads everything at once. Never fails: the reader is told, and there is nothing then. */
async function load(
  core: LoadingCore,
  roomId: RoomId,
  spaceId: SpaceId | undefined,
  toast: ShowToast,
): Promise<LoadedSettings | undefined> {
  const placement = placementOf(spaceId && core.spaceTree(spaceId).snapshot(), roomId);
  try {
    const [settings, rights, mayDelete, mayTake] = await Promise.all([
      core.roomSettings(roomId),
      readCapabilities(core, roomId),
      readMayDelete(core, roomId),
      placesToAddTo(core, placement),
    ]);
    const own = settings.isSpace ? undefined : placement;
    return {
      settings,
      rights: rights ?? NO_RIGHTS,
      mayDelete: mayDelete && !settings.isSpace,
      placement: own,
      offered: offeredPlacesOf(own, mayTake),
    };
  } catch (error) {
    logger.warn("a room's settings could not be read", { roomId, error });
    toast({ kind: "Failure", text: `The settings could not be read: ${reasonOf(error)}.` });
    return undefined;
  }
}

interface SettingsLoad {
  /** Nothing until the first load has arrived. */
  readonly loaded: LoadedSettings | undefined;
  /** Changes what is shown; a load that is still running no longer counts. */
  readonly change: (to: (loaded: LoadedSettings) => LoadedSettings) => void;
}

/**
 * Holds the settings of a room or space, and reads them again after each save, also one of settings that are closed by
 * now. What can't be read again stays as it is shown; `onFailed` runs when there is nothing to show.
 */
export function useSettingsLoad(
  core: LoadingCore,
  roomId: RoomId,
  spaceId: SpaceId | undefined,
  onFailed: () => void,
): SettingsLoad {
  const toast = useToast();
  const [loaded, setLoaded] = useState<LoadedSettings>();
  const loads = useNewest();
  const failed = useLatest(onFailed);

  useEffect(() => {
    let isThere = false;
    const read = async (): Promise<void> => {
      const isNewest = loads.next();
      const now = await load(core, roomId, spaceId, (told) => {
        if (isNewest()) toast(told);
      });
      if (!isNewest()) return;
      if (!now) {
        if (!isThere) failed();
        return;
      }
      const isAgain = isThere;
      isThere = true;
      setLoaded((before) => (isAgain && before ? withReload(before, now) : now));
    };
    void read();
    const unsubscribe = settingsSaves.subscribe(() => void read());
    return () => {
      unsubscribe();
      loads.end();
    };
  }, [core, roomId, spaceId, toast, failed, loads]);

  return {
    loaded,
    change: (to) => {
      loads.end();
      setLoaded((before) => before && to(before));
    },
  };
}
