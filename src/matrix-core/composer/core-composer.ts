/*
 * Takes what a reader writes in one room or thread and makes messages, commands or refusals of it.
 * A text is first checked for a mistyped command, then run as a command or turned into content for
 * the outbox. Leaving and moderating are not carried out here: they come back as outcomes for the
 * caller to act on. The draft learns of a send as soon as it starts, and the text leaves it once
 * the message is handed over. Messages that could not be sent are retried, cancelled and rewritten
 * in the outbox, while edits of stored messages and reactions go through `acting`.
 */
import { CoreError, reasonOf } from "../../shared/core-error.ts";
import type {
  CommandRefusal,
  CompletionList,
  CompletionRow,
  ComposerFile,
  FilesOutcome,
  OversizedFile,
  ReplyTarget,
  SendOutcome,
} from "../../shared/core-port/composing.ts";
import type { ItemId, SpaceId } from "../../shared/core-port/identifiers.ts";
import type { SendFailure } from "../../shared/core-port/messages.ts";
import { type EditorDocument, EMPTY_DOCUMENT } from "../../shared/markup/document.ts";
import { documentOfMarkdown } from "../../shared/markup/reader.ts";
import {
  type ComposerCommand,
  commandOf,
  isModerating,
  type ModeratingCommand,
  SLASH_COMMANDS,
} from "../../shared/slash-commands.ts";
import { answeredBy, threadRootOf } from "../events/event-kinds.ts";
import { memberFace, nameAmongOthers } from "../events/face.ts";
import { friendsOf } from "../events/friends.ts";
import type { RoomView } from "../events/room-view.ts";
import type { CoreComposer } from "../interface.ts";
import { type Content, record, texts } from "../matrix-event.ts";
import type { Outbox, OutgoingMessage } from "../sending/outbox.ts";
import {
  fileContent,
  type MessagePlace,
  placeInThread,
  rewritten,
  type Saying,
  textContent,
} from "../sending/outgoing-content.ts";
import { failureOf } from "../sending/send-failure.ts";
import type { StagedFile } from "../sending/staged-files.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Membership } from "../storage/room-store.ts";
import type { Acting } from "../timeline/acting.ts";
import type { OpenTimeline } from "../timeline/open-timeline.ts";
import { mistyped, namedPerson, plainWords, sayingOf, shapedBy } from "./commands.ts";
import type { Completions } from "./completions.ts";
import type { Draft } from "./drafts.ts";
import type { typingNoticeIn } from "./typing-notice.ts";

const MESSAGE = "m.room.message";

interface ComposerParts {
  readonly context: SessionContext;
  readonly view: RoomView;
  /**
   * Undefined in the box of the room itself; a reply written there can still end up in a thread,
   * see `#place`.
   */
  readonly threadRootId: string | undefined;
  readonly timeline: OpenTimeline;
  readonly acting: Acting;
  readonly outbox: Outbox;
  /** Takes a message back that waits. */
  readonly cancel: (message: Pick<OutgoingMessage, "roomId" | "transactionId">) => void;
  readonly draft: Draft;
  readonly typingNotice: ReturnType<typeof typingNoticeIn>;
  readonly completions: Completions;
  /** The largest file that the homeserver takes. */
  readonly uploadLimit: () => Promise<number | undefined>;
  /**
   * Readies a text to go out. Emoticons turn into emoji, if the reader wants that; in an edited text those that weren't there
   * before.
   */
  readonly readied: (document: EditorDocument, before?: EditorDocument) => Promise<EditorDocument>;
  /**
   * Told of reactions that were added, not of those taken back.
   */
  readonly emojiUsed: (emoji: string) => void;
  /** Sends a text to somebody; gives the conversation that it went to. */
  readonly sendToPerson: (userId: string, document: EditorDocument) => Promise<string>;
}

/** The message box of an open timeline: everything that the reader writes there goes through it. */
export class Composer implements CoreComposer {
  readonly #parts: ComposerParts;
  /** The text that was sent last, on its way to the outbox. */
  #sending: Promise<unknown> | undefined;

  constructor(parts: ComposerParts) {
    this.#parts = parts;
  }

  /**
   * Not async itself: the draft gets the promise in the same step in which sending begins, so
   * whoever reads the draft from then on waits for the outcome.
   */
  send(markdown: string, reply?: ReplyTarget): Promise<SendOutcome> {
    const sending = this.#send(markdown, reply);
    this.#parts.draft.sending(sending);
    return sending;
  }

