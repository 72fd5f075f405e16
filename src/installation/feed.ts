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
  readonly platform: string;
  readonly version: string;
  readonly full: FeedPackage;
  /** Packages that hold only what has changed since the version `from`. */
  readonly deltas: readonly (FeedPackage & { readonly from: string })[];
}

/** The feed as it lies on the server: its text, and the signature of exactly that text. */
export interface SignedFeed {
  readonly feed: string;
  readonly signature: string;
}

/** The path of the feeds on the update server. */
export const FEED_PATH = "/talvero/feed/";

export const feedFile = (platform: string, channel: string): string => `${platform}-${channel}.json`;

export const feedKeyOf = (key: string): KeyObject =>
  createPublicKey({ key: Buffer.from(key, "base64"), format: "der", type: "spki" });

/** Reads a feed that its signature vouches for; fails for any other. */
export function openFeed(text: string, key: KeyObject): Feed {
  const { feed, signature } = JSON.parse(text) as SignedFeed;
  if (!verify(null, Buffer.from(feed), key, Buffer.from(signature, "base64")))
    throw new Error("the feed's signature is wrong");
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
