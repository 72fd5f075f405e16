import { setTimeout as sleep } from "node:timers/promises";
import type { Content } from "../matrix-core/matrix-event.ts";
import type { TestAccount } from "./homeserver.ts";

interface ToldEvent {
  readonly event_id: string;
  readonly type: string;
  readonly state_key?: string;
  readonly content: Content;
  readonly unsigned?: { readonly redacted_because?: object };
}

interface Told {
  readonly rooms?: {
    readonly join?: Record<
      string,
      {
        readonly state: { readonly events: readonly ToldEvent[] };
        readonly timeline: { readonly events: readonly ToldEvent[] };
        readonly unread_notifications: { readonly notification_count: number };
      }
    >;
  };
}

const path = (roomId: string, ...rest: readonly string[]): string =>
  ["/rooms", ...[roomId, ...rest].map(encodeURIComponent)].join("/");

/** Another device of a reader's, by plain requests: what the homeserver has of theirs, and what they decide there. */
export class Phone {
  readonly account: TestAccount;
  readonly userId: string;
  #syncs = 0;

  constructor(account: TestAccount) {
    this.account = account;
    this.userId = account.userId;
  }

  /** What isn't there is nothing. */
  async #get<Answer>(path: string): Promise<Answer | undefined> {
    return this.account.call<Answer>("GET", path).catch(() => undefined);
  }

  /** The homeserver gives the same answer for a while to whoever asks the same. */
  async #sync(filter: object): Promise<Told> {
    this.#syncs += 1;
    return this.account.call(
      "GET",
      `/sync?filter=${encodeURIComponent(JSON.stringify(filter))}&timeout=${this.#syncs}`,
    );
  }

  state = async (roomId: string, type: string, key = ""): Promise<Content | undefined> =>
    this.#get(path(roomId, "state", type, key));

  profile = async (): Promise<Content | undefined> => this.#get(`/profile/${encodeURIComponent(this.userId)}`);

  setState = (roomId: string, type: string, content: Content, key = ""): Promise<string> =>
    this.account.putState(roomId, type, key, content);

  async membership(roomId: string, userId = this.userId): Promise<unknown> {
    return (await this.state(roomId, "m.room.member", userId))?.membership;
  }

  /** Whoever stands so already stays so. */
  async moderate(how: "kick" | "ban" | "unban" | "invite", roomId: string, userId: string): Promise<void> {
    await this.account.call("POST", path(roomId, how), { user_id: userId }).catch(() => undefined);
  }

  /** What was written in a room and not deleted, the oldest first. */
  async events(roomId: string, ...types: readonly string[]): Promise<readonly ToldEvent[]> {
    const filter = encodeURIComponent(JSON.stringify({ types }));
    const messages = `${path(roomId, "messages")}?dir=b&limit=500&filter=${filter}`;
    const told = await this.#get<{ chunk: readonly ToldEvent[] }>(messages);
    return (told?.chunk ?? []).filter(({ unsigned }) => !unsigned?.redacted_because).toReversed();
  }

  /** The texts of a room's messages, each as it was edited last. */
  async texts(roomId: string): Promise<readonly unknown[]> {
    const messages = await this.events(roomId, "m.room.message");
    const relationOf = ({ content }: ToldEvent) => content["m.relates_to"] as Content | undefined;
    const isEdit = (event: ToldEvent): boolean => relationOf(event)?.rel_type === "m.replace";
    return messages
      .filter((event) => !isEdit(event))
      .map(({ event_id, content }) => {
        const last = messages.findLast((event) => isEdit(event) && relationOf(event)?.event_id === event_id);
        return ((last?.content["m.new_content"] as Content | undefined) ?? content).body;
      });
  }

  async edit(roomId: string, eventId: string, body: string): Promise<void> {
    await this.account.say(roomId, `* ${body}`, {
      "m.new_content": { msgtype: "m.text", body },
      "m.relates_to": { rel_type: "m.replace", event_id: eventId },
    });
  }

  /** What was said about an event, such as a reaction or a vote, the oldest first. */
  async about(roomId: string, eventId: string, type: string): Promise<readonly Content[]> {
    const contents = (await this.events(roomId, type)).map(({ content }) => content);
    return contents.filter((content) => (content["m.relates_to"] as Content | undefined)?.event_id === eventId);
  }

  /** A reaction that is there already stays. */
  async react(roomId: string, eventId: string, key: string): Promise<void> {
    const content = { "m.relates_to": { rel_type: "m.annotation", event_id: eventId, key } };
    await this.account.send(roomId, "m.reaction", content).catch(() => undefined);
  }

  /** Takes all reactions off a message. */
  async unreact(roomId: string, eventId: string): Promise<void> {
    for (const { event_id, content } of await this.events(roomId, "m.reaction")) {
      if ((content["m.relates_to"] as Content).event_id !== eventId) continue;
      await this.account.call("PUT", path(roomId, "redact", event_id, event_id.slice(1, 9)), {});
    }
  }

  /** The account's own data, or that of one of its rooms. */
  data = async (type: string, roomId?: string): Promise<Content | undefined> => this.#get(this.#dataPath(type, roomId));

  async setData(type: string, content: object, roomId?: string): Promise<void> {
    await this.account.call("PUT", this.#dataPath(type, roomId), content);
  }

  #dataPath(type: string, roomId?: string): string {
    const room = roomId === undefined ? "" : `/rooms/${encodeURIComponent(roomId)}`;
    return `/user/${encodeURIComponent(this.userId)}${room}/account_data/${type}`;
  }

  /** How many messages wait in a room, as the homeserver counts them, and up to which it is read. */
  async reading(roomId: string): Promise<readonly unknown[]> {
    const { rooms } = await this.#sync({ room: { rooms: [roomId] } });
    const marker = await this.data("m.fully_read", roomId);
    return [rooms?.join?.[roomId]?.unread_notifications.notification_count, marker?.event_id];
  }

  async read(roomId: string, eventId: string): Promise<void> {
    await this.account.call("POST", path(roomId, "read_markers"), { "m.fully_read": eventId, "m.read": eventId });
  }

  /** The events of a type that are in force in the account's rooms. */
  async #states(type: string): Promise<readonly ToldEvent[]> {
    const types = [type];
    const { rooms } = await this.#sync({ room: { state: { types }, timeline: { types } } });
    return Object.values(rooms?.join ?? {}).flatMap(({ state, timeline }) => {
      const all = [...state.events, ...timeline.events];
      return all.filter(({ state_key }, index) => all.findLastIndex((one) => one.state_key === state_key) === index);
    });
  }

  async roomsNamed(name: string): Promise<number> {
    return (await this.#states("m.room.name")).filter(({ content }) => content.name === name).length;
  }

  /** Changes the account's profile, and waits until the homeserver has told all of its rooms. */
  async setProfile(field: string, value: string): Promise<void> {
    await this.account.call("PUT", `/profile/${encodeURIComponent(this.userId)}/${field}`, { [field]: value });
    const isTold = ({ state_key, content }: ToldEvent): boolean =>
      state_key !== this.userId || content[field] === value;
    while (!(await this.#states("m.room.member")).every(isTold)) await sleep(1000);
  }
}
