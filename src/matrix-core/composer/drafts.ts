import type { SessionContext } from "../session/session-context.ts";

const PURPOSE = "drafts";

/** The texts that wait in the message boxes, one for each room and thread, sealed. */
export class Drafts {
  readonly #context: SessionContext;
  readonly #room: number;
  readonly #thread: string;
  readonly #unwritten: Map<string, string>;

  /** `unwritten` holds the session's drafts that the disk did not take; they last as long as it does. */
  constructor(context: SessionContext, room: number, threadRootId: string | undefined, unwritten: Map<string, string>) {
    this.#unwritten = unwritten;
    this.#context = context;
    this.#room = room;
    this.#thread = threadRootId ?? "";
  }

  /** Possibly empty. */
  read(): string {
    const unwritten = this.#unwritten.get(this.#key);
    if (unwritten !== undefined) return unwritten;
    const { database, vault } = this.#context;
    const row = database.get<{ content: Uint8Array }>(
      "SELECT content FROM draft WHERE room = ? AND thread = ?",
      this.#room,
      this.#thread,
    );
    return row ? vault.open(PURPOSE, row.content).toString("utf8") : "";
  }

  keep(markdown: string): void {
    this.#unwritten.set(this.#key, markdown);
    this.#write(markdown);
    this.#unwritten.delete(this.#key);
  }

  get #key(): string {
    return `${this.#room} ${this.#thread}`;
  }

  #write(markdown: string): void {
    const { database, vault } = this.#context;
    if (markdown === "") {
      database.run("DELETE FROM draft WHERE room = ? AND thread = ?", this.#room, this.#thread);
      return;
    }
    database.run(
      `INSERT INTO draft (room, thread, content, time) VALUES (?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET content = excluded.content, time = excluded.time`,
      this.#room,
      this.#thread,
      vault.seal(PURPOSE, markdown),
      Date.now(),
    );
  }

  /** The text was sent. What the reader has typed since is another one and stays. */
  sent(markdown: string): void {
    if (this.read() === markdown) this.keep("");
  }
}
