import type { TypingPerson } from "../../shared/core-port/people.ts";
import { Listeners } from "../../shared/listeners.ts";
import { viewRoom } from "../events/room-view.ts";
import type { Follower } from "../interface.ts";
import type { SessionContext } from "../session/session-context.ts";

/** The homeserver answers at least each half a minute. When it has not, nobody can say who still types. */
const STANDS_MS = 45_000;

/** Who types in each room, besides the reader. */
export function watchTyping(context: SessionContext) {
  const typing = new Map<string, readonly string[]>();
  const listeners = new Listeners<[roomId: string]>();

  let timer: NodeJS.Timeout | undefined;
  const forget = (): void => {
    const roomIds = [...typing.keys()];
    typing.clear();
    for (const roomId of roomIds) listeners.tell(roomId);
  };
  const unfollow = context.changes.follow((step) => {
    clearTimeout(timer);
    timer = setTimeout(forget, STANDS_MS).unref();
    for (const change of step.rooms.values()) {
      const before = typing.get(change.roomId) ?? [];
      // Whoever has sent something types no more, also when the word of that comes later, or got lost.
      const senders = change.events.map(({ event }) => event.sender);
      const now = (change.typing ?? before).filter((userId) => !senders.includes(userId));
      if (!change.typing && now.length === before.length) continue;
      if (now.length === 0) typing.delete(change.roomId);
      else typing.set(change.roomId, now);
      listeners.tell(change.roomId);
    }
  });

  return {
    follow(roomId: string, onTyping: (people: readonly TypingPerson[]) => void): Follower {
      const room = context.rooms.numberOf(roomId);
      const tell = (): void => {
        const view = room === undefined ? undefined : viewRoom(context, room, roomId);
        const others = (typing.get(roomId) ?? []).filter((userId) => userId !== context.userId);
        onTyping(others.map((userId) => ({ userId, name: view?.face(userId).displayName ?? userId })));
      };
      tell();
      return { close: listeners.add((changed) => changed === roomId && tell()) };
    },
    close(): void {
      clearTimeout(timer);
      unfollow();
    },
  };
}
