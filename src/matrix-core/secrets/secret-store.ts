import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { CoreError, reasonOf } from "../../shared/core-error.ts";

/**
 * Where the master keys lie: in the system's secret service. It keeps few and small secrets; everything else is sealed
 * with them. Every call fails with the kind "NoSecretService" where the service doesn't answer or is locked, which is
 * not the same as a secret that is not there.
 */
export interface SecretStore {
  read(name: string): Promise<Uint8Array | undefined>;
  write(name: string, secret: Uint8Array): Promise<void>;
  remove(name: string): Promise<void>;
  /** Fails when no secret could be kept now. */
  check(): Promise<void>;
}

/** Whether secrets lie in files: only for the app's own tests, which say so in the environment. */
export function keepsSecretsInFiles(): boolean {
  return process.env.TALVERO_E2E === "1";
}

/** The store of this run. There is no way from the service to files but the tests' own. */
export function openSecretStore(service: string, folder: string): SecretStore {
  return keepsSecretsInFiles() ? fileSecrets(join(folder, "test-secrets.json")) : serviceSecrets(service);
}

/**
 * How the package says that the reader has no keyring yet, as on a desktop without a login of its own. The service asks them
 * for a password once it is to make one.
 */
const NO_KEYRING = "Secret Service: no result found";

function serviceSecrets(service: string): SecretStore {
  // Without the named store the package would fall back to the kernel's keyring, which forgets at a restart.
  const options = { linux: { store: "secret-service" } } as const;
  const call = async <Answer>(
    work: (keyring: typeof import("@napi-rs/keyring")) => Promise<Answer>,
  ): Promise<Answer> => {
    try {
      return await work(await import("@napi-rs/keyring"));
    } catch (error) {
      throw new CoreError({
        kind: "NoSecretService",
        message: `the system's secret service failed: ${reasonOf(error)}`,
      });
    }
  };
  const write = (name: string, secret: Uint8Array): Promise<void> =>
    call(async ({ AsyncEntry }) => {
      try {
        await new AsyncEntry(service, name, options).setSecret(secret);
      } catch (error) {
        if (!reasonOf(error).endsWith(NO_KEYRING)) throw error;
        // Entries are found in whichever keyring they lie.
        await AsyncEntry.withTarget(service, service, name, options).setSecret(secret);
      }
    });
  const remove = async (name: string): Promise<void> =>
    void (await call(({ AsyncEntry }) => new AsyncEntry(service, name, options).deleteCredential()));
  return {
    async read(name) {
      const secret = await call(({ AsyncEntry }) => new AsyncEntry(service, name, options).getSecret());
      return secret ? Uint8Array.from(secret) : undefined;
    },
    write,
    remove,
    // Reading alone succeeds where nothing can be written.
    async check() {
      await write("trial", Uint8Array.of(1));
      await remove("trial");
    },
  };
}

function fileSecrets(file: string): SecretStore {
  const load = async (): Promise<Record<string, string>> => {
    try {
      return JSON.parse(await readFile(file, "utf8"));
    } catch {
      return {};
    }
  };
  let last: Promise<unknown> = Promise.resolve();
  const change = (edit: (secrets: Record<string, string>) => void): Promise<void> => {
    const step = last.then(async () => {
      const secrets = await load();
      edit(secrets);
      await mkdir(join(file, ".."), { recursive: true });
      await writeFile(`${file}.new`, JSON.stringify(secrets), { mode: 0o600 });
      await rename(`${file}.new`, file);
    });
    last = step.catch(() => {});
    return step;
  };
  return {
    async read(name) {
      await last;
      const secret = (await load())[name];
      return secret === undefined ? undefined : Buffer.from(secret, "base64");
    },
    write: (name, secret) =>
      change((secrets) => {
        secrets[name] = Buffer.from(secret).toString("base64");
      }),
    remove: (name) =>
      change((secrets) => {
        delete secrets[name];
      }),
    check: async () => {},
  };
}
