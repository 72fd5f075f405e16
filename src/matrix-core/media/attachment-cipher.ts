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

/** A large file is worked through in parts, so that nothing else has to wait for the whole of it. */
const PART = 1024 * 1024;

/** Encrypts a file with a key of its own, in the form that every Matrix client opens. */
export async function encryptFile(bytes: Uint8Array): Promise<{ readonly bytes: Uint8Array; readonly key: FileKey }> {
  const secret = randomBytes(32);
  // The counter takes the lower half, so that it can't run over.
  const iv = Buffer.concat([randomBytes(8), Buffer.alloc(8)]);
  const cipher = createCipheriv(CIPHER, secret, iv);
  const encrypted = await inParts(bytes, (part) => cipher.update(part));
  return {
    bytes: encrypted,
    key: {
      v: "v2",
      key: { kty: "oct", alg: "A256CTR", ext: true, key_ops: ["encrypt", "decrypt"], k: secret.toString("base64url") },
      iv: unpadded(iv),
      hashes: { sha256: unpadded(await sha256(encrypted)) },
    },
  };
}

/** Opens an encrypted file. Fails when it is not the one that the message was sent with. */
export async function decryptFile(encrypted: Uint8Array, file: Content | FileKey): Promise<Uint8Array> {
  const { key, iv, hashes } = file as Content;
  const secret = Buffer.from(text(record(key)?.k) ?? "", "base64url");
  const counter = Buffer.from(text(iv) ?? "", "base64");
  const hash = Buffer.from(text(record(hashes)?.sha256) ?? "", "base64");
  if (secret.length !== 32 || counter.length !== 16) throw unreadable("the message does not say how to open the file");
  const found = await sha256(encrypted);
  if (hash.length !== found.length || !timingSafeEqual(hash, found))
    throw unreadable("the file was changed on its way");
  const decipher = createDecipheriv(CIPHER, secret, counter);
  return inParts(encrypted, (part) => decipher.update(part));
}

function unreadable(message: string): CoreError {
  return new CoreError({ kind: "Failed", message });
}

async function sha256(bytes: Uint8Array): Promise<Buffer> {
  const hash = createHash("sha256");
  for await (const { part } of partsOf(bytes)) hash.update(part);
  return hash.digest();
}

/** The bytes with each part turned into another of the same length. */
async function inParts(bytes: Uint8Array, turn: (part: Uint8Array) => Uint8Array): Promise<Uint8Array> {
  const turned = Buffer.allocUnsafe(bytes.length);
  for await (const { part, start } of partsOf(bytes)) turned.set(turn(part), start);
  return turned;
}

async function* partsOf(bytes: Uint8Array) {
  for (let start = 0; start < bytes.length; start += PART) {
    if (start > 0) await new Promise(setImmediate);
    yield { part: bytes.subarray(start, start + PART), start };
  }
}

function unpadded(bytes: Buffer): string {
  return bytes.toString("base64").replace(/=+$/, "");
}
