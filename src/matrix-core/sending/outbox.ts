import { join } from "node:path";
import { reasonOf } from "../../shared/core-error.ts";
import type { SendFailure, SendState } from "../../shared/core-port/messages.ts";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import { type Content, number, record, text } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { type SessionContext, writing } from "../session/session-context.ts";
import { waitAfter } from "../session/wait-after.ts";
import { SEALED_FOR } from "../storage/own-tables.ts";
import { newTransactionId, writtenAt } from "../transaction-id.ts";
import { uploadFile } from "./file-upload.ts";
import type { ItemIds } from "./item-ids.ts";
import { STAGED } from "./left-words.ts";
import { delayOf, failureOf, mayPass, type SendStep, UnreadableError } from "./send-failure.ts";
import { type StagedFile, StagedFiles } from "./staged-files.ts";
import { watchUpload } from "./upload-watch.ts";

const log = new Logger("matrix-core/sending/outbox");

const LONGEST_WAIT_MS = 15_000;
/** Not every homeserver knows a transaction id for longer. */
const REMEMBERED_MS = 30 * 60_000;
/** The homeserver's clock and ours differ by less. */
const CLOCKS_MS = 24 * 3_600_000;
const OWN_AT_ONCE = 100;
/** A message that waits for longer says why. */
const PATIENCE_MS = 8000;
/** So long after an outage messages wait for the sync. It may go on failing where they would go through. */
const CATCH_UP_MS = 30_000;

/** A message on its way out, or one that the homeserver refused. */
export interface OutgoingMessage {
  readonly transactionId: string;
  readonly roomId: string;
  /** The root of its thread. */
  readonly thread: string | undefined;
  readonly type: string;
  readonly content: Content;
  readonly file: StagedFile | undefined;
  readonly time: number;
  readonly state: SendState;
  /** Why it was refused, or why it has been waiting for so long. */
  readonly failure?: SendFailure | undefined;
  /** Once the homeserver has taken it. */
  readonly eventId: string | undefined;
  /** How much of its file has gone out. */
  readonly uploadPercent?: number | undefined;
}

interface NewMessage {
  readonly roomId: string;
  readonly thread?: string | undefined;
  readonly type: string;
  readonly content: Content;
  readonly file?: StagedFile | undefined;
  /** Given where it may have been taken in before: then it is not taken again. */
  readonly transactionId?: string | undefined;
  /** Keeps it from going out until the reader has it tried again. */
  readonly failure?: SendFailure | undefined;
  /** Takes the text out of its box: the disk has that together with the message, or neither. */
  readonly emptyBox?: () => void;
}

/** What kept a message from going out: no network, which ends when that may be back, or something else. */
type Hitch = "Offline" | "Fault";

interface Wait {
  readonly ms: number;
  readonly hitch: Hitch;
}

/** How it went so far with a message. */
interface Tries extends Record<Hitch, number> {
  /** Uploads that stood still. */
  stuck: number;
  /** When the homeserver was last asked whether it has the message already. */
  lookedAt: number;
}

/** What a room's messages are held up by: the wait for the next try, or a message's own upload. */
interface Holdup {
  readonly end: AbortController;
  readonly transactionId?: string;
}

/** A message as the disk has it. */
interface Row extends Pick<OutgoingMessage, "transactionId" | "roomId" | "type" | "time" | "state"> {
  readonly thread: string | null;
  readonly content: Uint8Array;
  readonly error: string | null;
  readonly eventId: string | null;
}

/**
 * The queue of messages on their way out, each room's in the order in which they were written. A message is on the disk
 * before anybody sees it, and a retry goes out under the same transaction id, which makes it idempotent: neither a crash
 * nor a lost answer loses or doubles a message. It leaves the outbox when a sync brings it back.
 *
 * There is one for the session. `add` takes messages in and returns at once; timelines show them by `of` and `follow`, and
 * the reader's `retry` and `cancel` decide about those that can't go out. A message is "Sending" until the homeserver has it
 * ("Sent") or refuses it for good ("Failed"). One that waits holds up those after it in its room, and no others; a refused
 * one holds up none, and one with a long upload only those with files of their own.
 */
