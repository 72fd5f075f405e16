import { CoreError } from "../../shared/core-error.ts";
import { REQUESTS, type RequestName } from "../../shared/core-port/requests.ts";

/**
 * Fills an object up with the operations that this core has not learnt yet. Each fails with the kind "Failed" and says
 * so. The lists of their names stand where the objects are put together; nothing else in the core is a stand-in.
 */
export function notYet<const Names extends readonly string[]>(names: Names): Record<Names[number], () => never> {
  const operations = names.map((name) => {
    const fail = (): never => {
      throw new CoreError({ kind: "Failed", message: `this core cannot do ${name} yet` });
    };
    return [name, answersAtOnce(name) ? fail : async () => fail()];
  });
  return Object.fromEntries(operations);
}

function answersAtOnce(name: string): boolean {
  const route = name in REQUESTS ? REQUESTS[name as RequestName] : "";
  return route.endsWith("at once") || name.startsWith("follow") || name === "openRoomFiles";
}
