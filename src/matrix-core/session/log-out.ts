import type { ResumeWay } from "../../shared/core-port/account.ts";
import { pause } from "../pause.ts";
import type { Connection } from "./connection.ts";

const LIMIT_MS = 10_000;

/** Ends the connection's session on the homeserver. Fails when that does not confirm it in time. */
export async function logOutOn(connection: Connection, way: ResumeWay): Promise<void> {
  const logOut = async (): Promise<void> => {
    if (way === "Browser") await (await connection.client()).http.revokeOAuthTokens();
    else await connection.request("POST", "/logout", { body: {} });
  };
  const limit = new AbortController();
  const late = pause(LIMIT_MS, limit.signal).then(() => {
    throw new Error("the homeserver did not answer in time");
  });
  try {
    await Promise.race([logOut(), late]);
  } finally {
    limit.abort();
  }
}
