import { createCipheriv, createDecipheriv, createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { CoreError } from "../../shared/core-error.ts";
import { type Content, record, text } from "../matrix-event.ts";

/** How an encrypted file is opened, as the message that carries it tells. */
export interface FileKey {
  readonly v: "v2";
  readonly key: {
    readonly kty: "oct";
    readonly alg: "A256CTR";
    readonly ext: true;
    readonly key_ops: readonly string[];
    readonly k: string;
  };
  readonly iv: string;
  readonly hashes: { readonly sha256: string };
}

const CIPHER = "aes-256-ctr";

/** Encrypts a file with a key of its own, in the form that every Matrix client opens. */
export function encryptFile(bytes: Uint8Array): { readonly bytes: Uint8Array; readonly key: FileKey } {
  const secret = randomBytes(32);
  // The counter takes the lower half, so that it can't run over.
  const iv = Buffer.concat([randomBytes(8), Buffer.alloc(8)]);
  const cipher = createCipheriv(CIPHER, secret, iv);
  const encrypted = Buffer.concat([cipher.update(bytes), cipher.final()]);
  return {
    bytes: encrypted,
    key: {
      v: "v2",
      key: { kty: "oct", alg: "A256CTR", ext: true, key_ops: ["encrypt", "decrypt"], k: secret.toString("base64url") },
      iv: unpadded(iv),
      hashes: { sha256: unpadded(sha256(encrypted)) },
    },
  };
}

/** Opens an encrypted file. Fails when it is not the one that the message was sent with. */
export function decryptFile(encrypted: Uint8Array, file: Content | FileKey): Uint8Array {
  const { key, iv, hashes } = file as Content;
  const secret = Buffer.from(text(record(key)?.k) ?? "", "base64url");
  const counter = Buffer.from(text(iv) ?? "", "base64");
  const hash = Buffer.from(text(record(hashes)?.sha256) ?? "", "base64");
  if (secret.length !== 32 || counter.length !== 16) throw unreadable("the message does not say how to open the file");
  const found = sha256(encrypted);
  if (hash.length !== found.length || !timingSafeEqual(hash, found))
    throw unreadable("the file was changed on its way");
  const decipher = createDecipheriv(CIPHER, secret, counter);
  return Buffer.concat([decipher.update(encrypted), decipher.final()]);
}

function unreadable(message: string): CoreError {
  return new CoreError({ kind: "Failed", message });
}

function sha256(bytes: Uint8Array): Buffer {
  return createHash("sha256").update(bytes).digest();
}

function unpadded(bytes: Buffer): string {
  return bytes.toString("base64").replace(/=+$/, "");
}
