import { CoreError } from "../../shared/core-error.ts";
import { record, text } from "../matrix-event.ts";
import { waitLine } from "./homeserver-error.ts";

const TIMEOUT_MS = 20_000;
const SERVER_NAME = /^(?:[a-z0-9](?:[a-z0-9.-]*[a-z0-9])?|\[[0-9a-f:.]+\])(?::\d{1,5})?$/i;

/**
 * The address of the homeserver that a reader names: a server's name ("example.org"), whose own word on its homeserver
 * is asked for, or the homeserver's address itself.
 */
export async function findHomeserver(named: string): Promise<string> {
  const name = named.trim();
  if (/^https?:\/\//i.test(name)) {
    const address = addressOf(name);
    if (address === undefined) throw invalidName();
    await checkHomeserver(address);
    return address;
  }
  if (!SERVER_NAME.test(name)) throw invalidName();
  const address = (await announcedAddress(name)) ?? `https://${name.toLowerCase()}`;
  await checkHomeserver(address);
  return address;
}

/** Where the server's own site says that its homeserver is; nothing when it says nothing. */
async function announcedAddress(name: string): Promise<string | undefined> {
  let answer: Response;
  try {
    answer = await fetch(`https://${name}/.well-known/matrix/client`, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  } catch {
    return undefined;
  }
  if (answer.status !== 200) return undefined;
  const announced = record(record(await answer.json().catch(() => undefined))?.["m.homeserver"]);
  const address = addressOf(text(announced?.base_url) ?? "");
  if (address === undefined) throw notFound(name);
  return address;
}

async function checkHomeserver(address: string): Promise<void> {
  let answer: Response;
  try {
    answer = await fetch(`${address}/_matrix/client/versions`, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  } catch (error) {
    if (causeOf(error) === "ENOTFOUND") throw notFound(address);
    throw new CoreError({ kind: "Network", message: "the homeserver could not be reached" });
  }
  if (answer.status >= 500) throw new CoreError({ kind: "Server", message: "the homeserver failed" });
  if (answer.status === 429) throw new CoreError({ kind: "RateLimited", message: waitLine() });
  const versions = record(await answer.json().catch(() => undefined))?.versions;
  if (!answer.ok || !Array.isArray(versions)) throw notFound(address);
}

/** The address without a slash at its end; nothing for one that is no web address. */
function addressOf(written: string): string | undefined {
  const url = URL.parse(written);
  if (!url || (url.protocol !== "https:" && url.protocol !== "http:") || url.username || url.password) return undefined;
  return `${url.origin}${url.pathname}`.replace(/\/+$/, "");
}

const causeOf = (error: unknown): unknown => record(record(error)?.cause)?.code;

const invalidName = (): CoreError =>
  new CoreError({ kind: "InvalidServerName", message: "this is neither a server name nor a homeserver's address" });

const notFound = (name: string): CoreError =>
  new CoreError({ kind: "Discovery", message: `no homeserver was found under ${name}` });
