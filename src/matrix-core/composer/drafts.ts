import type { SessionContext } from "../session/session-context.ts";
import { SEALED_FOR } from "../storage/own-tables.ts";

/** The texts that wait in the message boxes, one for each room and thread, sealed. */
export class Drafts {
  readonly #context: SessionContext;
  readonly #roomId: string;
  readonly #thread: string;
  readonly #unwritten: Map<string, string>;

  /** `unwritten` holds the session's drafts that the disk did not take; they last as long as it does. */
  constructor(
    context: SessionContext,
    roomId: string,
    threadRootId: string | undefined,
    unwritten: Map<string, string>,
  ) {
    this.#unwritten = unwritten;
    this.#context = context;
    this.#roomId = roomId;
    this.#thread = threadRootId ?? "";
  }

  /** Possibly empty. */
  read(): string {
    const unwritten = this.#unwritten.get(this.#key);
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
    this.#unwritten.set(this.#key, markdown);
    this.#write(markdown);
    this.#unwritten.delete(this.#key);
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

  /** The text was sent. What the reader has typed since is another one and stays. */
  sent(markdown: string): void {
    if (this.read() === markdown) this.keep("");
  }
}
