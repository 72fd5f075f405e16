/**
 * The identifiers of Matrix and of our own rows. Each is its text, unchanged, and any text may be given for one; but
 * one kind of identifier can't be given where another is asked for.
 */
type Identifier<Kind extends string> = string & { readonly identifies?: Kind };

/** A space is a room too, so its id serves wherever a room's does. */
export type RoomId = Identifier<"room" | "space">;
export type SpaceId = Identifier<"space">;
export type UserId = Identifier<"user">;
export type EventId = Identifier<"event">;
export type DeviceId = Identifier<"device">;
/** A row of a timeline. It stays the same while the row's message goes from being sent to sent. */
export type ItemId = Identifier<"item">;
/** A verification under way between two devices. */
export type FlowId = Identifier<"flow">;
export type PollAnswerId = Identifier<"poll answer">;
