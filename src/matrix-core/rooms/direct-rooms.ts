import { type Content, texts } from "../matrix-event.ts";
import { openErrands } from "../session/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeAccountData, showAccountData } from "../sync/own-step.ts";

/** Marks a room as the reader's direct conversation with some people: here at once, and soon on all their devices. */
export type MarkDirect = (roomId: string, userIds: readonly string[]) => void;

export function openDirectRooms(context: SessionContext): MarkDirect {
  interface Mark {
    readonly roomId: string;
    readonly userIds: readonly string[];
  }
  const marking =
    ({ roomId, userIds }: Mark) =>
    (direct: Content): Content | undefined => {
      const missing = userIds.filter((userId) => !texts(direct[userId]).includes(roomId));
      const added = missing.map((userId) => [userId, [...texts(direct[userId]), roomId]]);
      return missing.length === 0 ? undefined : { ...direct, ...Object.fromEntries(added) };
    };
  const errands = openErrands<Mark>(context, "direct-rooms", {
    // It would stand among the channels for as long as the homeserver takes.
    show: (mark) => showAccountData(context, "m.direct", (direct) => marking(mark)(direct) ?? direct),
    work: (mark, errand) => changeAccountData(errand.context, "m.direct", marking(mark)),
  });
  return (roomId, userIds) => void errands.runInBackground({ roomId, userIds });
}
