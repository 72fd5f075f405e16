import type { ResumeWay } from "../../shared/core-port/account.ts";
import { within } from "../../shared/within.ts";
import type { Connection } from "../session/connection.ts";

/** The reader sees the sign-out run all this time. */
const LIMIT_MS = 4000;

/** Ends the connection's session on the homeserver. Fails when that does not confirm it in time. */
export async function logOutOn(connection: Connection, way: ResumeWay): Promise<void> {
  const logOut = async (): Promise<void> => {
    if (way === "Browser") await connection.revoke();
    else await connection.request("POST", "/logout", { body: {} });
  };
  if (!(await within(LIMIT_MS, logOut()))) throw new Error("the homeserver did not answer in time");
}