  async #send(markdown: string, reply?: ReplyTarget): Promise<SendOutcome> {
    // The reader is done typing, whatever becomes of the text: a command may still ask them something, or leave the room.
    this.#parts.typingNotice.end();
    // A slip ends the send before anything is run, and the text stays as the draft.
    const slip = mistyped(markdown);
    if (slip) return { kind: "Refused", ...slip };
    const command = commandOf(markdown);
    const outcome = command
      ? await this.#run(command.command, command.rest, markdown, reply)
      : await this.#sendText({ document: documentOfMarkdown(markdown) }, markdown, reply);
    // Counts whatever the outcome is, a refusal included, unless the command throws.
    if (command) this.#parts.completions.commandUsed(command.command);
    const { kind } = outcome;
    // "Sent" is missing here because the outbox gets `emptyBox` with the message. These two add no
    // message to this room's outbox, so the draft is emptied by hand. After a refusal, "Leave" or
    // "Moderate" the text stays.
    if (kind === "Messaged" || kind === "Blank") this.#parts.draft.sent(markdown);
    return outcome;
  }

  /**
   * Stages the files one after the other, then adds all messages in one call. If the third of five
   * files fails, the first two go out and the outcome is "Stopped" with index 2, the position of
   * the file that failed.
   */
  async sendFiles(files: readonly ComposerFile[], caption: string, reply?: ReplyTarget): Promise<FilesOutcome> {
    const { outbox, uploadLimit, view, readied } = this.#parts;
    this.#parts.typingNotice.end();
    const slip = mistyped(caption);
    if (slip) return { kind: "Refused", ...slip };
    const saying = sayingOf(caption);
    if ("reason" in saying) {
      const { command, reason } = saying;
      return { kind: "Refused", command, reason: reason === "DoesMore" ? "WithFiles" : reason };
    }
    // With an unknown limit no file counts as too large.
    const limit = (await uploadLimit()) ?? Number.POSITIVE_INFINITY;
    const oversized = files.flatMap(({ bytes }, index): OversizedFile[] =>
      bytes.length > limit ? [{ index, size: bytes.length }] : [],
    );
    // One file above the limit holds back all of them, before anything is staged. With a limit of
    // 10, files of 4 and 12 bytes give index 1 and size 12; a file of exactly 10 passes.
    if (oversized.length > 0) return { kind: "TooLarge", limit, oversized };

    const words = { ...saying, document: await readied(saying.document) };
    const place = this.#place(reply);
    const staged: { readonly file: StagedFile; readonly content: Content }[] = [];
    // Kept instead of thrown, so that the files staged before it still go out.
    let failure: unknown;
    for (const file of files) {
      try {
        // The text and the answer belong to the first file; the others follow it.
        const content =
          staged.length === 0
            ? fileContent(file, words, place)
            : fileContent(file, { document: EMPTY_DOCUMENT }, { thread: place.thread });
        // The content is made before the file is put away: if making it throws, no staged file is
        // left without a message.
        staged.push({ file: await outbox.files.put(file.bytes, file.picture), content });
      } catch (error) {
        failure = error;
        break;
      }
    }
    try {
      // `emptyBox` goes with the first message, as that one carries the caption. If the very first
      // file fails, nothing is added and the caption stays in the draft.
      outbox.add(
        ...staged.map((message, index) => ({
          ...message,
          ...(index === 0 ? { emptyBox: () => this.#parts.draft.sentWithFiles(caption) } : {}),
          roomId: view.roomId,
          thread: place.thread?.rootId,
          type: MESSAGE,
          failure: this.#failure(),
        })),
      );
    } catch (error) {
      // No message waits for them.
      await Promise.allSettled(staged.map(({ file }) => outbox.files.remove(file.name)));
      // The error of the outbox is the one passed on, even if removing a staged file failed as
      // well.
      throw error;
    }
    if (staged.length === files.length) return { kind: "Sent" };
    return {
      kind: "Stopped",
      index: staged.length,
      error: { kind: failure instanceof CoreError ? failure.kind : "Failed", message: reasonOf(failure) },
    };
  }

  async retry(itemId: ItemId): Promise<void> {
    this.#parts.outbox.retry(this.#held(itemId));
  }

  async cancel(itemId: ItemId): Promise<void> {
    this.#parts.cancel({ roomId: this.#parts.view.roomId, transactionId: this.#held(itemId) });
  }

  /**
   * `from` is the text that the writer began with. If the message reads differently by now, the
   * edit is refused instead of overwriting the other change; without `from` the text is compared
   * with itself and passes.
   */
  async edit(itemId: ItemId, markdown: string, from?: string): Promise<void> {
    const { timeline, acting, outbox, readied } = this.#parts;
    const text = await timeline.editTextOf(itemId);
    if (text !== (from ?? text)) throw new CoreError({ kind: "EditedSince", message: "another device was faster" });
    // The old text goes along so that an emoticon that already stood there isn't turned into an
    // emoji.
    const before = documentOfMarkdown(text);
    const saying = sayingOf(markdown);
    if ("reason" in saying) throw new CoreError({ kind: saying.reason, message: "an edit carries out no command" });
    const words = { ...saying, document: await readied(saying.document, before) };
    const refused = timeline.refused(itemId);
    // A message that was refused still lies in the outbox and is rewritten there; any other is
    // edited through `acting`.
    if (!refused) {
      // Just a text that is too long gets an error of its own kind; every other error passes
      // through unchanged.
      return acting.edit(timeline.stored(itemId), words).catch((error: unknown) => {
        const { kind, message } = failureOf(error, "Message");
        throw kind === "TooLong" ? new CoreError({ kind, message }) : error;
      });
    }
    const { transactionId, content } = refused;
    // The transaction id stays the same, so the waiting message is replaced and no second one is
    // added. Whom the reply alerted is read from the old content, since the new words don't tell.
    outbox.rewrite(transactionId, rewritten(content, words, this.#alertedBy(content)));
  }

  async lastEditable(): Promise<ItemId | undefined> {
    // What was sent right before is the message that its writer means.
    await this.#sending;
    return this.#parts.timeline.lastEditable();
  }

  async react(itemId: ItemId, reaction: string): Promise<boolean> {
    const { timeline, acting, emojiUsed } = this.#parts;
    // A message on its way is not looked up as a stored one; `acting` then gets no event id.
    const eventId = timeline.isOnItsWay(itemId) ? undefined : timeline.stored(itemId).event.event_id;
    const isAdded = await acting.react(itemId, reaction, eventId);
    if (isAdded) emojiUsed(reaction);
    return isAdded;
  }

  typing(on: boolean): Promise<void> {
    const { context, view, typingNotice } = this.#parts;
    // Starts with the typing and isn't waited for, so the typing notice goes out without delay.
    if (on) void context.encryption.prepare(view.roomId);
    return typingNotice.set(on);
  }

  complete(list: CompletionList, query: string, spaceId?: SpaceId): Promise<readonly CompletionRow[]> {
    return this.#parts.completions.complete(list, query, spaceId);
  }

  completeBanned(query: string): Promise<readonly CompletionRow[]> {
    return this.#parts.completions.people(query, "ban");
  }

  completeOthers(query: string): Promise<readonly CompletionRow[]> {
    return this.#parts.completions.people(query, "join");
  }

  /** Sends a text, which stood in the box as `markdown`. */
  async #sendText(saying: Saying, markdown: string, reply?: ReplyTarget): Promise<SendOutcome> {
    const { outbox, view, readied, draft } = this.#parts;
    // Settled before the first wait, so the message goes where the reply pointed when it was sent.
    const place = this.#place(reply);
    const words = readied(saying.document);
    // Lets `lastEditable` wait for a text that is still being readied; a failure is swallowed here
    // and reaches the sender through `words`. Between the wait for `words` and `outbox.add` there
    // must be no further wait, or `lastEditable` could look before the message is there.
    this.#sending = words.catch(() => undefined);
    const content = textContent({ ...saying, document: await words }, place);
    // Nothing is added for an empty text, so `emptyBox` never runs; `#send` clears the draft
    // instead.
    if (!content) return { kind: "Blank" };
    const thread = place.thread?.rootId;
    // Compares with the text as it stood in the box: for "/me waves" the draft holds the whole
    // line, not just "waves".
    const emptyBox = (): void => draft.sent(markdown);
    outbox.add({ roomId: view.roomId, thread, type: MESSAGE, content, failure: this.#failure(), emptyBox });
    return { kind: "Sent" };
  }

  /**
   * The order matters: moderating, leaving and "Msg" come before the check of `maySend`, because
   * they write nothing into this room. Somebody who may not write here can still message a person.
   */
  async #run(command: ComposerCommand, rest: string, markdown: string, reply?: ReplyTarget): Promise<SendOutcome> {
    const refused = (refusal: CommandRefusal): SendOutcome => ({ kind: "Refused", command, ...refusal });
    if (isModerating(command)) return this.#moderate(command, rest, refused);
    if (command === "Leave") return { kind: "Leave" };
    if (command === "Msg") return this.#message(rest, refused);
    if (!this.#parts.view.maySend) return refused({ reason: "NotAllowed" });
    const saying = shapedBy(command, rest);
    return saying === "NeedsText" ? refused({ reason: saying }) : this.#sendText(saying, markdown, reply);
  }

  /**
   * Finds out whom the command means and whether the reader may do it, and gives that back without
   * doing it. The right comes first, so that no members are loaded for a reader who lacks it.
   */
  async #moderate(
    command: ModeratingCommand,
    rest: string,
    refused: (refusal: CommandRefusal) => SendOutcome,
  ): Promise<SendOutcome> {
    const { context, view } = this.#parts;
    const { right, person: among } = SLASH_COMMANDS[command];
    if (!view.may(right)) return refused({ reason: "NotAllowed" });
    const isForBanned = among === "Banned";
    const memberships: readonly Membership[] = isForBanned ? ["ban"] : ["join", "invite", "knock"];
    const membershipOf = (userId: string) => context.rooms.shownMember(view.room, userId)?.membership;
    // With an empty list nobody can be found by display name, so a match here is somebody given by
    // user id.
    const named = namedPerson(rest, []);
    // Somebody given by id needs no member list if the store knows them already, and for a ban not
    // even that. Otherwise the members are loaded and the search runs again.
    const isKnown = "userId" in named && (command === "Ban" || membershipOf(named.userId) !== undefined);
    const person = isKnown ? named : namedPerson(rest, await this.#people(memberships));
    if ("reason" in person) return refused(person);
    // A ban keeps people out who never came.
    const isThere = command === "Ban" || memberships.some((one) => one === membershipOf(person.userId));
    const { displayName } = view.face(person.userId);
    if (!isThere) return refused({ reason: "NotInRoom", person: displayName });
    // Whoever is banned has left the room, so rank is compared for the other commands only.
    if (!isForBanned && !view.outranks(person.userId)) return refused({ reason: "NotAllowed" });
    return {
      kind: "Moderate",
      command,
      userId: person.userId,
      displayName,
      ...(person.rest === "" ? {} : { reason: plainWords(person.rest) }),
    };
  }

  async #message(rest: string, refused: (refusal: CommandRefusal) => SendOutcome): Promise<SendOutcome> {
    // Whoever is mentioned is known without a look at all the others.
    const mentioned = namedPerson(rest, []);
    // A friend may be meant who isn't in this room, where somebody else can go by their name.
    const people = async () => [...(await this.#people(["join", "invite"])), ...friendsOf(this.#parts.context.rooms)];
    // The members are loaded only if nobody was mentioned, as `people` is a function that runs on
    // demand.
    const person = "userId" in mentioned ? mentioned : namedPerson(rest, await people(), true);
    if ("reason" in person) return refused(person);
    if (person.rest === "") return refused({ reason: "NeedsText" });
    // If sending fails, the error passes through `#send` before the draft is emptied, so the text
    // stays.
    return { kind: "Messaged", roomId: await this.#parts.sendToPerson(person.userId, documentOfMarkdown(person.rest)) };
  }

  /** By their own names, as people type them: no id stands behind them. */
  async #people(memberships: readonly Membership[]) {
    const { context, view } = this.#parts;
    // Must come before the members are read, or the list could lack some of them.
    await context.loadMembers(view.roomId);
    return context.rooms
      .shownMembers(view.room, ...memberships)
      .map(({ userId, event }) => ({ userId, displayName: nameAmongOthers(memberFace(userId, event)) }));
  }

  /** Why a message can't go out as things are. It is kept all the same: nobody likes to lose what they wrote. */
  #failure(): SendFailure | undefined {
    return this.#parts.view.maySend ? undefined : { kind: "NotAllowed", message: "the reader may not write here" };
  }

  /**
   * Works out what a message answers, whom it alerts for that and which thread it belongs to.
   * Without a reply, in the room's own box, all three are undefined.
   */
  #place(reply?: ReplyTarget): MessagePlace {
    const { timeline, view, context } = this.#parts;
    const stored = reply && timeline.stored(reply.itemId);
    const answered = stored?.event;
    // Readers who answer themselves are not alerted, even if the reply asks for it.
    const isAlerted = reply?.mentionsAuthor === true && answered?.sender !== view.userId;
    // A jump shows a thread's reply in its room too. What answers it belongs beside it.
    const threadRootId = this.#parts.threadRootId ?? (stored && threadRootOf(stored));
    return {
      answers: answered?.event_id,
      alerts: isAlerted ? answered?.sender : undefined,
      thread: threadRootId === undefined ? undefined : placeInThread(threadRootId, context.events),
    };
  }

  /** Whom a reply alerts because they wrote what it answers. */
  #alertedBy(reply: Content): readonly string[] {
    const answered = this.#parts.context.events.byId(answeredBy(reply) ?? "");
    // Keeps the author of the answered message and drops the others: if the content mentions A and
    // B and answers A, the result is A alone. If the answered event isn't known, nobody is left.
    return texts(record(reply["m.mentions"])?.user_ids).filter((person) => person === answered?.event.sender);
  }

  /**
   * Gives the transaction id by which the outbox knows a message, and throws "NotFound" for one
   * that the timeline doesn't hold, so `retry` and `cancel` can't touch it.
   */
  #held(itemId: ItemId): string {
    const held = this.#parts.timeline.held(itemId);
    if (held) return held.transactionId;
    throw new CoreError({ kind: "NotFound", message: "the message is not one that could not be sent" });
  }
}
