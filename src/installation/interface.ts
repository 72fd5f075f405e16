/**
 * What keeps an installed copy up to date, as the main process uses it. Nothing here knows the platform: how a version
 * is laid down and put in force is the business of `Copies`.
 */

/** A version that the feed offers or that waits on the disk. */
export interface Release {
  readonly Version: string;
}

export interface OfferedUpdate {
  readonly TargetFullRelease: Release;
  /** The packages of changed files that lead from the running version to the offered one. */
  readonly DeltasToTarget: readonly Release[];
}

export interface UpdateManager {
  /** The version that was downloaded, in an earlier run too, and isn't in force yet. */
  readonly waiting: Release | undefined;
  /**
   * Reads the feed; gives what is newer than the running version. Fails with the kind "OutdatedFeed" where the feed is
   * genuine, but old: a newer one may be kept from this copy.
   */
  checkForUpdates(): Promise<OfferedUpdate | undefined>;
  /** Completes once the update waits on the disk with all its bytes right; tells the percentage on the way. */
  downloadUpdate(update: OfferedUpdate, onProgress: (percent: number) => void): Promise<void>;
  /** Has the version run from the next start on, which follows this process's end at once if `restart` says so. */
  installAfterExit(release: Release, restart: boolean): Promise<void>;
}

/** The versions of an installed Talvero on the disk. */
export interface Copies {
  /** The version that has been laid down and waits to be put in force. */
  waiting(): string | undefined;
  /** The version that didn't come up and gave way to the one before. */
  refused(): string | undefined;
  /** Lays a package's version down beside the running one, tells the share that is done, and has it wait. */
  lay(version: string, archive: string, onShare: (share: number) => void): Promise<void>;
  /** Has every later start run this version. */
  putInForce(version: string): Promise<void>;
  /** The running version works. Another one that is in force by now has still to show that it does. */
  cameUp(version: string): Promise<void>;
}

/** Where a copy's updates come from, as it was packed. */
export interface UpdateSettings {
  /** The update server's address, such as "https://updates.example.org". */
  readonly server: string;
  /** The public key of the feed's signature, as base64 of its DER form. */
  readonly key: string;
  readonly channel: string;
}

/** The settings that packing leaves beside the app, in its `package.json`. */
export interface PackedSettings {
  readonly version: string;
  /** None in a copy that doesn't update itself. */
  readonly updates?: UpdateSettings;
  /** The Matrix account that takes problem reports; none where nobody does. */
  readonly reportAccount?: string;
}
