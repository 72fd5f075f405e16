import { randomUUID } from "node:crypto";
import { CoreError } from "../../shared/core-error.ts";
import { bareEmoji } from "../../shared/core-port/emoji.ts";
import type { ItemId, PollAnswerId } from "../../shared/core-port/identifiers.ts";
import { markdownOf } from "../../shared/markup/writer.ts";
import { isRedacted, POLL_START } from "../events/event-kinds.ts";
import { currentContent, textOf } from "../events/message-content.ts";
import { pollOf, questionOf } from "../events/poll-content.ts";
import type { RoomView } from "../events/room-view.ts";
import { type Content, type MatrixEvent, record, text } from "../matrix-event.ts";
import { editContent, replacing, type Saying } from "../sending/outgoing-content.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { documentOfBlocks } from "../text/written-message.ts";
import { type SendChange, sendLoose } from "./changing.ts";
import type { DeleteEvent } from "./deleting.ts";
import type { UnderWay } from "./under-way.ts";

/** A link preview list that is empty tells every client that the message is to show none. */
export const LINK_PREVIEWS = "com.beeper.linkpreviews";

/** What the reader does to messages that are there. All of it shows at once. */
export class Acting {
  readonly #context: SessionContext;
  readonly #view: RoomView;
  readonly #underWay: UnderWay;
  readonly #delete: DeleteEvent;
  readonly #sendChange: SendChange;

  constructor(
    context: SessionContext,
    view: RoomView,
    underWay: UnderWay,
    deleteEvent: DeleteEvent,
    sendChange: SendChange,
  ) {
    this.#context = context;
    this.#view = view;
    this.#underWay = underWay;
    this.#delete = deleteEvent;
    this.#sendChange = sendChange;
  }

  /**
   * Adds the reader's reaction or takes it away, as they see it; gives whether it is there then. It goes out once `sent`
   * gives the message's event: that may be on its way itself.
   */
  async react(
    itemId: ItemId,
    picked: string,
    event: string | undefined,
    sent: () => Promise<string>,
  ): Promise<boolean> {
    // Written as others have written it, so that every program counts it with theirs.
    const [first] = event === undefined ? [] : this.#reactions(event, picked);
    const key = (first && keyOf(first.event)) ?? picked;
    const last = this.#underWay.of(itemId, "Reaction").findLast((reaction) => isSameKey(reaction.key, key));
    const isAdded = !(last?.isAdded ?? (event !== undefined && this.#ownReactions(event, key).length > 0));
    await this.#underWay.show(itemId, { kind: "Reaction", key, isAdded }, () =>
      this.#context.turns.run(`react ${itemId} ${bareEmoji(key)}`, async () => {
        const eventId = await sent();
        const own = this.#ownReactions(eventId, key);
        if (!isAdded) for (const { event } of own) await this.#delete(this.#view.roomId, event.event_id);
        else if (own.length === 0) await this.#addReaction(eventId, key);
      }),
    );
    return isAdded;
  }

  #reactions(eventId: string, key: string): readonly StoredEvent[] {
    return this.#context.events
      .related(eventId, "m.annotation")
      .filter((reaction) => isSameKey(keyOf(reaction.event), key) && !isRedacted(reaction));
  }

  #ownReactions(eventId: string, key: string): readonly StoredEvent[] {
    return this.#reactions(eventId, key).filter(({ event }) => event.sender === this.#context.userId);
  }

  async #addReaction(eventId: string, key: string): Promise<void> {
    const content = { "m.relates_to": { rel_type: "m.annotation", event_id: eventId, key } };
    try {
      const reaction = { roomId: this.#view.roomId, type: "m.reaction", content };
      await sendLoose(this.#context, this.#context.homeserver, randomUUID(), reaction);
    } catch (error) {
      // Another device of the reader's was faster.
      if (!(error instanceof HomeserverError && error.code === "M_DUPLICATE_ANNOTATION")) throw error;
    }
  }

  async delete(eventId: string): Promise<void> {
    await this.#underWay.show(eventId, { kind: "Deletion" }, () => this.#delete(this.#view.roomId, eventId));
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
    await this.#underWay.show(poll.event.event_id, { kind: "Response", response }, () =>
      this.#sendChange(this.#view.roomId, poll.event.event_id, type, content),
    );
  }

  /** What the reader sees of a message: an edit that is still on its way counts. */
  #contentOf(stored: StoredEvent): Content {
    const edit = this.#underWay.of(stored.event.event_id, "Edit").at(-1);
    return edit?.content ?? currentContent(stored, this.#context.events).content;
  }

  async #replace(stored: StoredEvent, content: Content): Promise<void> {
    const edited = { ...record(content["m.new_content"]), ...relationOf(stored.event) };
    await this.#underWay.show(stored.event.event_id, { kind: "Edit", content: edited }, () =>
      this.#sendChange(this.#view.roomId, stored.event.event_id, stored.event.type, content),
    );
  }
}

function keyOf(event: MatrixEvent): string | undefined {
  return text(record(event.content["m.relates_to"])?.key);
}

const isSameKey = (one: string | undefined, other: string): boolean =>
  one !== undefined && bareEmoji(one) === bareEmoji(other);

function relationOf(event: MatrixEvent): Content {
  const relation = event.content["m.relates_to"];
  return relation === undefined ? {} : { "m.relates_to": relation };
}

export function pollStartOf(stored: StoredEvent): StoredEvent {
  if (POLL_START.includes(stored.event.type) && pollOf(stored.event.content)) return stored;
  throw new CoreError({ kind: "NotFound", message: "the message holds no poll" });
}
