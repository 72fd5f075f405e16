import type { LongBytes } from "./port-codec.ts";

/**
 * What the main process and a child process send each other. Ports are numbers here: the main process joins the
 * number's two ends, the page's and the child's, and passes their texts on without reading them.
 */
export type ToChild =
  | { readonly kind: "Message"; readonly message: unknown; readonly ports: readonly number[] }
  | { readonly kind: "PortText"; readonly port: number; readonly text: string }
  /** A piece of a long byte array in base64; the pieces come in order, before the text that needs them. */
  | { readonly kind: "PortPiece"; readonly port: number; readonly id: number; readonly piece: string }
  | { readonly kind: "PortClosed"; readonly port: number };

export type ToParent =
  | { readonly kind: "Message"; readonly message: unknown }
  | { readonly kind: "PortText"; readonly port: number; readonly text: string; readonly long: readonly LongBytes[] }
  | { readonly kind: "PortClosed"; readonly port: number };
