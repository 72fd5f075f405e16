import { Logger } from "../../shared/log.ts";
import { type Content, record, text } from "../matrix-event.ts";
import { whereRefused } from "../session/homeserver-error.ts";
import { sdk } from "../session/sdk.ts";
import type { SessionContext, WritingContext } from "../session/session-context.ts";
import { askAgain } from "../session/wait-after.ts";
import { changeAccountData, takeOwnAccountData } from "../sync/own-step.ts";

const log = new Logger("matrix-core/crypto/secret-storage");

/** In the order in which the identity's keys are handed over. */
export const IDENTITY_SECRETS = [
  "m.cross_signing.master",
  "m.cross_signing.self_signing",
  "m.cross_signing.user_signing",
] as const;
export const BACKUP_SECRET = "m.megolm_backup.v1";
export const SECRETS = [...IDENTITY_SECRETS, BACKUP_SECRET] as const;
/** Names the recovery key in use. */
export const DEFAULT_KEY = "m.secret_storage.default_key";
/** Says how a recovery key is known again. */
export const descriptionOf = (keyId: string): string => `m.secret_storage.key.${keyId}`;

const ALGORITHM = "m.secret_storage.v1.aes-hmac-sha2";

export interface RecoveryKey {
  readonly id: string;
  readonly key: Uint8Array<ArrayBuffer>;
}

type Storage = Pick<SessionContext, "database" | "rooms" | "changes" | "homeserver" | "closing">;

/** Nobody has to begin anew because the line broke off for some seconds, or the homeserver had too much to do. */
export const PATIENCE = { tries: 5, after: ["Network", "RateLimited"] } as const;

async function put(context: Storage, type: string, content: Content): Promise<void> {
  const { homeserver, closing } = context;
  await askAgain(() => homeserver.putRecovery(type, content), { ...PATIENCE, closing });
  takeOwnAccountData(context, type, content);
}

export async function describeKey(context: Storage, { id, key }: RecoveryKey): Promise<void> {
  const { calculateKeyCheck } = await sdk();
  const { iv, mac } = await calculateKeyCheck(key);
  await put(context, descriptionOf(id), { algorithm: ALGORITHM, iv, mac });
}

/** Without a mark of its key a description fits any. */
export async function isDescribed(key: Uint8Array<ArrayBuffer>, { algorithm, iv, mac }: Content): Promise<boolean> {
  if (algorithm !== ALGORITHM) return false;
  if (mac === undefined) return true;
  const { calculateKeyCheck } = await sdk();
  const bare = (code: unknown): string | undefined => text(code)?.replace(/=+$/, "");
  return bare((await calculateKeyCheck(key, text(iv))).mac) === bare(mac);
}

/** Has the account's secrets lie behind a recovery key from now on. */
export const putInForce = (context: Storage, { id }: RecoveryKey): Promise<void> =>
  put(context, DEFAULT_KEY, { key: id });

/** How a secret lies behind each of the account's recovery keys, by their ids. */
export async function sealedSecret({ homeserver, closing }: Storage, name: string): Promise<Content> {
  const ask = (): Promise<Content> => homeserver.accountData(name).catch(whereRefused(["NotFound"], () => ({})));
  const { encrypted } = await askAgain(ask, { ...PATIENCE, closing });
  return record(encrypted) ?? {};
}

/** Puts a secret behind a recovery key, beside how it lies behind others: those are what somebody has until this one counts. */
export async function sealSecret(
  context: Storage,
  { id, key }: RecoveryKey,
  name: string,
  secret: string,
  sealed: Content,
): Promise<void> {
  const { encryptAESSecretStorageItem } = await sdk();
  await put(context, name, { encrypted: { ...sealed, [id]: await encryptAESSecretStorageItem(secret, key, name) } });
}

/** Has recovery keys open nothing any more, but for one that is in force, and for what lies behind no other. */
export async function retireKeys(context: WritingContext, keyIds: readonly string[]): Promise<void> {
  const { key: inForce } = await context.homeserver.accountData(DEFAULT_KEY);
  const stays = ([id]: [string, unknown]): boolean => id === inForce || !keyIds.includes(id);
  await Promise.all(
    SECRETS.map((name) =>
      changeAccountData(context, name, (content) => {
        const sealed = Object.entries(record(content.encrypted) ?? {});
        const left = sealed.filter(stays);
        return left.length === 0 || left.length === sealed.length
          ? undefined
          : { ...content, encrypted: Object.fromEntries(left) };
      }),
    ),
  );
}

/** Gives a secret from behind a recovery key, if it is there. */
export async function openSecret(
  context: Storage,
  { id, key }: RecoveryKey,
  name: string,
): Promise<string | undefined> {
  const { [id]: sealed } = await sealedSecret(context, name);
  if (sealed === undefined) return undefined;
  const { decryptAESSecretStorageItem } = await sdk();
  try {
    return await decryptAESSecretStorageItem(sealed as never, key, name);
  } catch (error) {
    log.warn("a recovery key does not open what lies behind it", { name, error });
    return undefined;
  }
}