export class Outbox {
  readonly files: StagedFiles;
  readonly #context: SessionContext;
  readonly #ids: ItemIds;
  readonly #messages = new Map<string, OutgoingMessage>();
  /** The rooms whose messages are going out. */
  readonly #sending = new Map<string, Holdup>();
  /** Long uploads, by their messages, with what ends them. */
  readonly #uploads = new Map<string, AbortController>();
  readonly #tries = new Map<string, Tries>();
  readonly #listeners = new Listeners<[string]>();
  readonly #unfollow: () => void;
  /** After how many outages the sync was last answered. */
  #heardAfter = 0;
  /** Until when messages wait for the sync after an outage. It may go on failing where they go through. */
  #waitsUntil: number | undefined;

  constructor(context: SessionContext, ids: ItemIds) {
    this.#context = context;
    this.#ids = ids;
    const kept = this.#kept();
    this.files = new StagedFiles(join(context.folder, STAGED), new Set(kept.flatMap(({ file }) => file?.name ?? [])));
    for (const message of kept) {
      this.#messages.set(message.transactionId, message);
      // The last run may have tried it.
      this.#triesOf(message);
      if (message.eventId !== undefined) ids.sent(message.transactionId, message.eventId);
    }
    this.#drop(this.#arrivedBefore());
    this.#unfollow = this.#followReturns();
    void this.#resume();
  }

