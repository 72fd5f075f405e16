/*
 * Works out from the run's record whether it belongs to an installation on Linux, and gives access
 * to its copies and updates. The home found from the app's folder decides: without one there is no
 * installed copy. With one, the copies are always there, while the update manager is built from
 * the same home and copies and may be missing.
 */
import { dirname, join } from "node:path";
import {
  arrangeRestart,
  DETACHED_START_ON_DISK,
} from "../../features/system-start/hardware-acceleration/restart-talvero.ts";
import { FeedManager } from "../../installation/feed-manager.ts";
import type { Copies, UpdateManager } from "../../installation/interface.ts";
import { homeOf } from "../../installation/linux/home.ts";
import { LinuxCopies } from "../../installation/linux/linux-copies.ts";
import { Logger } from "../../shared/log.ts";
import type { RunRecord } from "./run-record.ts";

const logger = new Logger("composition/main/installed-copy");

/** An installed Talvero: its versions on the disk, and what brings newer ones. */
export interface InstalledCopy {
  readonly copies: Copies;
  /**
   * Undefined when the run can't update itself; the copies can be used all the same.
   */
  readonly manager: UpdateManager | undefined;
}

/** The installation that this run belongs to; none for a run from source. */
export function installedCopyOf(run: RunRecord): InstalledCopy | undefined {
  const home = run.platform === "Linux" ? homeOf(run.appFolder) : undefined;
  if (home === undefined) return undefined;
  const copies = new LinuxCopies(home, { data: dirname(home) });
  return { copies, manager: updateManagerOf(run, home, copies) };
}

function updateManagerOf(run: RunRecord, home: string, copies: Copies): UpdateManager | undefined {
  const { updates: settings, version, appImage, args } = run;
  try {
    // Thrown into the catch below, so missing settings and an error from FeedManager's constructor
    // end alike: a line in the log and no manager, but no failed start.
    if (settings === undefined || appImage === undefined) throw new Error("the package names no update server");
    return new FeedManager({
      settings,
      version,
      platform: `${process.platform}-${process.arch}`,
      copies,
      downloadFile: join(home, "download"),
      // Starts the AppImage file again with this run's own arguments.
      startAgain: () =>
        arrangeRestart({
          program: [appImage],
          args,
          processId: process.pid,
          startDetached: DETACHED_START_ON_DISK,
        }),
    });
  } catch (error) {
    logger.info("this run is no installed copy and does not update itself", { error });
    return undefined;
  }
}
