import type { Base64 } from "../child/port-codec.ts";

/** Base64 by the engine's own functions; an engine from before they came takes the longer way. */
export const PAGE_BASE64: Base64 = {
  encode: (bytes) => bytes.toBase64?.() ?? btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join("")),
  decode: (text) =>
    Uint8Array.fromBase64?.(text) ?? Uint8Array.from(atob(text), (character) => character.charCodeAt(0)),
};