  /** What a room still has to send, in its order. */
  of(roomId: string): readonly OutgoingMessage[] {
    return [...this.#messages.values()].filter((message) => message.roomId === roomId);
  }

  get(transactionId: string): OutgoingMessage | undefined {
    return this.#messages.get(transactionId);
  }

  /** Hears of each room whose messages changed. */
  follow(listener: (roomId: string) => void): () => void {
    return this.#listeners.add(listener);
  }

  /** Takes messages in, all of them or none, and gives their transaction ids. They are on the disk when it returns. */
  add(...messages: readonly NewMessage[]): readonly string[] {
    const { own, vault } = this.#context;
    const time = Date.now();
    const taken = messages.filter(this.#isNew).map(({ emptyBox: _, ...message }): OutgoingMessage => {
      const { thread, file, failure, transactionId = newTransactionId(time) } = message;
      const state = failure ? "Failed" : "Sending";
      return { ...message, thread, file, transactionId, time, state, eventId: undefined };
    });
    own.durably(() => {
      for (const { transactionId, roomId, thread, type, content, file, state, failure } of taken) {
        own.run(
          `INSERT INTO outbox (transaction_id, room_id, thread, type, content, state, error, time)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
          transactionId,
          roomId,
          thread ?? null,
          type,
          vault.sealJson(SEALED_FOR.outbox, { content, file }),
          state,
          failure ? JSON.stringify(failure) : null,
          time,
        );
      }
      for (const { emptyBox } of messages) emptyBox?.();
    });
    for (const message of taken) this.#messages.set(message.transactionId, message);
    for (const roomId of new Set(taken.map((message) => message.roomId))) {
      this.#tell(roomId);
      void this.#send(roomId);
    }
    return taken.map(({ transactionId }) => transactionId);
  }

  #isNew = ({ roomId, transactionId }: NewMessage): boolean => {
    const { rooms, events } = this.#context;
    if (transactionId === undefined) return true;
    return !this.#messages.has(transactionId) && !events.sentAs(rooms.numberOf(roomId) ?? 0, transactionId);
  };

  /** Waits until a message is no longer on its way, but at most so long. */
  settled(transactionId: string, atMostMs: number, end?: AbortSignal): Promise<void> {
    return this.#waitWhile(() => this.get(transactionId)?.state === "Sending", atMostMs, end);
  }

  /** Waits for all of a room's messages, as long as they get on. Without a network none of them goes out soon. */
  async roomSettled(roomId: string, atMostMs: number, end?: AbortSignal): Promise<void> {
    const left = (): string =>
      this.of(roomId)
        .filter(({ state }) => state === "Sending")
        .map(({ transactionId, uploadPercent }) => `${transactionId} ${uploadPercent}`)
        .join();
    let before = "";
    while (!this.#context.network.isOut && !end?.aborted && left() !== "" && left() !== before) {
      before = left();
      await this.#waitWhile(() => !this.#context.network.isOut && left() === before, atMostMs, end);
    }
  }

  /** Waits until no message is on its way any more, but at most so long, and not for those that say why they wait. */
  allSettled(atMostMs: number): Promise<void> {
    const isGoing = (message: OutgoingMessage): boolean => message.state === "Sending" && !isHeld(message);
    return this.#waitWhile(() => [...this.#messages.values()].some(isGoing), atMostMs);
  }

  async #waitWhile(isGoing: () => boolean, atMostMs: number, end?: AbortSignal): Promise<void> {
    const waiting = new AbortController();
    const unfollow = this.follow(() => {
      if (!isGoing()) waiting.abort();
    });
    const ends = [this.#context.closing, waiting.signal, ...(end ? [end] : [])];
    if (isGoing()) await pause(atMostMs, AbortSignal.any(ends));
    unfollow();
  }

  /** Tries a refused message again, or one that waits, without waiting on. */
  retry(transactionId: string): void {
    const message = this.#messages.get(transactionId);
    if (!message || !isHeld(message)) return;
    if (message.state === "Failed") this.#tries.delete(transactionId);
    this.#set(message, { state: "Sending", failure: undefined });
    this.#hurry(message);
    // It may be the first sync that it waits for.
    this.#context.network.back();
    void this.#send(message.roomId);
  }

  /** Sends a refused message with another content. */
  rewrite(transactionId: string, content: Content): void {
    const message = this.#messages.get(transactionId);
    if (message?.state !== "Failed") return;
    this.#keepContent(message, content);
    this.retry(transactionId);
  }

  /**
   * Takes a message away that was refused or waits, or whose file is still going up. Gives whether the homeserver may have it
   * all the same, or get it yet.
   */
  cancel(transactionId: string): boolean {
    const message = this.#messages.get(transactionId);
    if (!message || !(isHeld(message) || isUploading(message))) return false;
    this.#drop([transactionId]);
    this.#tell(message.roomId);
    this.#hurry(message);
    return message.state === "Sending" && !isUploading(message);
  }

  /** Goes on at once, as the reader said something of this message. Another one's upload goes on, too. */
  #hurry({ roomId, transactionId }: OutgoingMessage): void {
    this.#uploads.get(transactionId)?.abort();
    const holdup = this.#sending.get(roomId);
    if (holdup && (holdup.transactionId ?? transactionId) === transactionId) holdup.end.abort();
  }

  close(): void {
    this.#unfollow();
  }

  /**
   * What a sync had brought back already when a crash came. Homeservers forget a transaction id after some hours: sent
   * again, the message would be there twice.
   */
  #arrivedBefore(): readonly string[] {
    const { rooms, events } = this.#context;
    return [...this.#messages.values()]
      .filter(({ roomId, transactionId }) => events.sentAs(rooms.numberOf(roomId) ?? 0, transactionId) !== undefined)
      .map(({ transactionId }) => transactionId);
  }

  async #resume(): Promise<void> {
    const kept = [...this.#messages.values()];
    const roomIds = new Set(kept.map((message) => message.roomId));
    for (const roomId of roomIds) void this.#send(roomId);
    // The first sync takes away what had arrived before the restart.
    await this.#context.synced;
    const arrived = kept.filter(({ state }) => state === "Sent");
    // What it did not bring lies in a gap of the history, and comes when somebody pages there.
    this.#drop(arrived.map(({ transactionId }) => transactionId));
    for (const roomId of roomIds) this.#tell(roomId);
  }

  /** Nothing goes out before the first sync. The message that waits for that for longer says why. */
  async #untilSynced(roomId: string): Promise<void> {
    const { synced, closing } = this.#context;
    const first = new AbortController();
    void synced.then(() => first.abort());
    const end = AbortSignal.any([closing, first.signal]);
    while (!end.aborted) {
      await pause(PATIENCE_MS, end);
      const next = end.aborted ? undefined : this.#next(roomId);
      if (!next || next.failure) continue;
      this.#show(next.transactionId, { failure: { kind: "NoAnswer", message: "there was no sync so far" } });
    }
  }

  async #send(roomId: string): Promise<void> {
    if (this.#sending.has(roomId)) return;
    this.#sending.set(roomId, { end: new AbortController() });
    try {
      await this.#untilSynced(roomId);
      for (let next = this.#next(roomId); next && !this.#context.closing.aborted; next = this.#next(roomId)) {
        const { transactionId } = next;
        const end = new AbortController();
        this.#sending.set(roomId, { end, transactionId });
        const long = Promise.withResolvers<"Long">();
        const attempt = this.#attempt(next, end.signal, () => long.resolve("Long"));
        const wait = await Promise.race([attempt, long.promise]);
        if (wait === "Long") void this.#goOnBeside(next, attempt, end);
        if (!wait || wait === "Long") continue;
        // Whatever the reader says of the room's messages ends the wait.
        this.#sending.set(roomId, { end });
        await this.#pause(wait, end.signal);
      }
    } finally {
      this.#sending.delete(roomId);
    }
  }

  /** Goes on with a long upload while the room's texts go out. */
  async #goOnBeside(
    { roomId, transactionId }: OutgoingMessage,
    attempt: Promise<Wait | undefined>,
    end: AbortController,
  ): Promise<void> {
    this.#uploads.set(transactionId, end);
    const wait = await attempt;
    if (wait) await this.#pause(wait, end.signal);
    this.#uploads.delete(transactionId);
    void this.#send(roomId);
  }

  async #pause({ ms, hitch }: Wait, waiting: AbortSignal): Promise<void> {
    const { network, closing } = this.#context;
    const end = AbortSignal.any([closing, waiting]);
    await (hitch === "Offline" ? network.wait(ms, end) : pause(ms, end));
  }

  #next(roomId: string): OutgoingMessage | undefined {
    const waiting = this.of(roomId).filter(({ state }) => state === "Sending");
    const hasUpload = waiting.some(({ transactionId }) => this.#uploads.has(transactionId));
    // Files arrive in their order.
    return waiting.find(({ file }) => !hasUpload || !file);
  }

  #triesOf({ transactionId, time }: OutgoingMessage): Tries {
    const tries = this.#tries.get(transactionId) ?? { Offline: 0, Fault: 0, stuck: 0, lookedAt: time };
    this.#tries.set(transactionId, tries);
    return tries;
  }

  /**
   * Sends one message; gives how long to wait when it must be tried again. `end` breaks its upload off, and `onLong` hears
   * that this takes long.
   */
  async #attempt(message: OutgoingMessage, end: AbortSignal, onLong: () => void): Promise<Wait | undefined> {
    const { homeserver, rooms } = writing(this.#context, false);
    const { roomId, transactionId } = message;
    const tries = this.#triesOf(message);
    let step: SendStep = "Encryption";
    try {
      const isEncrypted = rooms.encryptionOf(roomId) !== undefined;
      if (Date.now() - tries.lookedAt > REMEMBERED_MS) {
        await this.#dropArrived(roomId);
        if (!this.#messages.has(transactionId)) return undefined;
      }
      step = "File";
      const content = message.file
        ? await this.#uploaded(message, message.file, isEncrypted, tries, end, onLong)
        : message.content;
      step = "Encryption";
      const { type, content: sent } = await this.#encrypted(message, content, end);
      step = "Message";
      if (!this.#messages.has(transactionId)) return undefined;
      const { event_id: eventId } = await homeserver.sendNow(roomId, type, transactionId, sent);
      this.#ids.sent(transactionId, eventId);
      this.#arrived(transactionId, eventId);
      return undefined;
    } catch (error) {
      if (this.#context.closing.aborted || end.aborted) return undefined;
      // Whoever was put out meanwhile decides themselves what of it they still want to say if they come back.
      const isOut = ["leave", "ban"].includes(rooms.room(roomId)?.membership ?? "");
      if (!isOut && mayPass(error, tries.Fault, Date.now() - message.time)) {
        const hitch = error instanceof HomeserverError && error.kind === "Network" ? "Offline" : "Fault";
        tries[hitch] += 1;
        if (error instanceof HomeserverError && error.mayBeDone) this.#waitsUntil = undefined;
        const ms = waitAfter(error, tries[hitch], LONGEST_WAIT_MS);
        // What waits for people takes long from the start.
        const takesLong = error instanceof UnreadableError || Date.now() + ms - message.time > PATIENCE_MS;
        if (takesLong) this.#show(transactionId, { failure: delayOf(error, step) });
        return { ms, hitch };
      }
      log.warn("a message could not be sent", { roomId, transactionId, error });
      const failure = isOut ? ({ kind: "NotAllowed", message: reasonOf(error) } as const) : failureOf(error, step);
      const config = failure.kind === "FileTooLarge" ? homeserver.mediaConfig().catch(() => undefined) : undefined;
      const limit = number((await config)?.["m.upload.size"]);
      // Something before the homeserver may take less than it does.
      const isOver = (number(record(message.content.info)?.size) ?? Number.POSITIVE_INFINITY) > (limit ?? 0);
      const now = this.#messages.get(transactionId);
      if (now) this.#set(now, { state: "Failed", failure: { ...failure, ...(limit && isOver && { limit }) } });
      return undefined;
    }
  }

  /** The event that the homeserver has made of a message, where only its answer was lost. */
  async arrivedAs({
    roomId,
    transactionId,
  }: Pick<OutgoingMessage, "roomId" | "transactionId">): Promise<string | undefined> {
    return (await this.#arrivals(roomId, [transactionId])).get(transactionId);
  }

  /** Takes away what has arrived of a room's waiting messages, in one look at all of them: there can be hundreds. */
  async #dropArrived(roomId: string): Promise<void> {
    const lookedAt = Date.now();
    const waiting = this.of(roomId).filter(({ state }) => state === "Sending");
    const arrived = await this.#arrivals(
      roomId,
      waiting.map(({ transactionId }) => transactionId),
    );
    this.#drop([...arrived.keys()]);
    for (const message of waiting)
      if (this.#messages.has(message.transactionId)) this.#triesOf(message).lookedAt = lookedAt;
    if (arrived.size > 0) this.#tell(roomId);
  }

  /**
   * Finds the events of messages whose answers were lost, by their transaction ids. The sync may have left them out, and
   * sent again they would be there twice.
   */
  async #arrivals(roomId: string, transactionIds: readonly string[]): Promise<ReadonlyMap<string, string>> {
    const { homeserver, userId } = this.#context;
    const filter = JSON.stringify({ senders: [userId] });
    const missing = new Set(transactionIds);
    const first = Math.min(...transactionIds.map(writtenAt)) - CLOCKS_MS;
    const arrived = new Map<string, string>();
    for (let from: string | undefined; ; ) {
      const { chunk, end } = await homeserver.messages(roomId, { dir: "b", limit: OWN_AT_ONCE, filter, from });
      for (const { event_id, unsigned } of chunk) {
        const transactionId = text(unsigned?.transaction_id);
        if (transactionId !== undefined && missing.delete(transactionId)) arrived.set(transactionId, event_id);
      }
      const isPast = missing.size === 0 || chunk.some((event) => event.origin_server_ts < first);
      if (isPast || end === undefined || end === from) return arrived;
      from = end;
    }
  }

  /** Encrypts a message. That can wait for the homeserver for minutes, and the message says so. */
  async #encrypted({ roomId, transactionId, type }: OutgoingMessage, content: Content, end: AbortSignal) {
    const { encryption, rooms, changes, closing } = this.#context;
    const ended = AbortSignal.any([closing, end]);
    const mustWait = async (): Promise<boolean> => rooms.encryptionOf(roomId) !== undefined && (await this.#isBehind());
    const late = setTimeout(() => {
      this.#show(transactionId, { failure: { kind: "NoAnswer", message: "the readers' devices are not known yet" } });
    }, PATIENCE_MS);
    try {
      for (;;) {
        while (await mustWait()) {
          await changes.nextAnswer(PATIENCE_MS, ended);
          // The reader has it tried again, which hurries the sync, or has taken it away.
          ended.throwIfAborted();
        }
        const event = await encryption.encrypt(roomId, type, content);
        // It may have waited for the network itself.
        if (!(await mustWait())) return event;
      }
    } finally {
      clearTimeout(late);
    }
  }

  /**
   * Whether people may have come to a room in an outage, of whom no sync has told yet: they could never read what is encrypted
   * now. Fails while there is no network.
   */
  async #isBehind(): Promise<boolean> {
    const { network, homeserver } = this.#context;
    // The sync alone may find none.
    if (network.isOut) await homeserver.versions();
    if (network.outages === this.#heardAfter) return false;
    this.#waitsUntil ??= performance.now() + CATCH_UP_MS;
    return performance.now() < this.#waitsUntil;
  }

  /** The content of a message with its file's address. It is kept, so that the file goes out once. */
  async #uploaded(
    message: OutgoingMessage,
    file: StagedFile,
    isEncrypted: boolean,
    tries: Tries,
    end: AbortSignal,
    onLong: () => void,
  ): Promise<Content> {
    const { content, transactionId } = message;
    if (!isUploading(message)) return content;
    const { homeserver, closing } = this.#context;
    const watch = watchUpload({
      stoodStill: tries.stuck,
      show: (look) => this.#show(transactionId, look),
      onLong,
      onStuck() {
        tries.stuck += 1;
      },
    });
    const uploader = { homeserver, signal: AbortSignal.any([closing, end, watch.stuck]) };
    try {
      const uploaded = await uploadFile(uploader, this.files, file, content, isEncrypted, watch.onProgress);
      this.#keepContent(message, uploaded);
      return uploaded;
    } finally {
      watch.end();
    }
  }

  #keepContent({ transactionId, file }: OutgoingMessage, content: Content): void {
    const { own, vault } = this.#context;
    own.run(
      "UPDATE outbox SET content = ? WHERE transaction_id = ?",
      vault.sealJson(SEALED_FOR.outbox, { content, file }),
      transactionId,
    );
    const now = this.#messages.get(transactionId);
    if (now) this.#messages.set(transactionId, { ...now, content, uploadPercent: undefined });
  }

  /** The homeserver took a message. A sync may have brought it back before the answer came. */
  #arrived(transactionId: string, eventId: string): void {
    const message = this.#messages.get(transactionId);
    if (!message) return;
    if (this.#context.events.byId(eventId)) {
      this.#drop([transactionId]);
      this.#tell(message.roomId);
    } else {
      this.#set(message, { state: "Sent", eventId, failure: undefined });
    }
  }

  #set({ transactionId, roomId }: OutgoingMessage, change: Partial<OutgoingMessage>): void {
    const now = this.#messages.get(transactionId);
    if (!now) return;
    const next = { ...now, ...change };
    this.#messages.set(transactionId, next);
    try {
      this.#context.own.run(
        "UPDATE outbox SET state = ?, event_id = ?, error = ? WHERE transaction_id = ?",
        next.state,
        next.eventId ?? null,
        next.failure ? JSON.stringify(next.failure) : null,
        transactionId,
      );
    } catch (error) {
      // The next start tries the message again, under the same transaction id.
      log.warn("the state of a message could not be kept", { transactionId, error });
    }
    this.#tell(roomId);
  }

  /** Changes how a message looks, and nothing that a restart needs. */
  #show(transactionId: string, change: Pick<OutgoingMessage, "uploadPercent" | "failure">): void {
    const now = this.#messages.get(transactionId);
    if (!now) return;
    this.#messages.set(transactionId, { ...now, ...change });
    this.#tell(now.roomId);
  }

  #drop(transactionIds: readonly string[]): void {
    for (const transactionId of transactionIds) {
      this.#context.own.run("DELETE FROM outbox WHERE transaction_id = ?", transactionId);
      const file = this.#messages.get(transactionId)?.file;
      this.#messages.delete(transactionId);
      this.#tries.delete(transactionId);
      if (!file) continue;
      this.files.remove(file.name).catch((error: unknown) => log.warn("a staged file could not be removed", { error }));
    }
  }

  /** Takes away what a step brought back. A crash in between leaves both, until the next start. */
  #followReturns(): () => void {
    return this.#context.changes.follow((step) => {
      if (step.missed !== undefined) {
        this.#heardAfter = this.#context.network.outages;
        this.#waitsUntil = undefined;
      }
      if (this.#messages.size === 0) return;
      for (const { roomId, events, gap } of step.rooms.values()) {
        const messages = this.of(roomId);
        for (const { transactionId } of gap ? messages : []) {
          const tries = this.#tries.get(transactionId);
          // Where only its answer was lost, it may lie in the gap, and no later step would bring it back.
          if (tries) tries.lookedAt = 0;
        }
        const returned = messages.filter(
          ({ transactionId, eventId, state }) =>
            (gap && state === "Sent") ||
            events.some(
              ({ event }) =>
                event.unsigned?.transaction_id === transactionId ||
                (eventId !== undefined && event.event_id === eventId),
            ),
        );
        if (returned.length === 0) continue;
        this.#drop(returned.map(({ transactionId }) => transactionId));
        // A timeline hears of the step first: what came with it may have to stand under a line.
        queueMicrotask(() => this.#tell(roomId));
      }
    });
  }

  #tell(roomId: string): void {
    this.#listeners.tell(roomId);
  }

  #kept(): readonly OutgoingMessage[] {
    const { own, vault } = this.#context;
    const rows = own.all<Row>(
      `SELECT transaction_id AS transactionId, room_id AS roomId, thread, type, content, state, error,
       event_id AS eventId, time FROM outbox ORDER BY number`,
    );
    return rows.map(({ thread, content, error, eventId, ...row }) => ({
      ...row,
      ...vault.openJson<Pick<OutgoingMessage, "content" | "file">>(SEALED_FOR.outbox, content),
      thread: thread ?? undefined,
      failure: error === null ? undefined : JSON.parse(error),
      eventId: eventId ?? undefined,
    }));
  }
}

/** Whether a message's file is on its way up, or waits for that. */
export function isUploading({ state, file, content }: OutgoingMessage): boolean {
  return state === "Sending" && file !== undefined && content.url === undefined && content.file === undefined;
}

/** Whether a message waits for the reader, or says at least why it waits. */
export function isHeld({ state, failure }: OutgoingMessage): boolean {
  return state === "Failed" || (state === "Sending" && failure !== undefined);
}
