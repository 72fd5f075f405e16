import { CoreError } from "../../shared/core-error.ts";
import type { SignInWay } from "../../shared/core-port/account.ts";
import { record } from "../matrix-event.ts";
import { readContent, readSignedIn, readTokens } from "../session/answers.ts";
import { connect } from "../session/connection.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { Tokens } from "../session/renewal.ts";
import { homeserverError } from "../session/request-failure.ts";

/** Who signed in, and what signs the session's requests. */
export interface SignedIn {
  readonly userId: string;
  readonly deviceId: string;
  readonly tokens: Tokens;
}

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { linux: "Linux", darwin: "macOS", win32: "Windows" };

/** The device's name until the reader changes it. Everybody in an encrypted room can see it, so it tells little. */
const deviceName = (): string => `Talvero on ${SYSTEMS[process.platform] ?? process.platform}`;

/** How the homeserver at an address signs people in. */
export async function signInWayOf(baseUrl: string): Promise<SignInWay> {
  using connection = connect({ baseUrl });
  const client = await connection.client();
  try {
    await client.getAuthMetadata();
    return "Browser";
  } catch (error) {
    const failure = homeserverError(error);
    if (failure.mayPass && failure.status !== undefined) throw failure;
  }
  const { flows } = readContent(await connection.request("GET", "/login"));
  const isOffered = Array.isArray(flows) && flows.some((flow) => record(flow)?.type === "m.login.password");
  return isOffered ? "Password" : "None";
}

/** Signs in with a password; with a device id the session of that device goes on. */
export async function logIn(
  baseUrl: string,
  user: string,
  password: string,
  deviceId: string | undefined,
): Promise<SignedIn> {
  using connection = connect({ baseUrl });
  try {
    const answer = await connection.request("POST", "/login", {
      body: {
        type: "m.login.password",
        identifier: { type: "m.id.user", user },
        password,
        ...(deviceId === undefined ? { initial_device_display_name: deviceName() } : { device_id: deviceId }),
      },
    });
    return { ...readSignedIn(answer), tokens: readTokens(answer) };
  } catch (error) {
    throw loginFailure(error);
  }
}

function loginFailure(error: unknown): unknown {
  if (!(error instanceof HomeserverError) || error.mayPass) return error;
  // A homeserver answers so whether the name or the password is wrong.
  if (error.code === "M_FORBIDDEN") return new CoreError({ kind: "WrongPassword", message: error.message });
  return new CoreError({ kind: "LoginFailed", message: error.message });
}
