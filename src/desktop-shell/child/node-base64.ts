import type { Base64 } from "./port-codec.ts";

/** Base64 by Node's buffers; what it reads owns its memory, as a structured copy does. */
export const NODE_BASE64: Base64 = {
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString("base64"),
  decode: (text) => new Uint8Array(Buffer.from(text, "base64")),
};
