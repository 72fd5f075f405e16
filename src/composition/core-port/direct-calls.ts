import type { Calls } from "../../common/core/core.ts";
import { REQUESTS, type RequestArgs, type RequestName, type Requests } from "../../shared/core-port/requests.ts";
import { pageRecord } from "./page-record.ts";
import type { PortClient } from "./port-client.ts";

/** Every request of the core port as a call of the page, usable apart from the others. */
export function directCalls(client: PortClient): Calls<Requests> {
  const callOf =
    <Name extends RequestName>(method: Name) =>
    async (...args: RequestArgs<Name>) =>
      pageRecord(await client.request(method, ...args));
  const names = Object.keys(REQUESTS) as RequestName[];
  return Object.fromEntries(names.map((method) => [method, callOf(method)])) as unknown as Calls<Requests>;
}
