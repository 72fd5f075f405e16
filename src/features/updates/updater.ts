import type { Stop } from "../../desktop-shell/interface.ts";
import type { OfferedUpdate, Release, UpdateManager } from "../../installation/interface.ts";
import type { DesktopPlatform, UpdateState } from "../../shared/bridge/payloads.ts";
import { CoreError } from "../../shared/core-error.ts";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/updates/updater");

/** Whether the copy lies where it can be replaced. */
type UpdatePlace = "InPlace" | "OutsideApplications";

/** macOS runs a program from a disk image, or from a place of its own choosing, until it is moved to the applications. */
export function updatePlaceOf(platform: DesktopPlatform, program: string): UpdatePlace {
  const isOutside = program.startsWith("/Volumes/") || program.split("/").includes("AppTranslocation");
  return platform === "macOS" && isOutside ? "OutsideApplications" : "InPlace";
}

type Activity = UpdateState["activity"];

/**
 * Keeps the app up to date: looks for a newer version, holds the one that waits and hands it to the installer. What goes
 * wrong is logged and told in the state; no operation fails.
 */
export class Updater {
  readonly #source: UpdateManager | undefined;
  readonly #copy: UpdateState["copy"];
  readonly #version: string;
  readonly #listeners = new Listeners<[UpdateState]>();
  #revision = 0;
  #activity: Activity = "Idle";
  #lastCheck: UpdateState["lastCheck"];
  #percent: number | undefined;
  #waiting: Release | undefined;
  /** The reader's switch; none until the page has told it. */
  #automatic: boolean | undefined;
  #look: Promise<void> | undefined;
  #handedOver = false;
  #isEnding = false;

  constructor(source: UpdateManager | undefined, version: string, place: UpdatePlace = "InPlace") {
    const isOutside = source !== undefined && place === "OutsideApplications";
    this.#source = isOutside ? undefined : source;
    this.#copy = isOutside ? "OutsideApplications" : source ? "Installed" : "Development";
    this.#version = version;
    this.#waiting = this.#source?.waiting;
  }

