import { CoreError } from "../../shared/core-error.ts";
import { type Content, record, text } from "../matrix-event.ts";
import { HomeserverError } from "../session/homeserver-error.ts";

/** How the homeserver wants the account's owner to approve a request that it has refused so far. */
export type Approval =
  | { readonly kind: "Password"; readonly session: string | undefined }
  | { readonly kind: "AccountPage"; readonly session: string | undefined; readonly url: string };

/** Reads what a refused request asks for; nothing when it was refused for another reason. */
export function approvalOf(error: unknown): Approval | undefined {
  if (!(error instanceof HomeserverError) || error.status !== 401 || !error.body) return undefined;
  const { flows, params, session: given } = error.body;
  if (!Array.isArray(flows)) return undefined;
  const session = text(given);
  const ways = flows.map((flow) => record(flow)?.stages).filter(Array.isArray);
  const alone = (stage: string): boolean => ways.some((stages) => stages.length === 1 && stages[0] === stage);
  for (const stage of ["m.oauth", "org.matrix.cross_signing_reset"]) {
    const url = text(record(record(params)?.[stage])?.url);
    if (alone(stage) && url !== undefined) return { kind: "AccountPage", session, url };
  }
  return alone("m.login.password") ? { kind: "Password", session } : undefined;
}

/**
 * Makes a request that needs the account's password. `send` gets the approval to send along. Fails with the kind
 * "WrongPassword" when the homeserver does not take the password.
 */
export async function withPassword<Answer>(
  userId: string,
  password: string,
  session: string | undefined,
  send: (auth: Content) => Promise<Answer>,
): Promise<Answer> {
  try {
    return await send({
      type: "m.login.password",
      identifier: { type: "m.id.user", user: userId },
      password,
      ...(session === undefined ? {} : { session }),
    });
  } catch (error) {
    if (error instanceof HomeserverError && error.status === 401) {
      throw new CoreError({ kind: "WrongPassword", message: "the password is wrong" });
    }
    throw error;
  }
}
