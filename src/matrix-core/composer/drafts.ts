import { withoutSent } from "../../shared/markup/rest-behind.ts";
import type { SessionContext } from "../session/session-context.ts";
import { SEALED_FOR } from "../storage/own-tables.ts";

/** Gives the draft of each message box: the text that waits there, one for each room and thread, sealed. */
export function openDrafts({ own, vault }: SessionContext) {
  /** By their boxes, those that the disk did not take. */
  const unwritten = new Map<string, string>();
  /** Texts on their way out, which may still come back as drafts. */
  const underWay = new Map<string, Promise<unknown>>();

  return (roomId: string, thread = "") => {
    const box = `${roomId} ${thread}`;
    const kept = (): string => {
      const text = unwritten.get(box);
      if (text !== undefined) return text;
      const sql = "SELECT content FROM draft WHERE room_id = ? AND thread = ?";
      const content = own.value<Uint8Array>(sql, roomId, thread);
      return content ? vault.open(SEALED_FOR.draft, content).toString("utf8") : "";
    };
    const write = (markdown: string): void => {
      if (markdown === "") {
        own.run("DELETE FROM draft WHERE room_id = ? AND thread = ?", roomId, thread);
        return;
      }
      own.run(
        `INSERT INTO draft (room_id, thread, content, time) VALUES (?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET content = excluded.content, time = excluded.time`,
        roomId,
        thread,
        vault.seal(SEALED_FOR.draft, markdown),
        Date.now(),
      );
    };
    const keep = (markdown: string): void => {
      unwritten.set(box, markdown);
      write(markdown);
      unwritten.delete(box);
    };

    return {
      keep,
      /** Possibly empty. The box's reader may have left it and come back while its text is still being sent. */
      async read(): Promise<string> {
        await underWay.get(box);
        return kept();
      },
      /** A text is on its way: until that has ended, nobody knows whether it still is the draft. */
      sending(sending: Promise<unknown>): void {
        const ended = Promise.allSettled([underWay.get(box), sending]).then(() => undefined);
        underWay.set(box, ended);
      },
      /** The text was sent. What the reader has typed since is another one and stays. */
      sent(markdown: string): void {
        if (kept() === markdown) keep("");
      },
      /** The text went out with files. It stood in the box until then, and what else was typed there stays. */
      sentWithFiles(markdown: string): void {
        const before = kept();
        const rest = withoutSent(before, markdown);
        if (rest !== before) keep(rest);
      },
    };
  };
}

export type Draft = ReturnType<ReturnType<typeof openDrafts>>;
