import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from "node:crypto";

const NONCE_BYTES = 12;
const TAG_BYTES = 16;

export const sealedLength = (clearLength: number): number => NONCE_BYTES + TAG_BYTES + clearLength;

/**
 * The encryption at rest: it seals what an account keeps on the disk but nobody else may read. Every purpose ("drafts",
 * "messages") has a key of its own, derived from the account's master key; what one purpose sealed no other opens.
 */
export class Vault {
  readonly #masterKey: Uint8Array;
  readonly #keys = new Map<string, Buffer>();

  constructor(masterKey: Uint8Array) {
    this.#masterKey = masterKey;
  }

  /** The 32 bytes of a purpose's own key. */
  key(purpose: string): Buffer {
    let key = this.#keys.get(purpose);
    if (!key) {
      key = Buffer.from(hkdfSync("sha256", this.#masterKey, new Uint8Array(), `talvero ${purpose}`, 32));
      this.#keys.set(purpose, key);
    }
    return key;
  }

  seal(purpose: string, clear: string | Uint8Array): Uint8Array {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv("aes-256-gcm", this.key(purpose), nonce);
    const body = cipher.update(typeof clear === "string" ? Buffer.from(clear, "utf8") : clear);
    cipher.final();
    return Buffer.concat([nonce, cipher.getAuthTag(), body]);
  }

  /** The clear bytes again. Fails when they were sealed for another purpose or account, or were changed. */
  open(purpose: string, sealed: Uint8Array): Buffer {
    const nonce = sealed.subarray(0, NONCE_BYTES);
    const tag = sealed.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES);
    const decipher = createDecipheriv("aes-256-gcm", this.key(purpose), nonce, { authTagLength: TAG_BYTES });
    decipher.setAuthTag(tag);
    const body = decipher.update(sealed.subarray(NONCE_BYTES + TAG_BYTES));
    // Brings no bytes of its own, but fails where the tag is another.
    decipher.final();
    return body;
  }

  sealJson(purpose: string, value: unknown): Uint8Array {
    return this.seal(purpose, JSON.stringify(value));
  }

  openJson<Value>(purpose: string, sealed: Uint8Array): Value {
    return JSON.parse(this.open(purpose, sealed).toString("utf8")) as Value;
  }
}
