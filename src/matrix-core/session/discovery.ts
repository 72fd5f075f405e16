import { setTimeout as sleep } from "node:timers/promises";
import { CoreError } from "../../shared/core-error.ts";
import { record, text } from "../matrix-event.ts";
import { waitLine } from "./homeserver-error.ts";
import { certificateFault, isBadCertificate, trustingFetch } from "./trusting-fetch.ts";

const TIMEOUT_MS = 20_000;
/** The same for a place where a homeserver may be, though nobody says so. */
const GUESS_MS = 5000;
/** So much later than a plain answer may an encrypted one come. */
const PLAIN_LEAD_MS = 3000;
const SERVER_NAME = /^(?:[a-z0-9](?:[a-z0-9.-]*[a-z0-9])?|\[[0-9a-f:.]+\])(?::\d{1,5})?$/i;
/** An address without a name, which no site speaks for. */
const NUMBERS = /^(?:[\d.]+|\[.*\])$/;

/**
 * The address of the homeserver that a reader names: by its own address, or by a server's name or that of its site
 * ("example.org", "https://example.org"). What the server's site says of its homeserver counts before the usual places. Where
 * none is found, the failure's message goes on after what every such failure is told with.
 */
export async function findHomeserver(named: string): Promise<string> {
  const name = named.trim();
  const isAddress = /^https?:\/\//i.test(name);
  const address = isAddress ? addressOf(name) : SERVER_NAME.test(name) ? `https://${name.toLowerCase()}` : undefined;
  if (address === undefined) throw invalidName();
  const { hostname, port } = new URL(address);

  let failure: unknown;
  if (isAddress || port !== "" || NUMBERS.test(hostname)) {
    try {
      return await encryptedOrNot(address);
    } catch (error) {
      failure = error;
    }
  }
  const announced = NUMBERS.test(hostname) ? undefined : await announcedAddress(hostname);
  if (announced !== undefined) return checkHomeserver(announced);
  if (failure && (port !== "" || NUMBERS.test(hostname))) throw failure;

  const guesses = [`matrix.${hostname}`, `${hostname}:8448`];
  const places = [
    failure ? Promise.reject(failure) : checkHomeserver(address),
    ...guesses.map((guess) => checkHomeserver(`https://${guess}`, GUESS_MS)),
  ];
  return Promise.any(places).catch(({ errors: [first] }: AggregateError) => {
    throw first instanceof CoreError && first.kind === "Discovery" ? notFound(hostname, ...guesses) : first;
  });
}

/** Where the server's own site says that its homeserver is; nothing when it says nothing. */
async function announcedAddress(name: string): Promise<string | undefined> {
  let answer: Response;
  try {
    answer = await trustingFetch(`https://${name}/.well-known/matrix/client`, {
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
  } catch {
    return undefined;
  }
  if (answer.status !== 200) return undefined;
  // Some sites answer everything with a page of theirs.
  const announced = record(record(await answer.json().catch(() => undefined))?.["m.homeserver"]);
  if (!announced) return undefined;
  const address = addressOf(text(announced.base_url) ?? "");
  if (address === undefined) throw notFound(name);
  return address;
}

/**
 * Gives an address at which there is a homeserver. One at home often has no certificate, and leaves whoever expects one
 * without an answer. Only the reader can say that they trust the way there.
 */
async function encryptedOrNot(address: string): Promise<string> {
  if (!address.startsWith("https:")) return checkHomeserver(address);
  const plainly = address.replace("https:", "http:");
  const encrypted = checkHomeserver(address);
  const isPlain = checkHomeserver(plainly, GUESS_MS).then(
    () => true,
    () => false,
  );
  const patience = isPlain.then((is) => (is ? sleep(PLAIN_LEAD_MS, undefined) : encrypted));
  const found = await Promise.race([encrypted, patience]).catch(async (error: unknown) => {
    if (!(await isPlain)) throw error;
  });
  if (found !== undefined) return found;
  encrypted.catch(() => undefined);
  throw new CoreError({ kind: "Unencrypted", message: `To use it all the same, write "${plainly}".` });
}

async function checkHomeserver(address: string, limitMs = TIMEOUT_MS): Promise<string> {
  let answer: Response;
  try {
    answer = await trustingFetch(`${address}/_matrix/client/versions`, { signal: AbortSignal.timeout(limitMs) });
  } catch (error) {
    const { host } = new URL(address);
    if (record(record(error)?.cause)?.code === "ENOTFOUND") throw notFound(host);
    if (isBadCertificate(error)) {
      const message = `The certificate of ${host} ${await certificateFault(address, error)}.`;
      throw new CoreError({ kind: "Certificate", message });
    }
    throw new CoreError({ kind: "Network", message: "the homeserver could not be reached" });
  }
  if (answer.status >= 500) throw new CoreError({ kind: "Server", message: "the homeserver failed" });
  if (answer.status === 429) throw new CoreError({ kind: "RateLimited", message: waitLine() });
  const versions = record(await answer.json().catch(() => undefined))?.versions;
  if (!answer.ok || !Array.isArray(versions)) throw notFound(new URL(address).host);
  return address;
}

/** The address without a slash at its end; nothing for one that is no web address. */
function addressOf(written: string): string | undefined {
  const url = URL.parse(written);
  if (!url || (url.protocol !== "https:" && url.protocol !== "http:") || url.username || url.password) return undefined;
  return `${url.origin}${url.pathname}`.replace(/\/+$/, "");
}

const invalidName = (): CoreError =>
  new CoreError({ kind: "InvalidServerName", message: "this is neither a server name nor a homeserver's address" });

const notFound = (...places: readonly string[]): CoreError =>
  new CoreError({ kind: "Discovery", message: `Talvero asked ${places.join(", ")}.` });
