import { withoutSent } from "../../shared/markup/rest-behind.ts";
import type { SessionContext } from "../session/session-context.ts";
import { SEALED_FOR } from "../storage/own-tables.ts";

/** What is known of all boxes' drafts beside the disk, by box; it lasts as long as the session. */
export class SessionDrafts {
  /** Those that the disk did not take. */
  readonly unwritten = new Map<string, string>();
  /** Texts on their way out, which may still come back as drafts. */
  readonly sending = new Map<string, Promise<unknown>>();
}

/** The drafts: the texts that wait in the message boxes, one for each room and thread, sealed. */
export class Drafts {
  readonly #context: SessionContext;
  readonly #roomId: string;
  readonly #thread: string;
  readonly #session: SessionDrafts;

  constructor(context: SessionContext, roomId: string, threadRootId: string | undefined, session: SessionDrafts) {
    this.#session = session;
    this.#context = context;
    this.#roomId = roomId;
    this.#thread = threadRootId ?? "";
  }

  /** Possibly empty. The box's reader may have left it and come back while its text is still being sent. */
  async read(): Promise<string> {
    await this.#session.sending.get(this.#key);
    return this.#kept();
  }

  #kept(): string {
    const unwritten = this.#session.unwritten.get(this.#key);
    if (unwritten !== undefined) return unwritten;
    const { own, vault } = this.#context;
    const row = own.get<{ content: Uint8Array }>(
      "SELECT content FROM draft WHERE room_id = ? AND thread = ?",
      this.#roomId,
      this.#thread,
    );
    return row ? vault.open(SEALED_FOR.draft, row.content).toString("utf8") : "";
  }

  keep(markdown: string): void {
    this.#session.unwritten.set(this.#key, markdown);
    this.#write(markdown);
    this.#session.unwritten.delete(this.#key);
  }

  get #key(): string {
    return `${this.#roomId} ${this.#thread}`;
  }

  #write(markdown: string): void {
    const { own, vault } = this.#context;
    if (markdown === "") {
      own.run("DELETE FROM draft WHERE room_id = ? AND thread = ?", this.#roomId, this.#thread);
      return;
    }
    own.run(
      `INSERT INTO draft (room_id, thread, content, time) VALUES (?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET content = excluded.content, time = excluded.time`,
      this.#roomId,
      this.#thread,
      vault.seal(SEALED_FOR.draft, markdown),
      Date.now(),
    );
  }

  /** A text is on its way: until that has ended, nobody knows whether it still is the draft. */
  sending(sending: Promise<unknown>): void {
    const ended = Promise.allSettled([this.#session.sending.get(this.#key), sending]).then(() => undefined);
    this.#session.sending.set(this.#key, ended);
  }

  /** The text was sent. What the reader has typed since is another one and stays. */
  sent(markdown: string): void {
    if (this.#kept() === markdown) this.keep("");
  }

  /** The text went out with files. It stood in the box until then, and what else was typed there stays. */
  sentWithFiles(markdown: string): void {
    const kept = this.#kept();
    const rest = withoutSent(kept, markdown);
    if (rest !== kept) this.keep(rest);
  }
}
