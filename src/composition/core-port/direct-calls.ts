import type { Calls } from "../../common/core/core.ts";
import { REQUESTS, type RequestArgs, type RequestName, type Requests } from "../../shared/core-port/requests.ts";
import { pageRecord } from "./page-record.ts";
import type { PortClient } from "./port-client.ts";

/** How many arguments a request can have. It is told apart only for the requests that may be called with fewer. */
type Count<Name extends RequestName> = Required<RequestArgs<Name>>["length"];
type WithOptional = {
  [Name in RequestName]: [RequestArgs<Name>["length"]] extends [Count<Name>]
    ? [Count<Name>] extends [RequestArgs<Name>["length"]]
      ? never
      : Name
    : Name;
}[RequestName];

/** The core host finds every argument at its place, so an absent one at the end is sent too. */
const ARGUMENT_COUNTS: { readonly [Name in WithOptional]: Count<Name> } = {
  ban: 3,
  completions: 4,
  createChannel: 4,
  createGroup: 3,
  finishIdentityReset: 1,
  inboxMentions: 1,
  kick: 3,
  knownPeople: 2,
  muteUntil: 2,
  peopleToAdd: 1,
  personCard: 2,
  revokeInvitation: 3,
  searchDirectory: 2,
  searchPeople: 2,
  sendFiles: 4,
  sendGif: 3,
  sendMarkdown: 3,
  setCustomStatus: 2,
  setRoomMode: 2,
  setRoomNickname: 2,
  signOutDevice: 2,
  unban: 3,
};

/** Every request of the core port as a call of the page, usable apart from the others. */
export function directCalls(client: PortClient): Calls<Requests> {
  const counts: Partial<Record<string, number>> = ARGUMENT_COUNTS;
  const callOf =
    (method: RequestName) =>
    async (...args: unknown[]): Promise<unknown> => {
      const length = Math.max(args.length, counts[method] ?? 0);
      const whole = Array.from({ length }, (_, index) => args[index]);
      return pageRecord(await client.request(method, ...(whole as RequestArgs<typeof method>)));
    };
  const names = Object.keys(REQUESTS) as RequestName[];
  return Object.fromEntries(names.map((method) => [method, callOf(method)])) as unknown as Calls<Requests>;
}
