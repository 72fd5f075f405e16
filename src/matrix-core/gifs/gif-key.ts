import { CoreError } from "../../shared/core-error.ts";
import type { GifKeyState } from "../../shared/core-port/gifs.ts";
import type { SecretStore } from "../secrets/secret-store.ts";

const NAME = "gif service key";

/** The reader's own key for the GIF service. It lies with the other secrets and leaves the core for the service alone. */
export interface GifKey {
  /** Fails with the kind "NoGifKey" while none is kept. */
  read(): Promise<string>;
  readonly operations: {
    gifKeyState(): Promise<GifKeyState>;
    saveGifKey(key: string): Promise<void>;
    removeGifKey(): Promise<void>;
  };
}

export function openGifKey(secrets: SecretStore): GifKey {
  const kept = async (): Promise<string | undefined> => {
    const secret = await secrets.read(NAME);
    return secret && Buffer.from(secret).toString("utf8");
  };
  return {
    async read() {
      const key = await kept();
      if (key === undefined) throw new CoreError({ kind: "NoGifKey", message: "there is no key for the GIF service" });
      return key;
    },
    operations: {
      gifKeyState: async () => ((await kept()) === undefined ? "Missing" : "Kept"),
      async saveGifKey(key) {
        if (!/^[\w-]{1,256}$/.test(key.trim())) {
          throw new CoreError({ kind: "InvalidSetting", message: "this is no key of the GIF service" });
        }
        await secrets.write(NAME, Buffer.from(key.trim(), "utf8"));
      },
      removeGifKey: async () => {
        if ((await kept()) !== undefined) await secrets.remove(NAME);
      },
    },
  };
}
