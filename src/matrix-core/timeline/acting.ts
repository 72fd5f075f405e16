import { CoreError } from "../../shared/core-error.ts";
import type { ItemId, PollAnswerId } from "../../shared/core-port/identifiers.ts";
import { markdownOf } from "../../shared/markup/writer.ts";
import { POLL_START } from "../events/event-kinds.ts";
import { currentContent, textOf } from "../events/message-content.ts";
import { pollOf, questionOf } from "../events/poll-content.ts";
import type { RoomView } from "../events/room-view.ts";
import { type Content, record } from "../matrix-event.ts";
import { editContent, replacing, type Saying } from "../sending/outgoing-content.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { documentOfBlocks } from "../text/written-message.ts";
import { type Changing, isSameKey, keyOf, reactionsTo } from "./changing.ts";
import type { Doing, UnderWay } from "./under-way.ts";

/** A link preview list that is empty tells every client that the message is to show none. */
export const LINK_PREVIEWS = "com.beeper.linkpreviews";

/** What the reader does to messages that are there. All of it shows at once. */
export class Acting {
  readonly #context: SessionContext;
  readonly #view: RoomView;
  readonly #underWay: UnderWay;
  readonly #changing: Changing;

  constructor(context: SessionContext, view: RoomView, underWay: UnderWay, changing: Changing) {
    this.#context = context;
    this.#view = view;
    this.#underWay = underWay;
    this.#changing = changing;
  }

  /**
   * Adds the reader's reaction or takes it away, as they see it; gives whether it is there then. It goes out once its message
   * has: that may be on its way itself, and has no `eventId` yet.
   */
  async react(itemId: ItemId, picked: string, eventId: string | undefined): Promise<boolean> {
    // Written as others have written it, so that every program counts it with theirs.
    const before = eventId === undefined ? [] : reactionsTo(this.#context, eventId, picked);
    const key = (before[0] && keyOf(before[0].event)) ?? picked;
    const last = this.#underWay.of(itemId, "Reaction").findLast((reaction) => isSameKey(reaction.key, key));
    const isAdded = !(last?.isAdded ?? before.some(({ event }) => event.sender === this.#context.userId));
    await this.#changing.react({ roomId: this.#view.roomId, itemId, key, isAdded });
    return isAdded;
  }

  async delete(eventId: string): Promise<void> {
    await this.#changing.delete({ roomId: this.#view.roomId, eventId });
  }

  /** The text of a message as the editor takes it. */
  editText(stored: StoredEvent): string {
    return markdownOf(documentOfBlocks(textOf(stored.event.type, this.#contentOf(stored), this.#view.nameOf).blocks));
  }

  async edit(stored: StoredEvent, saying: Saying): Promise<void> {
    await this.#replace(stored, editContent(stored.event.event_id, this.#contentOf(stored), saying));
  }

  /** Takes the previews of its links off a message, for everybody. */
  async removeLinkPreviews(stored: StoredEvent): Promise<void> {
    const { "m.relates_to": _, ...content } = this.#contentOf(stored);
    const next = { ...content, [LINK_PREVIEWS]: [] };
    await this.#replace(stored, replacing(stored.event.event_id, next, {}));
  }

  /** The reader's vote replaces the one before; without answers it is taken back. */
  async vote(poll: StoredEvent, answers: readonly PollAnswerId[]): Promise<void> {
    const { event } = poll;
    const relation = { "m.relates_to": { rel_type: "m.reference", event_id: event.event_id } };
    if (event.type === "m.poll.start") {
      await this.#respond(poll, "m.poll.response", { ...relation, "m.selections": answers });
    } else {
      const type = "org.matrix.msc3381.poll.response";
      await this.#respond(poll, type, { ...relation, [type]: { answers } });
    }
  }

  async endPoll(poll: StoredEvent): Promise<void> {
    const { event } = poll;
    const words = `The poll "${questionOf(event.content) ?? ""}" has closed.`;
    const relation = { "m.relates_to": { rel_type: "m.reference", event_id: event.event_id } };
    if (event.type === "m.poll.start") {
      await this.#respond(poll, "m.poll.end", { ...relation, "m.text": [{ body: words }] });
    } else {
      const type = "org.matrix.msc3381.poll.end";
      await this.#respond(poll, type, { ...relation, [type]: {}, "org.matrix.msc1767.text": words });
    }
  }

  async #respond(poll: StoredEvent, type: string, content: Content): Promise<void> {
    const event = { event_id: "", type, sender: this.#context.userId, origin_server_ts: Date.now(), content };
    const response = { ...poll, event, relation: undefined, transactionId: undefined };
    await this.#send(poll, type, content, { kind: "Response", response });
  }

  /** What the reader sees of a message: an edit that is still on its way counts. */
  #contentOf(stored: StoredEvent): Content {
    const edit = this.#underWay.of(stored.event.event_id, "Edit").at(-1);
    return edit?.content ?? currentContent(stored, this.#context.events).content;
  }

  async #replace(stored: StoredEvent, content: Content): Promise<void> {
    const relation = stored.event.content["m.relates_to"];
    const edited = { ...record(content["m.new_content"]), ...(relation !== undefined && { "m.relates_to": relation }) };
    await this.#send(stored, stored.event.type, content, { kind: "Edit", content: edited });
  }

  #send({ event }: StoredEvent, type: string, content: Content, shown: Doing): Promise<void> {
    return this.#changing.send({ roomId: this.#view.roomId, eventId: event.event_id, type, content, shown });
  }
}

export function pollStartOf(stored: StoredEvent): StoredEvent {
  if (POLL_START.includes(stored.event.type) && pollOf(stored.event.content)) return stored;
  throw new CoreError({ kind: "NotFound", message: "the message holds no poll" });
}
