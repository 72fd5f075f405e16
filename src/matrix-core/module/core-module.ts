/*
 * Opens the core on a root folder and joins the operations of its parts into one object. The app's
 * parts come before the log, which asks their settings what to keep; the secrets come before the
 * GIF key and the accounts, which are built on them. `close` ends the accounts first and writes
 * out the log last.
 */
import { mkdir } from "node:fs/promises";
import type { CoreVersion } from "../../shared/core-host-messages.ts";
import { CORE_LOG_PREFIX, type LogSink, startLog } from "../../shared/log.ts";
import { DailyFileWriter } from "../../shared/node/daily-file-writer.ts";
import { openAccounts } from "../account/accounts.ts";
import { type AppParts, openAppParts } from "../app/app-operations.ts";
import { openGifKey } from "../gifs/gif-key.ts";
import type { CoreApp } from "../interface.ts";
import { openSecretStore } from "../secrets/secret-store.ts";
import { pollDraftOperations } from "../timeline/poll-limits.ts";

/** Set by the build; a run from the sources has no version. */
declare const TALVERO_VERSION: string | undefined;
declare const MATRIX_SDK_VERSION: string | undefined;

// The core host finds here what `CoreModule` names.
export { pruneLogs } from "../app/log-files.ts";
export { keepsSecretsInFiles as testSecrets } from "../secrets/secret-store.ts";

/**
 * `typeof` doesn't throw on a name that was never defined, where reading it would.
 */
export const version = (): CoreVersion => ({
  product: typeof TALVERO_VERSION === "string" ? TALVERO_VERSION : "0.0.0",
  sdkCommit: typeof MATRIX_SDK_VERSION === "string" ? MATRIX_SDK_VERSION : "source",
});

export async function open(root: string, logFolder: string, secretService: string): Promise<CoreApp> {
  // For the owner alone; a folder that exists already is no error and keeps its mode.
  await mkdir(root, { recursive: true, mode: 0o700 });
  const writer = new DailyFileWriter(logFolder, CORE_LOG_PREFIX);
  const app = openAppParts(root);
  const stopLog = startLog(levelled(writer.sink(), app));
  const secrets = openSecretStore(secretService, root);
  const gifKey = openGifKey(secrets);
  const accounts = openAccounts(root, secrets, { ...app, gifKey });
  return {
    ...app.operations,
    ...pollDraftOperations,
    ...gifKey.operations,
    ...accounts.operations,
    async close() {
      await accounts.close();
      app.close();
      // Stopped before the flush, so that no later record is left waiting in the writer.
      stopLog();
      await writer.flush();
    },
  };
}

/** The finest records reach the file only while the reader asks for verbose logging. */
function levelled(sink: LogSink, app: AppParts): LogSink {
  return (record) => {
    const isFine = record.level === "trace" || record.level === "debug";
    // Asked anew for each fine record, so a changed setting counts from the next one.
    if (!isFine || app.settings.read("verboseLogging")) sink(record);
  };
}
