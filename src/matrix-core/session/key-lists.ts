import { type Content, record, text } from "../matrix-event.ts";
import { pathOf } from "./request-nature.ts";
import { isUserId } from "./user-ids.ts";

/** Requests that are answered with the keys of many people at once. */
const KEY_LISTS = /\/keys\/(?:query|claim)$/;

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

/** Whom a question for devices is about. */
const askedIn = (question: unknown): readonly string[] =>
  Object.keys(record(record(JSON.parse(text(question) ?? "{}"))?.device_keys) ?? {});

/**
 * Names whoever was asked about, but for those whose own homeserver failed. One that doesn't know a person leaves them out, and
 * the library would ask for them again at once, without an end.
 */
function withAll(lists: Content, asked: readonly string[]): Content {
  const [devices, failures] = [record(lists.device_keys) ?? {}, record(lists.failures) ?? {}];
  const isUnknown = (person: string): boolean =>
    !Object.hasOwn(devices, person) && !Object.hasOwn(failures, person.slice(person.indexOf(":") + 1));
  const unknown = asked.filter(isUnknown).map((person) => [person, {}]);
  return unknown.length === 0 ? lists : { ...lists, device_keys: { ...devices, ...Object.fromEntries(unknown) } };
}

/**
 * An answer with people's keys, without what the encryption library can't read. It refuses a whole answer for one odd part,
 * and each person's own homeserver writes theirs: any of them could keep the reader from writing to all the others.
 */
export function readableKeys(answer: string, asked: readonly string[] = []): string {
  let told: unknown;
  try {
    told = JSON.parse(answer);
  } catch {
    return answer;
  }
  const lists = entriesOf(told, (name, list) => LISTS.get(name)?.(list) ?? list);
  const readable = JSON.stringify(lists ? withAll(lists, asked) : told);
  // What fits stays as it was signed.
  return readable === JSON.stringify(told) ? answer : readable;
}

/** Requests by `send`, whose answers the encryption library can read. */
export const withReadableKeys =
  (send: typeof fetch): typeof fetch =>
  async (resource, init) => {
    const answer = await send(resource, init);
    if (!answer.ok || !KEY_LISTS.test(pathOf(resource))) return answer;
    const asked = pathOf(resource).endsWith("/query") ? askedIn(init?.body) : [];
    return new Response(readableKeys(await answer.text(), asked), answer);
  };
