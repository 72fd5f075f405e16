import type { IHttpOpts, MatrixHttpApi } from "matrix-js-sdk/lib/http-api/index.js";
import type { ValidatedAuthMetadata } from "matrix-js-sdk/lib/oauth/index.js";
import { SDK_LOG, sdk } from "./sdk.ts";
import type { SdkCrypto } from "./sdk-crypto.ts";

interface SdkClientOptions extends Pick<IHttpOpts, "accessToken"> {
  readonly baseUrl: string;
  readonly userId?: string;
  readonly deviceId?: string;
  readonly fetchFn: typeof fetch;
  readonly onLoggedOut: (soft: boolean) => void;
}

/** What the core needs of the SDK for one homeserver, and nothing that follows rooms. */
export interface SdkClient {
  readonly http: MatrixHttpApi<IHttpOpts & { onlyData: true }>;
  /** How the homeserver signs people in by the browser; fails where it doesn't. */
  getAuthMetadata(): Promise<ValidatedAuthMetadata>;
  /** Opens the encryption layer on the global IndexedDB; `storageKey` seals what lies there. */
  openCrypto(storePrefix: string, storageKey: Uint8Array): Promise<SdkCrypto>;
}

/** Makes the line of one homeserver; the SDK loads for it when nothing has needed it yet. */
export async function sdkClient(options: SdkClientOptions): Promise<SdkClient> {
  const { userId = "", deviceId, onLoggedOut, ...connection } = options;
  const { initRustCrypto, isValidAuthMetadata, MatrixHttpApi } = await sdk();

  const getAuthMetadata = async (): Promise<ValidatedAuthMetadata> => {
    const metadata = await http.request<unknown>("GET" as never, "/auth_metadata", undefined, undefined, {
      prefix: "/_matrix/client/v1",
    });
    if (!isValidAuthMetadata(metadata)) throw new Error("the homeserver's sign-in by the browser is not complete");
    return metadata;
  };
  const listener = {
    emit(event: string, error: { readonly data?: { readonly soft_logout?: unknown } }): void {
      if (event === "Session.logged_out") onLoggedOut(error.data?.soft_logout === true);
    },
  };
  const http = new MatrixHttpApi(listener as never, {
    ...connection,
    prefix: "/_matrix/client/v3",
    onlyData: true,
    useAuthorizationHeader: true,
    logger: SDK_LOG,
  });

  return {
    http,
    getAuthMetadata,
    async openCrypto(storePrefix, storeKey) {
      if (deviceId === undefined) throw new Error("nobody is signed in on this line");
      // What lies behind a recovery key is the core's own business.
      const secretStorage = { getKey: async () => null } as never;
      const shared = { logger: SDK_LOG, http, userId, deviceId, secretStorage, cryptoCallbacks: {} };
      return (await initRustCrypto({ ...shared, storePrefix, storeKey })) as unknown as SdkCrypto;
    },
  };
}
