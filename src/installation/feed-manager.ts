import { createHash, type KeyObject } from "node:crypto";
import { mkdir, open, rm } from "node:fs/promises";
import http from "node:http";
import https from "node:https";
import { dirname } from "node:path";
import { CoreError } from "../shared/core-error.ts";
import { Logger } from "../shared/log.ts";
import { FEED_PATH, type Feed, type FeedPackage, feedFile, feedKeyOf, isNewer, openFeed } from "./feed.ts";
import type { Copies, OfferedUpdate, Release, UpdateManager, UpdateSettings } from "./interface.ts";

const log = new Logger("installation/feed-manager");

const FEED_WITHIN_MS = 30_000;
/** A download that brings nothing for this long has failed. */
const SILENCE_MS = 60_000;
/** So has one that brings only crumbs: the next look for updates has come by then. */
const DOWNLOAD_WITHIN_MS = 2 * 60 * 60 * 1000;
/** No feed comes near it. */
const LONGEST_FEED = 1_000_000;
/** The part of an update's way that the download is; the rest is unpacking it. */
const DOWNLOAD_SHARE = 0.8;

const LOOPBACK = ["127.0.0.1", "[::1]", "localhost"];

interface ManagerParts {
  readonly settings: UpdateSettings;
  readonly version: string;
  /** The system and processor that this copy runs on, such as "linux-x64". */
  readonly platform: string;
  readonly copies: Copies;
  /** Where a package lies until it is unpacked. */
  readonly downloadFile: string;
  /** Starts the app again once this process has ended; answers whether that is arranged. */
  readonly startAgain: () => Promise<boolean>;
}

/** Keeps the copy up to date from a signed feed. Fails at its making when the settings name no source to trust. */
export class FeedManager implements UpdateManager {
  readonly #parts: ManagerParts;
  readonly #key: KeyObject;
  readonly #address: URL;
  #feed: Feed | undefined;

  constructor(parts: ManagerParts) {
    const { settings, platform } = parts;
    this.#parts = parts;
    this.#key = feedKeyOf(settings.key);
    this.#address = trusted(new URL(FEED_PATH + feedFile(platform, settings.channel), settings.server));
  }

  get waiting(): Release | undefined {
    const version = this.#parts.copies.waiting();
    return version === undefined ? undefined : { Version: version };
  }

  async checkForUpdates(): Promise<OfferedUpdate | undefined> {
    const { settings, platform, version, copies, downloadFile } = this.#parts;
    // A run that was cut off may have left one.
    await rm(downloadFile, { force: true });
    const feed = openFeed(await this.#readFeed(), this.#key);
    if (!(Date.now() < Date.parse(feed.end)))
      throw new CoreError({ kind: "OutdatedFeed", message: `the feed of ${feed.made} ended on ${feed.end}` });
    const isOurs = feed.channel === settings.channel && feed.platform === platform;
    const waiting = copies.waiting();
    const isOld = !isNewer(feed.version, version) || (waiting !== undefined && isNewer(waiting, feed.version));
    if (!isOurs || isOld || feed.version === copies.refused()) return undefined;
    this.#feed = feed;
    return {
      TargetFullRelease: { Version: feed.version },
      DeltasToTarget: feed.deltas.filter(({ from }) => from === version).map(() => ({ Version: feed.version })),
    };
  }

  async downloadUpdate({ TargetFullRelease }: OfferedUpdate, onProgress: (percent: number) => void): Promise<void> {
    const feed = this.#feed;
    if (feed?.version !== TargetFullRelease.Version) throw new Error("the feed has another version by now");
    const delta = feed.deltas.find(({ from }) => from === this.#parts.version);
    if (delta !== undefined) {
      try {
        return await this.#fetchAndLay(feed.version, delta, onProgress);
      } catch (error) {
        log.warn("the package of changes doesn't fit; the whole one is taken", { version: feed.version, error });
      }
    }
    await this.#fetchAndLay(feed.version, feed.full, onProgress);
  }

  async installAfterExit({ Version }: Release, restart: boolean): Promise<void> {
    await this.#parts.copies.putInForce(Version);
    if (restart && !(await this.#parts.startAgain())) throw new Error("the new version can't be started from here");
  }

  async #readFeed(): Promise<string> {
    let text = "";
    const decoder = new TextDecoder();
    for await (const piece of ask(this.#address, AbortSignal.timeout(FEED_WITHIN_MS))) {
      text += decoder.decode(piece, { stream: true });
      if (text.length > LONGEST_FEED) throw new Error("the feed is too long");
    }
    return text;
  }

  async #fetchAndLay(version: string, offered: FeedPackage, onProgress: (percent: number) => void): Promise<void> {
    const { downloadFile, copies } = this.#parts;
    let told = -1;
    const tell = (share: number): void => {
      const percent = Math.floor(share * 100);
      if (percent === told) return;
      told = percent;
      onProgress(percent);
    };
    try {
      await this.#fetch(offered, (share) => tell(share * DOWNLOAD_SHARE));
      await copies.lay(version, downloadFile, (share) => tell(DOWNLOAD_SHARE + share * (1 - DOWNLOAD_SHARE)));
    } finally {
      await rm(downloadFile, { force: true });
    }
  }

  /** Downloads a package; fails unless it has just the bytes that the feed names. */
  async #fetch({ file, size, sha256 }: FeedPackage, onShare: (share: number) => void): Promise<void> {
    const { downloadFile } = this.#parts;
    const silence = new AbortController();
    const timer = setTimeout(() => silence.abort(new Error("the download has stopped")), SILENCE_MS);
    const hash = createHash("sha256");
    let length = 0;
    await mkdir(dirname(downloadFile), { recursive: true });
    const target = await open(downloadFile, "w", 0o600);
    try {
      const address = trusted(new URL(file, this.#address));
      const signal = AbortSignal.any([silence.signal, AbortSignal.timeout(DOWNLOAD_WITHIN_MS)]);
      for await (const piece of ask(address, signal)) {
        timer.refresh();
        length += piece.length;
        if (length > size) break;
        hash.update(piece);
        await target.write(piece);
        onShare(length / size);
      }
    } finally {
      clearTimeout(timer);
      await target.close();
    }
    if (length !== size || hash.digest("hex") !== sha256) throw new Error(`${file} isn't what the feed names`);
  }
}

/**
 * Gives the answer's bytes as they come. `fetch` would end the whole process, by an error that nobody can catch, where a
 * server closes the connection while the last of them wait to be written.
 */
async function* ask(address: URL, signal: AbortSignal): AsyncGenerator<Uint8Array> {
  const { get } = address.protocol === "https:" ? https : http;
  const answer = await new Promise<http.IncomingMessage>((resolve, reject) => {
    get(address, { signal, agent: false }, resolve).on("error", reject);
  });
  if (answer.statusCode !== 200) {
    answer.destroy();
    throw new Error(`the update server answers with ${answer.statusCode}`);
  }
  try {
    yield* answer;
  } catch (error) {
    throw signal.aborted ? signal.reason : error;
  }
}

/** Passes addresses that nobody on the way can answer in the server's place. */
function trusted(address: URL): URL {
  if (address.protocol === "https:") return address;
  if (address.protocol === "http:" && LOOPBACK.includes(address.hostname)) return address;
  throw new Error(`updates come over https only, not from ${address.origin}`);
}
