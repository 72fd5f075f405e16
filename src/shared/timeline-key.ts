/** Names a timeline: a room's, or a thread's within the room. A room's key has no field `threadRootId` at all. */
export interface TimelineKey {
  readonly roomId: string;
  /** The event that the thread hangs on. */
  readonly threadRootId?: string;
}

export type TimelineKind = "Room" | "Thread";

/** Makes a key. It is counted field by field where it crosses to another process, so it carries no empty field. */
export function timelineKeyOf(roomId: string, threadRootId?: string): TimelineKey {
  return threadRootId === undefined ? { roomId } : { roomId, threadRootId };
}

export function isThread(key: TimelineKey): key is Required<TimelineKey> {
  return key.threadRootId !== undefined;
}

export function timelineKindOf(key: TimelineKey): TimelineKind {
  return isThread(key) ? "Thread" : "Room";
}

export function sameTimeline(a: TimelineKey, b: TimelineKey): boolean {
  return a.roomId === b.roomId && a.threadRootId === b.threadRootId;
}

/** The identity of what is kept or drawn for a timeline. It is never read back into a key. */
export function timelineKeyText({ roomId, threadRootId }: TimelineKey): string {
  return threadRootId === undefined ? roomId : `${roomId} ${threadRootId}`;
}
