import { isIPv6 } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { CoreError } from "../../shared/core-error.ts";
import { record, text } from "../matrix-event.ts";
import { roomAddressOf } from "../rooms/address.ts";
import { waitLine } from "../session/homeserver-error.ts";
import { certificateFault, isBadCertificate, trustingFetch } from "../session/trusting-fetch.ts";

const TIMEOUT_MS = 20_000;
/** How long a place may take to answer where a homeserver may be, though nobody says so. */
const GUESS_MS = 5000;
/** So much later than a plain answer may an encrypted one come. */
const PLAIN_LEAD_MS = 3000;
const HOST = /^(?:[a-z0-9-]{1,63}(?:\.[a-z0-9-]{1,63})*|\[[0-9a-f:.]+\])$/;
/** An address without a name, which no site speaks for. */
const NUMBERS = /^(?:[\d.]+|\[.*\])$/;
const VERSIONS = "/_matrix/client/versions";

/**
 * The address of the homeserver that a reader names: by its own address, or by a server's name or that of its site
 * ("example.org", "https://example.org"). What the server's site says of its homeserver counts before the usual places. Where
 * none is found, the failure's message goes on after what every such failure is told with.
 */
export async function findHomeserver(named: string): Promise<string> {
  const { address, hasScheme } = typedAddress(named);
  const { host, hostname, port, pathname } = new URL(address);
  const name = hostname.replace(/^www\./, "");
  const isOnlyThere = port !== "" || NUMBERS.test(hostname);
  const isExact = hasScheme || isOnlyThere;

  const there = isExact ? encryptedOrNot(address) : checkHomeserver(address);
  const site = NUMBERS.test(hostname) ? undefined : announcedAddress(name);
  // The one that isn't waited for may fail too.
  for (const asked of [there, site]) asked?.catch(() => undefined);
  const found = isExact ? await there.catch(() => undefined) : undefined;
  if (found !== undefined) return found;
  const announced = await site;
  if (announced?.startsWith("http:")) return encryptedOrNot(announced.replace("http:", "https:"));
  if (announced !== undefined) return checkHomeserver(announced);
  if (isOnlyThere) return there;

  const usual = [name, ...(name.startsWith("matrix.") ? [] : [`matrix.${name}`]), `${name}:8448`];
  const guesses = usual.filter((guess) => guess !== host || pathname !== "/");
  const places = [there, ...guesses.map((guess) => checkHomeserver(`https://${guess}`, GUESS_MS))];
  return Promise.any(places).catch(({ errors: [first] }: AggregateError) => {
    const isNowhere = first instanceof CoreError && (first.kind === "Discovery" || first.kind === "Network");
    throw isNowhere ? missed(first.kind, host, ...guesses) : first;
  });
}

/**
 * What people write in place of a server's name: their own name there, a person's link, an address with a slip in it.
 */
function typedAddress(named: string): { readonly address: string; readonly hasScheme: boolean } {
  const written = named
    .trim()
    .replace(/\s*([.:/@])\s*/g, "$1")
    .replace(/[.,;]+$/, "");
  if (isRoom(written)) throw new CoreError({ kind: "RoomAddress", message: "this is a room's address" });
  const person = written.replace(/^https?:\/\/matrix\.to\/#\/(?:@|%40)/i, "@").replace(/%3A/gi, ":");
  const [, server = written] = /^@[^:@/]+[:@]([^/?]+)/.exec(person) ?? /^[^:@/]+@([^@/]+)$/.exec(person) ?? [];
  const name = server.replace(/^https?(?::\/*|\/+)/i, "");
  const scheme = /^http(?::|\/)/i.test(server) ? "http" : "https";
  const address = name.includes("://") ? undefined : addressOf(`${scheme}://${isIPv6(name) ? `[${name}]` : name}`);
  if (address === undefined || !HOST.test(new URL(address).hostname)) throw invalidName();
  return { address: address.replace(/\/(?:_matrix|\.well-known)\/.*$/, ""), hasScheme: name !== server };
}

function isRoom(written: string): boolean {
  try {
    roomAddressOf(written);
    return true;
  } catch {
    return false;
  }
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
  if (address === undefined) throw missed("Discovery", name);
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
    (at) => at.startsWith("http:"),
    () => false,
  );
  const patience = isPlain.then((is) => (is ? sleep(PLAIN_LEAD_MS, undefined) : encrypted));
  const found = await Promise.race([encrypted, patience]).catch(async (error: unknown) => {
    // Whoever stands on the way can show a bad certificate, and is not to be trusted with less.
    if ((error instanceof CoreError && error.kind === "Certificate") || !(await isPlain)) throw error;
  });
  if (found !== undefined) return found;
  encrypted.catch(() => undefined);
  throw unencrypted(plainly);
}

/** Gives where the homeserver is that answers at an address: what is written there would not follow it elsewhere. */
async function checkHomeserver(address: string, limitMs = TIMEOUT_MS): Promise<string> {
  const { host } = new URL(address);
  let answer: Response;
  try {
    answer = await trustingFetch(`${address}${VERSIONS}`, { signal: AbortSignal.timeout(limitMs) });
  } catch (error) {
    if (record(record(error)?.cause)?.code === "ENOTFOUND") throw missed("Discovery", host);
    if (isBadCertificate(error)) {
      const message = `The certificate of ${host} ${await certificateFault(address, error)}.`;
      throw new CoreError({ kind: "Certificate", message });
    }
    throw missed("Network", host);
  }
  if (answer.status >= 500) throw new CoreError({ kind: "Server", message: "the homeserver failed" });
  if (answer.status === 429) throw new CoreError({ kind: "RateLimited", message: waitLine() });
  const versions = record(await answer.json().catch(() => undefined))?.versions;
  if (!answer.ok || !Array.isArray(versions)) throw missed("Discovery", host);
  const place = answer.redirected && answer.url.endsWith(VERSIONS) ? answer.url.slice(0, -VERSIONS.length) : address;
  if (address.startsWith("https:") && place.startsWith("http:")) throw unencrypted(place);
  return place;
}

/** The address without a slash at its end; nothing for one that is no web address. */
function addressOf(written: string): string | undefined {
  const url = URL.parse(written);
  if (!url || (url.protocol !== "https:" && url.protocol !== "http:") || url.username || url.password) return undefined;
  return `${url.origin}${url.pathname}`.replace(/\/+$/, "");
}

const invalidName = (): CoreError =>
  new CoreError({ kind: "InvalidServerName", message: "this is neither a server name nor a homeserver's address" });

const unencrypted = (address: string): CoreError =>
  new CoreError({ kind: "Unencrypted", message: `To use it all the same, write "${address}".` });

/** No homeserver answers ("Discovery"), or nobody does ("Network"). */
const missed = (kind: string, ...places: readonly string[]): CoreError =>
  new CoreError({ kind, message: `Talvero asked ${places.join(", ")}.` });
