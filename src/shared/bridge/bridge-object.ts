/**
 * One operation of an object that the main process offers a page.
 *
 * `Send` and `Ask` carry a payload upwards: none, the one argument as it stands ("Whole"), or a record whose fields
 * take the arguments in order. `Listen` follows a channel downwards and hands each listener the whole message or one
 * field of it; with `keepsLast` a new listener gets the last message at once, so that a page that loads late misses
 * nothing.
 */
export type BridgeOperation =
  | { readonly does: "Send" | "Ask"; readonly channel: string; readonly takes: "Nothing" | "Whole" | readonly string[] }
  | { readonly does: "Listen"; readonly channel: string; readonly field?: string; readonly keepsLast: boolean };

/** An object that a page finds under a global name, described as data: the desktop shell makes the object of it. */
export interface BridgeObject {
  readonly name: string;
  /** Plain values beside the operations, fixed for the page's life. */
  readonly values: Readonly<Record<string, string | number | boolean>>;
  readonly operations: Readonly<Record<string, BridgeOperation>>;
}
