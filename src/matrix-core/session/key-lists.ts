import { type Content, record, text } from "../matrix-event.ts";
import { isUserId } from "./user-ids.ts";

/** Requests that are answered with the keys of many people at once. */
export const KEY_LISTS = /\/keys\/(?:query|claim)$/;

type Reader = (value: unknown) => unknown;

/** The entries of a record as `read` gives them, without those for which it gives nothing. */
function entriesOf(value: unknown, read: (id: string, value: unknown) => unknown): Content | undefined {
  const entries =
    record(value) && Object.entries(value as Content).map(([id, inner]) => [id, read(id, inner)] as const);
  return entries && Object.fromEntries(entries.filter(([, inner]) => inner !== undefined));
}

const ofPeople =
  (read: Reader): Reader =>
  (people) =>
    entriesOf(people, (id, keys) => (isUserId(id) ? read(keys) : undefined)) ?? {};

/** A key that is used once goes by its kind and its name. */
const oneTimeKeys: Reader = (keys) => entriesOf(keys, (id, key) => (/^[^:]+:./.test(id) ? key : undefined));

const LISTS: ReadonlyMap<string, Reader> = new Map([
  // Whoever isn't named would be asked about again before each message.
  ["device_keys", ofPeople((devices) => record(devices) ?? {})],
  ["master_keys", ofPeople(record)],
  ["self_signing_keys", ofPeople(record)],
  ["user_signing_keys", ofPeople(record)],
  ["one_time_keys", ofPeople((devices) => entriesOf(devices, (_, keys) => oneTimeKeys(keys)))],
  ["failures", (servers) => record(servers) ?? {}],
]);

/**
 * An answer with people's keys, without what the encryption library can't read. It refuses a whole answer for one odd part,
 * and each person's own homeserver writes theirs: any of them could keep the reader from writing to all the others.
 */
export function readableKeys(answer: string): string {
  let told: unknown;
  try {
    told = JSON.parse(answer);
  } catch {
    return answer;
  }
  const readable = JSON.stringify(entriesOf(told, (name, list) => LISTS.get(name)?.(list) ?? list) ?? told);
  // What fits stays as it was signed.
  return readable === JSON.stringify(told) ? answer : readable;
}

/**
 * A new device's first keys in two parts: those to write to it with, and what tells others of it. Homeservers take in the
 * second one first where they come together. Whoever asks in between has nothing to write with, and asks no more for long.
 */
export function firstKeys(upload: unknown): readonly [keys: string, device: string] | undefined {
  const { device_keys, ...keys } = JSON.parse(text(upload) ?? "{}");
  if (!device_keys || !keys.one_time_keys) return undefined;
  return [JSON.stringify(keys), JSON.stringify({ device_keys })];
}

const oneTimeKeysIn = (upload: string): readonly string[] =>
  Object.keys(record(JSON.parse(upload).one_time_keys) ?? {});

/**
 * Has each one-time key of a device go up once. Where the answer to an upload is lost, the homeserver may have its keys, and may
 * have given one away: coming again, it would be given to a second device, and what one of the two writes could not be read. So
 * the upload goes on without them. Its answer tells how many there are, and new ones make up for those that never arrived.
 */
export class OneTimeKeys {
  /** Those that the homeserver may have. */
  readonly #sent = new Set<string>();

  /** An earlier run may have sent these. */
  mayBeSent(upload: string): void {
    for (const key of oneTimeKeysIn(upload)) this.#sent.add(key);
  }

  /** What may go up of an upload now. */
  take(upload: string): string {
    if (oneTimeKeysIn(upload).some((key) => this.#sent.has(key))) {
      return JSON.stringify({ ...JSON.parse(upload), one_time_keys: {} });
    }
    this.mayBeSent(upload);
    return upload;
  }

  /** The homeserver said that it took nothing of it. */
  refused(upload: string): void {
    for (const key of oneTimeKeysIn(upload)) this.#sent.delete(key);
  }
}
