import type { KeysQueryRequest } from "@matrix-org/matrix-sdk-crypto-wasm";
import type { Verification } from "../../shared/core-port/people.ts";
import { record } from "../matrix-event.ts";
import { serverOf } from "../rooms/links.ts";
import { UnreadableError } from "../sending/send-failure.ts";
import type { Connection } from "../session/connection.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { homeserverError, isRequestFailure } from "../session/request-failure.ts";
import type { SdkCrypto } from "../session/sdk-crypto.ts";
import { getsKeys, signerOf } from "./verification-of.ts";

/** So long the homeserver waits for another one. The message is to say that it does so, and not that it is silent itself. */
const OTHERS_MS = 5000;
/** Of so many people somebody can read. */
const MOST_UNREACHED = 20;

const wasm = () => import("@matrix-org/matrix-sdk-crypto-wasm");

/** Asks for people's identities and devices, whatever is known of them. */
export async function askForDevices(
  { olmMachine, outgoingRequestProcessor }: SdkCrypto,
  people: readonly string[],
): Promise<void> {
  const { UserId } = await wasm();
  const question = olmMachine.queryKeysForUsers(people.map((person) => new UserId(person)));
  await outgoingRequestProcessor.makeOutgoingRequest(question);
}

/**
 * Asks once more for people of whom no device is known, where the homeserver has not told them. The library goes on without
 * an answer, and writes for nobody.
 */
export async function learnStrangers(
  { olmMachine, outgoingRequestProcessor }: SdkCrypto,
  people: ReadonlySet<string>,
): Promise<void> {
  const { KeysQueryRequest, UserId } = await wasm();
  const isForStranger = async ({ body }: KeysQueryRequest): Promise<boolean> => {
    for (const person of Object.keys(JSON.parse(body).device_keys)) {
      const known = people.has(person) && (await olmMachine.getUserDevices(new UserId(person))).devices();
      if (known && known.length === 0) return true;
    }
    return false;
  };
  try {
    for (const question of await olmMachine.outgoingRequests()) {
      if (!(question instanceof KeysQueryRequest) || !(await isForStranger(question))) continue;
      await outgoingRequestProcessor.makeOutgoingRequest(question);
    }
  } catch (error) {
    // What is refused for good must not keep the message from those whose devices are known.
    if (!isRequestFailure(error) || homeserverError(error).mayPass) throw error;
  }
}

/**
 * Gives whether one of the people whom a message is for has a device. Fails where none of them could ever read it: their
 * homeservers don't answer, or all their devices are kept from its key. It goes out once that is over.
 */
export async function hasReaders(
  crypto: SdkCrypto,
  connection: Pick<Connection, "request">,
  userId: string,
  people: readonly string[],
): Promise<boolean> {
  if (people.length === 0 || people.length > MOST_UNREACHED) return true;
  const { UserId } = await wasm();
  const { olmMachine, outgoingRequestsManager } = crypto;
  const signers = new Set<Verification>();
  let hasStrangers = false;
  for (const person of people) {
    const devices = (await olmMachine.getUserDevices(new UserId(person))).devices();
    const signer = await signerOf(crypto, person, userId);
    if (devices.some((device) => getsKeys(signer, device))) return true;
    if (devices.length === 0) hasStrangers = true;
    else signers.add(signer);
  }
  if (!hasStrangers) {
    const kind = signers.has("Changed") ? "TheirIdentityChanged" : "TheirDeviceUnverified";
    throw new UnreadableError({ kind, message: "nobody whom it is for could read it" });
  }
  const users = () => people.map((person) => new UserId(person));
  await olmMachine.updateTrackedUsers(users());
  // The library's own question, which it would ask next, goes beside this one. A server that failed it asks no more for a while.
  outgoingRequestsManager.doProcessOutgoingRequests().catch(() => undefined);
  const { id, type, body } = olmMachine.queryKeysForUsers(users());
  // Homeservers look for the time in either place.
  const question = { query: { timeout: OTHERS_MS }, body: { ...JSON.parse(body), timeout: OTHERS_MS } };
  const answer = await connection.request("POST", "/keys/query", question);
  const failures = record(record(answer)?.failures) ?? {};
  const servers = [...new Set(people.map(serverOf))];
  if (servers.every((server) => server in failures)) {
    throw new HomeserverError({ kind: "OtherServer", message: `${servers.join(", ")} doesn't answer` });
  }
  await olmMachine.markRequestAsSent(id, type, JSON.stringify(answer));
  return false;
}