  state(): UpdateState {
    return {
      revision: this.#revision,
      copy: this.#copy,
      version: this.#version,
      activity: this.#activity,
      ...(this.#percent !== undefined && { percent: this.#percent }),
      ...(this.#waiting && { waitingVersion: this.#waiting.Version }),
      ...(this.#lastCheck && { lastCheck: this.#lastCheck }),
    };
  }

  onChange(listener: (state: UpdateState) => void): Stop {
    return this.#listeners.add(listener);
  }

  setAutomatic(on: boolean): void {
    this.#automatic = on;
  }

  /** Looks once at the feed, or joins the look under way, and downloads what is newer. */
  check(): Promise<void> {
    const source = this.#source;
    if (this.#look !== undefined) return this.#look;
    // A restart looks for itself: two looks would download the same version twice.
    if (source === undefined || this.#handedOver || this.#activity !== "Idle") return Promise.resolve();
    this.#look = this.#lookAt(source).finally(() => {
      this.#look = undefined;
    });
    return this.#look;
  }

  async checkForReader(): Promise<void> {
    if (this.#copy !== "OutsideApplications") return this.check();
    this.#lastCheck = "OutsideApplications";
    this.#change("Idle");
  }

  /**
   * Hands the newest version to the installer, which starts it once the app has ended; answers whether it did, and the
   * caller then quits. The feed is asked for a still newer one first, for no longer than until `giveUp`.
   */
  async restart(giveUp?: AbortSignal): Promise<boolean> {
    const source = this.#source;
    if (source === undefined || this.#waiting === undefined || this.#activity !== "Idle") return false;
    this.#change("Checking");
    const look = this.#newerThan(this.#waiting, source);
    const answer = await untilGivenUp(look, giveUp);
    const newest = answer === "GivenUp" ? this.#waiting : (answer ?? this.#waiting);
    this.#waiting = newest;
    // Whoever quits while the feed is asked doesn't want the app to start again.
    if (this.#isEnding) return false;
    this.#change("Installing");
    const isHandedOver = await this.#handOver(source, newest, "Restart");
    if (isHandedOver) return true;
    // A look that was given up still runs; until it ends, no other may begin.
    const late = answer === "GivenUp" ? look : Promise.resolve(undefined);
    void late.then((newer) => {
      this.#waiting = newer ?? this.#waiting;
      this.#change("Idle");
    });
    return false;
  }

  /** The app quits: no restart begins any more. */
  beginEnd(): void {
    this.#isEnding = true;
  }

  /** At the quit: the version that waits is the next one to start, if the reader wants updates by themselves. */
  async installOnClose(): Promise<void> {
    if (this.#source && this.#waiting && this.#automatic) await this.#handOver(this.#source, this.#waiting, "Close");
  }

  async #lookAt(source: UpdateManager): Promise<void> {
    this.#change("Checking");
    let update: OfferedUpdate | undefined;
    try {
      update = await source.checkForUpdates();
    } catch (error) {
      logger.warn("the update feed could not be read", { error });
      this.#lastCheck = error instanceof CoreError && error.kind === "OutdatedFeed" ? "Outdated" : "Failed";
      this.#change("Idle");
      return;
    }
    if (update === undefined || update.TargetFullRelease.Version === this.#waiting?.Version) {
      this.#lastCheck = this.#waiting === undefined ? "UpToDate" : undefined;
      this.#change("Idle");
      return;
    }
    try {
      this.#waiting = await this.#download(source, update);
      this.#lastCheck = undefined;
    } catch (error) {
      logger.warn("the update could not be downloaded", { version: update.TargetFullRelease.Version, error });
      this.#lastCheck = "Failed";
    }
    this.#change("Idle");
  }

  async #newerThan(waiting: Release, source: UpdateManager): Promise<Release | undefined> {
    let update: OfferedUpdate | undefined;
    try {
      update = await source.checkForUpdates();
    } catch (error) {
      logger.warn("the update feed could not be read; the waiting version installs", { error });
      return undefined;
    }
    if (update === undefined || update.TargetFullRelease.Version === waiting.Version) return undefined;
    try {
      return await this.#download(source, update);
    } catch (error) {
      const { Version: version } = update.TargetFullRelease;
      logger.warn("the newer update could not be downloaded; the waiting version installs", { version, error });
      return undefined;
    }
  }

  async #download(source: UpdateManager, update: OfferedUpdate): Promise<Release> {
    const { TargetFullRelease: release, DeltasToTarget } = update;
    const version = release.Version;
    const deltas = DeltasToTarget.length;
    logger.info("an update is downloading", { version, kind: deltas > 0 ? "Delta" : "Full", deltas });
    const tell = (percent: number): void => {
      // A version that is being installed is the reader's news, not a late look for another.
      if (this.#activity === "Installing") return;
      this.#percent = Math.min(100, Math.max(0, Math.round(percent)));
      this.#change("Downloading");
    };
    try {
      tell(0);
      await source.downloadUpdate(update, tell);
      logger.info("the update is downloaded", { version });
      return release;
    } finally {
      this.#percent = undefined;
    }
  }

  async #handOver(source: UpdateManager, release: Release, after: "Restart" | "Close"): Promise<boolean> {
    if (this.#handedOver) return false;
    const { Version: version } = release;
    try {
      await source.installAfterExit(release, after === "Restart");
      this.#handedOver = true;
      logger.info("the update installs once Talvero ends", { version, after });
      return true;
    } catch (error) {
      logger.error("the update could not be handed to the installer", { version, error });
      return false;
    }
  }

  #change(activity: Activity): void {
    this.#activity = activity;
    this.#revision += 1;
    this.#listeners.tell(this.state());
  }
}

/** Waits for a look, but no longer than until the signal gives it up. */
async function untilGivenUp<Value>(look: Promise<Value>, giveUp: AbortSignal | undefined): Promise<Value | "GivenUp"> {
  if (giveUp === undefined) return look;
  const { promise: givenUp, resolve } = Promise.withResolvers<"GivenUp">();
  const stop = (): void => {
    logger.warn("the feed gave no answer in time; the waiting version installs");
    resolve("GivenUp");
  };
  if (giveUp.aborted) stop();
  else giveUp.addEventListener("abort", stop, { once: true });
  try {
    return await Promise.race([givenUp, look]);
  } finally {
    giveUp.removeEventListener("abort", stop);
  }
}
