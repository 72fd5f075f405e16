/** Signs the feed of an update server's folder. */
import { createPublicKey, type KeyObject, sign } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { FEED_LASTS_MS, type Feed, feedKeyOf, keyWords, openFeed, type SignedFeed } from "../src/installation/feed.ts";

/** The private key that signs, and the one that did until now, while copies are to learn of a new key. */
export interface FeedKeys {
  readonly key: KeyObject;
  readonly before?: KeyObject | undefined;
}

export const publicKeyOf = (key: KeyObject): string =>
  createPublicKey(key).export({ format: "der", type: "spki" }).toString("base64");

/** The feed that a file holds; none before the first. */
export const feedIn = (file: string, { key, before = key }: FeedKeys): Feed | undefined =>
  existsSync(file) ? openFeed(readFileSync(file, "utf8"), createPublicKey(before)) : undefined;

/** Writes a feed that is believed for two weeks from now. */
export function writeFeed(file: string, feed: Omit<Feed, "made" | "end">, { key, before }: FeedKeys): void {
  const signedBy = (text: string, by: KeyObject): string => sign(null, Buffer.from(text), by).toString("base64");
  const known = existsSync(file) ? ((JSON.parse(readFileSync(file, "utf8")) as SignedFeed).keys ?? []) : [];
  const own = publicKeyOf(key);
  const isNew = before !== undefined && known.every((each) => each.key !== own);
  const keys = isNew ? [...known, { key: own, signature: signedBy(keyWords(own), before) }] : known;
  const [made, end] = [0, FEED_LASTS_MS].map((later) => new Date(Date.now() + later).toISOString());
  const text = JSON.stringify({ ...feed, made, end });
  const signed = JSON.stringify({ feed: text, signature: signedBy(text, key), keys } satisfies SignedFeed);
  // A copy that knows any of the keys must find this one: after a wrong one it would never update itself again. And a key
  // that has been followed by another vouches for nothing any more.
  for (const each of [createPublicKey(before ?? key), ...keys.map((next) => feedKeyOf(next.key))])
    openFeed(signed, each);
  writeFileSync(file, signed);
}
