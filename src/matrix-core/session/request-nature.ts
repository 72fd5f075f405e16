export type Nature =
  /** Brings or takes what may be long, or waits for news: it may take any time, and whoever makes it sets a limit. */
  | "Long"
  /** Only asks, which can be done again. */
  | "Question"
  /** May be made although its answer is late. */
  | "Change"
  /**
   * The encryption layer's, which tries again by itself: after up to 16 seconds, wherever the network is by then, and one
   * after the other.
   */
  | "Encryption";

const LONG = /\/(sync|media\/v3\/upload|media\/(v3\/)?(download|thumbnail)\/.*)$/;
const ENCRYPTION = /\/v3\/(keys\/(?!device_signing)|sendToDevice\/)/;

/** The steps of verifications. The first one to a person is a message, which the library names by letters and digits alone. */
export const VERIFICATION_STEP =
  /\/(sendToDevice\/m\.key\.verification\.|send\/(m\.key\.verification\.|m\.room\.message\/[A-Za-z0-9]{32}$))/;

/** Questions that are too long for an address. They are much work for the homeserver, or for others that it asks. */
const ASKED_BY_POST = /\/(search|publicRooms)$/;

/** What is done once however often it is sent: what goes out under a name of its own, and a join. */
const DONE_ONCE = /\/(rooms\/[^/]+\/(send|redact)\/[^/]+\/[^/]+|join\/[^/]+)$/;

export const pathOf = (resource: Parameters<typeof fetch>[0]): string => new URL(String(resource)).pathname;

/** What a request is like, which decides for how long its answer is awaited. */
export function natureOf(path: string, method: string | undefined): Nature {
  if (LONG.test(path)) return "Long";
  if (ENCRYPTION.test(path) || VERIFICATION_STEP.test(path)) return "Encryption";
  return method === "GET" || ASKED_BY_POST.test(path) ? "Question" : "Change";
}

/** Whether a request can be made once more beside itself. */
export const isRepeatable = (path: string, nature: Nature): boolean =>
  nature === "Encryption" || DONE_ONCE.test(path) || (nature === "Question" && !ASKED_BY_POST.test(path));
