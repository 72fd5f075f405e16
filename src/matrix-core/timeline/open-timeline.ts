import { CoreError } from "../../shared/core-error.ts";
import type { ReplyTarget } from "../../shared/core-port/composing.ts";
import type { Gif } from "../../shared/core-port/gifs.ts";
import type { ItemId, PollAnswerId } from "../../shared/core-port/identifiers.ts";
import type { LongText, MessageItem } from "../../shared/core-port/messages.ts";
import type { LinkPreview } from "../../shared/core-port/reading.ts";
import type { Batch } from "../../shared/list-diff.ts";
import { currentContent, textOf } from "../events/message-content.ts";
import { startedPoll } from "../events/poll-content.ts";
import type { RoomView } from "../events/room-view.ts";
import { type GifService, sentFileOf } from "../gifs/gif-service.ts";
import type { CoreComposer, CoreTimeline, Follower } from "../interface.ts";
import type { Content } from "../matrix-event.ts";
import { shrunk } from "../media/fitted-picture.ts";
import { fileOf, type MediaLibrary } from "../media/media-library.ts";
import { writeWhole } from "../media/whole-file.ts";
import type { ItemIds } from "../sending/item-ids.ts";
import { isHeld, isUploading, type Outbox, type OutgoingMessage } from "../sending/outbox.ts";
import { placeInThread, relationTo } from "../sending/outgoing-content.ts";
import type { StagedFile } from "../sending/staged-files.ts";
import type { RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { PORTION } from "../text/drawable.ts";
import type { MessageText } from "../text/message-text.ts";
import { textWithSpoilers } from "../text/runs.ts";
import { unknownHere } from "../unknown-here.ts";
import { type Acting, LINK_PREVIEWS, pollStartOf } from "./acting.ts";
import type { EventSource } from "./event-source.ts";
import type { History } from "./history.ts";
import { isEditable } from "./item-builder.ts";
import { linkPreviewOf, pictureOf } from "./link-preview.ts";
import type { linkedPages } from "./linked-pages.ts";
import type { OwnPolls } from "./own-polls.ts";
import { isCompletePoll } from "./poll-limits.ts";
import { mayEnd } from "./polls.ts";
import type { Reading } from "./reading.ts";
import { outgoingEvent, type TimelineRows } from "./timeline-rows.ts";

/** Pages that bring no row, only edits and reactions, are followed by another, this often. */
const MOST_PAGES = 8;

/** An open room holds about so many rows, however far its reader scrolls and however long it stays open. */
const MOST_ROWS = 400;
/** So many may gather while nobody sees the newest ones. */
const MOST_UNSEEN_ROWS = 2 * MOST_ROWS;

/** A file that is played lies whole in the memory of this process and of the page. */
const LARGEST_PLAYED = 512 * 1024 * 1024;

/** Whoever acts on what they have just sent waits this long for it to have gone out. */
const JUST_SENT_MS = 2000;

interface OpenTimelineParts {
  readonly context: SessionContext;
  readonly view: RoomView;
  readonly threadRootId: string | undefined;
  readonly ids: ItemIds;
  readonly source: EventSource;
  readonly history: History;
  readonly rows: TimelineRows;
  readonly acting: Acting;
  readonly tracker: ReturnType<Reading["trackerOf"]>;
  readonly library: MediaLibrary;
  readonly pageAbout: ReturnType<typeof linkedPages>;
  readonly gifs: Pick<GifService, "bytes">;
  readonly outbox: Outbox;
  readonly ownPolls: OwnPolls;
  readonly composer: (timeline: OpenTimeline) => CoreComposer;
  readonly onClose: () => void;
}

/** An open timeline as the core host holds it. */
export class OpenTimeline implements CoreTimeline {
  readonly #parts: OpenTimelineParts;
  #composer: CoreComposer | undefined;

  constructor(parts: OpenTimelineParts) {
    this.#parts = parts;
  }

  followRows(onChanges: (changes: Batch<MessageItem>) => void): Follower {
    return this.#parts.rows.follow(onChanges);
  }

  async paginateBackwards(count: number): Promise<boolean> {
    const { history, rows } = this.#parts;
    const first = (): MessageItem | undefined => rows.rows.find(isPlaced);
    const before = first()?.itemId;
    for (let page = 0; page < MOST_PAGES && !history.isComplete && first()?.itemId === before; page += 1) {
      await history.older(count);
      const end = rows.rows.slice(MOST_ROWS).find(isPlaced);
      if (end) history.endWith(end.eventId);
      rows.refresh();
    }
    return history.isComplete;
  }

  async paginateForwards(count: number): Promise<boolean> {
    const { history, rows } = this.#parts;
    const last = (): MessageItem | undefined => rows.rows.findLast(isPlaced);
    const before = last()?.itemId;
    for (let page = 0; page < MOST_PAGES && !history.isLive && last()?.itemId === before; page += 1) {
      await history.newer(count);
      this.#letGoOfOld();
      rows.refresh();
    }
    return history.isLive;
  }

  newestSeen(itemId: ItemId): void {
    const { history, rows, tracker, threadRootId } = this.#parts;
    const end = rows.rows.findLastIndex((row) => row.itemId === itemId);
    // The page tells anew of whatever else it gets.
    if (end === -1) return;
    if (history.isBehind) {
      if (rows.rows[end]?.kind !== "Hidden") return;
      // Whoever stands at the end wants the newest messages. The page tells anew once it shows them.
      history.toPresent();
      rows.refresh();
      return;
    }
    if (!history.isLive) return;
    // The homeserver takes a timeline's receipt only for an event that belongs there. A deleted reply belongs nowhere, and
    // the message that a thread hangs on to its room.
    const newest = rows.rows
      .slice(0, end + 1)
      .findLast(
        (row) =>
          row.eventId !== undefined && !row.isLocalEcho && row.kind !== "Redacted" && row.threadRootId === threadRootId,
      );
    if (newest?.eventId !== undefined) tracker.seen(newest.eventId);
    if (this.#letGoOfOld()) rows.refresh();
  }

  /** Takes in what a step changed in the room; `missed` tells that its reader was away. */
  take(change: RoomChange, missed = false): void {
    const { history, rows } = this.#parts;
    if (history.isLive && change.events.length > 0 && rows.rows.length > MOST_UNSEEN_ROWS) {
      // A window can be left alone for days. What comes now is behind a gap, beyond which `seen` leads.
      const last = rows.rows.findLast(isPlaced);
      if (last) history.endWith(last.eventId);
    }
    rows.take(change, change.events.length > 0 && (missed || !history.isLive));
  }

  #letGoOfOld(): boolean {
    const { history, rows } = this.#parts;
    const first = rows.rows.slice(0, -MOST_ROWS).findLast(isPlaced);
    if (first) history.beginWith(first.eventId);
    return first !== undefined;
  }

  async leave(): Promise<boolean> {
    return this.#parts.tracker.leave();
  }

  async close(): Promise<void> {
    this.#parts.onClose();
  }

  composer(): CoreComposer {
    this.#composer ??= this.#parts.composer(this);
    return this.#composer;
  }

  // Acting on messages

  async deleteMessage(itemId: ItemId): Promise<void> {
    const { acting, outbox } = this.#parts;
    const outgoing = this.#outgoing(itemId);
    if (outgoing && (outgoing.state === "Failed" || isUploading(outgoing))) {
      outbox.cancel(outgoing.transactionId);
      return;
    }
    // The file was there just before the reader had made up their mind.
    if (outgoing) await this.untilSent(itemId);
    await acting.delete(this.stored(itemId).event.event_id);
  }

  isOnItsWay(itemId: ItemId): boolean {
    return this.#outgoing(itemId)?.state === "Sending";
  }

  /** Waits for what the reader has sent to have gone out, a moment when nothing else is said. */
  async untilSent(itemId: ItemId, atMostMs = JUST_SENT_MS): Promise<void> {
    const transactionId = this.#parts.ids.transactionOf(itemId);
    if (transactionId !== undefined) await this.#parts.outbox.settled(transactionId, atMostMs);
  }

  async editTextOf(itemId: ItemId): Promise<string> {
    const { acting, view } = this.#parts;
    const refused = this.refused(itemId);
    return acting.editText(refused ? outgoingEvent(refused, view) : this.stored(itemId));
  }

  /** What the reader has sent a moment ago is the message that they mean: it is waited for, and none before it is named. */
  async lastEditable(): Promise<ItemId | undefined> {
    const { ids, outbox, threadRootId, view } = this.#parts;
    const latest = outbox
      .of(view.roomId)
      .findLast(({ thread, type, content }) => thread === threadRootId && isEditable(type, content));
    if (latest?.state === "Sending") {
      await outbox.settled(latest.transactionId, JUST_SENT_MS);
      const isOnItsWay = outbox.get(latest.transactionId)?.state === "Sending";
      return isOnItsWay ? undefined : ids.ofTransaction(latest.transactionId);
    }
    return this.#parts.rows.rows.findLast((row) => row.canEdit)?.itemId;
  }

  // Texts

  async longText(itemId: ItemId, portions: number): Promise<LongText> {
    const { blocks, isCut } = this.#textOf(itemId, portions * PORTION);
    return { rich: blocks, isCut };
  }

  async wholeText(itemId: ItemId): Promise<string> {
    const { body, blocks } = this.#textOf(itemId);
    const isCovering = blocks.some(({ runs }) => runs.some(({ spoiler }) => spoiler));
    return isCovering ? textWithSpoilers(blocks) : body;
  }

  /** Also of a message that has not gone out yet. */
  #textOf(itemId: ItemId, room?: number): MessageText {
    const { ids, context, view } = this.#parts;
    const unsent = ids.eventOf(itemId) === undefined ? this.#justSent(itemId) : undefined;
    const stored = unsent ?? this.stored(itemId);
    return textOf(stored.event.type, currentContent(stored, context.events).content, view.nameOf, room);
  }

  // Polls

  async startPoll(
    question: string,
    answers: readonly string[],
    allowsMultiple: boolean,
    durationMs: number,
  ): Promise<void> {
    const { outbox, view, threadRootId, ownPolls, context } = this.#parts;
    if (!isCompletePoll(question, answers))
      throw new CoreError({ kind: "Failed", message: "the poll is not complete" });
    if (!view.may("CreatePolls")) throw new CoreError({ kind: "Forbidden", message: "you can't start polls here" });
    const { type, content } = startedPoll(question, answers, allowsMultiple, durationMs);
    const place = threadRootId === undefined ? {} : { thread: placeInThread(threadRootId, context.events) };
    const [transactionId = ""] = outbox.add({
      roomId: view.roomId,
      thread: threadRootId,
      type,
      content: { ...content, ...relationTo(place) },
    });
    ownPolls.started(view.roomId, transactionId, Date.now() + durationMs);
  }

  async voteInPoll(itemId: ItemId, answers: readonly PollAnswerId[]): Promise<void> {
    await this.#parts.acting.vote(pollStartOf(this.stored(itemId)), answers);
  }

  async removePollVote(itemId: ItemId): Promise<void> {
    await this.#parts.acting.vote(pollStartOf(this.stored(itemId)), []);
  }

  async endPoll(itemId: ItemId): Promise<void> {
    const poll = pollStartOf(this.stored(itemId));
    if (!mayEnd(poll, this.#parts.view)) {
      throw new CoreError({ kind: "Forbidden", message: "you can't end other people's polls here" });
    }
    await this.#parts.acting.endPoll(poll);
  }

  // Files and pictures

  async timelinePicture(itemId: ItemId, width: number, height: number): Promise<Uint8Array> {
    const { library, outbox } = this.#parts;
    const waiting = this.#waitingFile(itemId);
    if (!waiting) return library.picture(this.#contentOf(itemId), width, height);
    const { picture } = waiting;
    const bytes = picture === undefined ? await outbox.files.read(waiting) : Buffer.from(picture, "base64");
    return shrunk(bytes, width, height);
  }

  timelineMedia(itemId: ItemId): Promise<Uint8Array> {
    return this.#file(itemId, LARGEST_PLAYED);
  }

  async #file(itemId: ItemId, most?: number): Promise<Uint8Array> {
    const waiting = this.#waitingFile(itemId);
    if (waiting) return this.#parts.outbox.files.read(waiting);
    const source = fileOf(this.#contentOf(itemId));
    if (!source) throw new CoreError({ kind: "NotFound", message: "the message carries no file" });
    return this.#parts.library.whole(source, most);
  }

  async saveFile(itemId: ItemId, path: string): Promise<void> {
    await writeWhole(path, await this.#file(itemId));
  }

  /** A GIF is sent as a picture of its own, so that whoever reads it asks no other service. */
  async sendGif(gif: Gif, reply?: ReplyTarget): Promise<void> {
    const file = sentFileOf(gif);
    if (!file) throw new CoreError({ kind: "NotFound", message: "the GIF has no file to send" });
    const { url, width, height } = file;
    const bytes = await this.#parts.gifs.bytes(url);
    const outcome = await this.composer().sendFiles(
      [{ bytes, name: `${gif.slug}.gif`, mimeType: "image/gif", width, height }],
      "",
      reply,
    );
    if (outcome.kind !== "Sent") throw new CoreError({ kind: "Failed", message: "the GIF could not be sent" });
  }

  // Link previews

  async linkPreview(itemId: ItemId): Promise<LinkPreview | undefined> {
    const page = await this.#linkedPage(itemId);
    return page && linkPreviewOf(page.link, page.about);
  }

  async linkPicture(itemId: ItemId, width: number, height: number): Promise<Uint8Array> {
    const page = await this.#linkedPage(itemId);
    const address = page && pictureOf(page.about);
    if (address === undefined) throw new CoreError({ kind: "NotFound", message: "the link has no picture" });
    return this.#parts.library.fitted({ address, key: undefined }, width, height);
  }

  async removeLinkPreview(itemId: ItemId): Promise<void> {
    await this.#parts.acting.removeLinkPreviews(this.stored(itemId));
  }

  /** The event of a row, also of one that is not in the timeline any more. */
  stored(itemId: ItemId): StoredEvent {
    const { ids, context, view } = this.#parts;
    const eventId = ids.eventOf(itemId);
    const stored = eventId === undefined ? undefined : (context.events.byId(eventId) ?? this.#justSent(itemId));
    if (stored?.room !== view.room) throw unknownHere("message");
    return stored;
  }

  /** A message that was refused, or that waits and says why. */
  held(itemId: ItemId): OutgoingMessage | undefined {
    const message = this.#outgoing(itemId);
    return message && isHeld(message) ? message : undefined;
  }

  /** A message that could not be sent. */
  refused(itemId: ItemId): OutgoingMessage | undefined {
    const message = this.#outgoing(itemId);
    return message?.state === "Failed" ? message : undefined;
  }

  #contentOf(itemId: ItemId): Content {
    return currentContent(this.stored(itemId), this.#parts.context.events).content;
  }

  /** A message that the homeserver has taken and no sync has brought back yet. */
  #justSent(itemId: ItemId): StoredEvent | undefined {
    const message = this.#outgoing(itemId);
    return message && outgoingEvent(message, this.#parts.view);
  }

  #outgoing(itemId: ItemId): OutgoingMessage | undefined {
    const { ids, outbox, view } = this.#parts;
    const message = outbox.get(ids.transactionOf(itemId) ?? "");
    return message?.roomId === view.roomId ? message : undefined;
  }

  /** The file of a message that is still on its way out. */
  #waitingFile(itemId: ItemId): StagedFile | undefined {
    return this.#outgoing(itemId)?.file;
  }

  /**
   * What the homeserver knows of the page that a message links to. It is not asked about links in encrypted rooms: that
   * would tell it what people talk about there.
   */
  async #linkedPage(itemId: ItemId): Promise<{ readonly link: string; readonly about: Content } | undefined> {
    const { context, view } = this.#parts;
    if (context.rooms.room(view.roomId)?.encryption) return undefined;
    const stored = this.stored(itemId);
    const content = this.#contentOf(itemId);
    const previews = content[LINK_PREVIEWS];
    const { link } = this.#textOf(itemId, PORTION);
    if (link === undefined || (Array.isArray(previews) && previews.length === 0)) return undefined;
    const about = await this.#parts.pageAbout(link, stored.event.origin_server_ts);
    return about && { link, about };
  }
}

/** Whether the row is an event of the room's history. */
const isPlaced = (row: MessageItem): row is MessageItem & { readonly eventId: string } =>
  row.eventId !== undefined && !row.isLocalEcho;
