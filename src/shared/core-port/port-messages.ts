import type { Rejection } from "../core-error.ts";

/**
 * What the page sends on the core port. The page numbers its requests and subscriptions from 1 upward in one sequence;
 * everything that answers them carries the same `id`. An absent argument keeps its place in `args`.
 */
export type PageMessage =
  /** Answered by exactly one "answer". */
  | { readonly type: "request"; readonly id: number; readonly method: string; readonly args: readonly unknown[] }
  /** Followed by any number of "item" messages and at most one "end". */
  | { readonly type: "subscribe"; readonly id: number; readonly stream: string; readonly args: readonly unknown[] }
  /** Closes a subscription; no "end" is sent for it. */
  | { readonly type: "cancel"; readonly id: number }
  /** The page has handed in the writes that it held back. */
  | { readonly type: "writesFinished" };

/** What the core host sends on the core port. */
export type CoreHostMessage =
  /** Where there is an `error`, the request failed. */
  | { readonly type: "answer"; readonly id: number; readonly value?: unknown; readonly error?: Rejection }
  | { readonly type: "item"; readonly id: number; readonly item: unknown }
  | { readonly type: "end"; readonly id: number; readonly error?: Rejection }
  /** The app closes: the page hands in its held writes and then sends "writesFinished". */
  | { readonly type: "finishWrites" };
