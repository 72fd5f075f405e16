import { createPublicKey, type KeyObject, verify } from "node:crypto";

export interface FeedPackage {
  /** The file's name beside the feed. */
  readonly file: string;
  readonly size: number;
  readonly sha256: string;
}

/** What the newest version of one channel and platform is, and where its packages lie. */
export interface Feed {
  readonly channel: string;
  /** When it was signed, and from when on it is too old to be believed, as ISO times. */
  readonly made: string;
  readonly end: string;
  readonly platform: string;
  readonly version: string;
  readonly full: FeedPackage;
  /** Packages that hold only what has changed since the version `from`. */
  readonly deltas: readonly (FeedPackage & { readonly from: string })[];
}

/** A key that follows another, as `feedKeyOf` reads it, with the other's signature of `keyWords`. */
interface NextKey {
  readonly key: string;
  readonly signature: string;
}

/** The feed as it lies on the server: its text, and the signature of exactly that text by the last of its keys. */
export interface SignedFeed {
  readonly feed: string;
  readonly signature: string;
  /** The keys since the first, each vouched for by the one before: a copy that knows any of them finds the last. */
  readonly keys?: readonly NextKey[];
}

/** So long a feed is believed: whoever keeps newer ones from a copy can hold it back no longer unnoticed. */
export const FEED_LASTS_MS = 14 * 24 * 60 * 60 * 1000;

/** The path of the feeds on the update server. */
export const FEED_PATH = "/talvero/feed/";

export const feedFile = (platform: string, channel: string): string => `${platform}-${channel}.json`;

export const feedKeyOf = (key: string): KeyObject =>
  createPublicKey({ key: Buffer.from(key, "base64"), format: "der", type: "spki" });

/** The text that a key signs to name the one that follows it. */
export const keyWords = (key: string): string => `the next key of Talvero's feed is ${key}`;

const vouches = (key: KeyObject, text: string, signature: string): boolean =>
  verify(null, Buffer.from(text), key, Buffer.from(signature, "base64"));

/** Reads a feed that a key, or one that follows it, vouches for; fails for any other. */
export function openFeed(text: string, key: KeyObject): Feed {
  const { feed, signature, keys = [] } = JSON.parse(text) as SignedFeed;
  const last = keys.reduce(
    (known, next) => (vouches(known, keyWords(next.key), next.signature) ? feedKeyOf(next.key) : known),
    key,
  );
  if (!vouches(last, feed, signature)) throw new Error("the feed's signature is wrong");
  return JSON.parse(feed) as Feed;
}

const VERSION = /^\d{1,9}(\.\d{1,9}){2}$/;

/** Whether a version is newer than another. What doesn't read as a version is newer than nothing. */
export function isNewer(version: string, than: string): boolean {
  if (!VERSION.test(version)) return false;
  const [parts, others] = [version, than].map((each) => each.split(".").map(Number));
  const differing = parts?.findIndex((part, at) => part !== others?.[at]) ?? -1;
  return differing >= 0 && (parts?.[differing] ?? 0) > (others?.[differing] ?? 0);
}
