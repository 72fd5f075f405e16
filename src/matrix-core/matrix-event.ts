import { isRecord } from "../shared/is-record.ts";

/** Content as it came over the network: nothing in it is checked. */
export type Content = Readonly<Record<string, unknown>>;

/** An event as the homeserver gives it, by its wire names. */
export interface MatrixEvent {
  readonly event_id: string;
  readonly type: string;
  readonly sender: string;
  readonly origin_server_ts: number;
  readonly content: Content;
  /** Of state events only. */
  readonly state_key?: string;
  readonly redacts?: string;
  readonly unsigned?: Unsigned;
}

/** What the homeserver says of an event beside what its sender signed. */
export interface Unsigned {
  readonly transaction_id?: string;
  readonly redacted_because?: MatrixEvent;
  readonly prev_content?: Content;
  /** The event whose place a state event took. */
  readonly replaces_state?: string;
  readonly "m.relations"?: {
    readonly "m.replace"?: MatrixEvent;
    readonly "m.thread"?: { readonly latest_event?: MatrixEvent; readonly [name: string]: unknown };
    readonly [name: string]: unknown;
  };
  readonly [name: string]: unknown;
}

/** A state event of a room that the reader has not joined: an invitation's, or a preview's. */
export interface StrippedEvent {
  readonly type: string;
  readonly sender: string;
  readonly state_key: string;
  readonly content: Content;
  readonly origin_server_ts?: number;
}

/** An event that belongs to no history: account data, typing notices, receipts, presence. */
export interface BareEvent {
  readonly type: string;
  readonly content: Content;
  readonly sender?: string;
}

export interface Relation {
  readonly type: string;
  readonly target: string;
}

/** What an event relates to. It stands in the clear even in encrypted events. */
export function relationOf(content: Content): Relation | undefined {
  const relation = record(content["m.relates_to"]);
  const target = text(relation?.event_id);
  if (target === undefined) return undefined;
  return { type: text(relation?.rel_type) ?? "", target };
}

/** A message that asks somebody to verify its sender. Its words are for clients that can't; to us it is no message. */
export const VERIFICATION_REQUEST = "m.key.verification.request";

/** The types of what people say in a room. An encrypted event counts until it is open. */
export const MESSAGES: ReadonlySet<string> = new Set([
  "m.room.message",
  "m.room.encrypted",
  "m.sticker",
  "m.poll.start",
  "org.matrix.msc3381.poll.start",
]);

/** Whether somebody came into the room. A new name or picture is a member event too, and no arrival. */
export const isArrivalOf = (userId: string, { type, state_key, content, unsigned }: MatrixEvent): boolean =>
  type === "m.room.member" &&
  state_key === userId &&
  content.membership === "join" &&
  unsigned?.prev_content?.membership !== "join";

/** What an event is, by its clear type and content. */
export function typeOf({ type, content }: Pick<MatrixEvent, "type" | "content">): string {
  return type === "m.room.message" && content.msgtype === VERIFICATION_REQUEST ? VERIFICATION_REQUEST : type;
}

/** What an event says: once it is open its clear content, with the relation that stands outside of what was encrypted. */
export function contentOf(
  { content: wire }: Pick<MatrixEvent, "content">,
  open: Pick<MatrixEvent, "content"> | undefined,
): Content {
  const clear = open?.content ?? wire;
  const relation = wire["m.relates_to"];
  return relation === undefined || clear["m.relates_to"] !== undefined ? clear : { ...clear, "m.relates_to": relation };
}

/** The value when it is a text; for content that a stranger wrote. */
export function text(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/** The value when it is a finite number. */
export function number(value: unknown): number | undefined {
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}

/** The value when it is a number of things. */
export function count(value: unknown): number | undefined {
  return typeof value === "number" && Number.isSafeInteger(value) && value >= 0 ? value : undefined;
}

/** The value when it is a record. */
export function record(value: unknown): Content | undefined {
  return isRecord(value) ? value : undefined;
}

/** The value's texts when it is a list; other elements are left out. */
export function texts(value: unknown): readonly string[] {
  return Array.isArray(value) ? value.filter((item): item is string => typeof item === "string") : [];
}
