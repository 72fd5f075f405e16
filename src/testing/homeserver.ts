import { randomBytes } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";

/** What the driver needs of a new room. Everything left out takes the server's own default. */
interface NewRoom {
  readonly name?: string;
  readonly topic?: string;
  readonly encrypted?: boolean;
  readonly direct?: boolean;
  readonly space?: boolean;
  /** Anyone may join; else by invitation. */
  readonly open?: boolean;
  readonly invite?: readonly TestAccount[];
  /** The space that lists the room, where `owner` may change the space. */
  readonly within?: string;
}

export interface Registration {
  readonly user_id: string;
  readonly access_token: string;
  readonly device_id: string;
}

/** Somebody on the test homeserver, driven by plain requests: whoever is not under test. */
export class TestAccount {
  readonly homeserver: string;
  readonly userId: string;
  readonly password: string;
  readonly accessToken: string;
  readonly deviceId: string;
  #transactions = 0;

  constructor(homeserver: string, password: string, registration: Registration) {
    this.homeserver = homeserver;
    this.password = password;
    this.userId = registration.user_id;
    this.accessToken = registration.access_token;
    this.deviceId = registration.device_id;
  }

  /** The name to sign in with. */
  get userName(): string {
    return this.userId.slice(1).replace(/:.*/, "");
  }

  /** One request of the client-server interface; `path` begins behind `/_matrix/client/v3`. */
  async call<Answer = unknown>(method: string, path: string, body?: unknown): Promise<Answer> {
    return request<Answer>(this.homeserver, method, path, body, this.accessToken);
  }

  async createRoom({ name, topic, encrypted, direct, space, open, invite, within }: NewRoom = {}): Promise<string> {
    const { room_id } = await this.call<{ room_id: string }>("POST", "/createRoom", {
      ...(name === undefined ? {} : { name }),
      ...(topic === undefined ? {} : { topic }),
      preset: open ? "public_chat" : direct ? "trusted_private_chat" : "private_chat",
      is_direct: direct ?? false,
      invite: invite?.map((person) => person.userId) ?? [],
      ...(space ? { creation_content: { type: "m.space" } } : {}),
      initial_state: encrypted
        ? [{ type: "m.room.encryption", state_key: "", content: { algorithm: "m.megolm.v1.aes-sha2" } }]
        : [],
    });
    if (within !== undefined) await this.list(room_id, within);
    return room_id;
  }

  /** Lists a room in a space. */
  async list(roomId: string, spaceId: string, order?: string): Promise<void> {
    const via = [this.userId.replace(/^[^:]*:/, "")];
    await this.putState(spaceId, "m.space.child", roomId, { via, ...(order === undefined ? {} : { order }) });
    await this.putState(roomId, "m.space.parent", spaceId, { via, canonical: true });
  }

  async putState(roomId: string, type: string, key: string, content: object): Promise<string> {
    const path = `/rooms/${encodeURIComponent(roomId)}/state/${encodeURIComponent(type)}/${encodeURIComponent(key)}`;
    return (await this.call<{ event_id: string }>("PUT", path, content)).event_id;
  }

  async invite(roomId: string, person: TestAccount): Promise<void> {
    await this.call("POST", `/rooms/${encodeURIComponent(roomId)}/invite`, { user_id: person.userId });
  }

  async join(roomId: string): Promise<void> {
    await this.call("POST", `/join/${encodeURIComponent(roomId)}`, {});
  }

  async leave(roomId: string): Promise<void> {
    await this.call("POST", `/rooms/${encodeURIComponent(roomId)}/leave`, {});
  }

  /** Sends an event in the clear and gives its id. */
  async send(roomId: string, type: string, content: object): Promise<string> {
    this.#transactions += 1;
    const path = `/rooms/${encodeURIComponent(roomId)}/send/${type}/test-${this.#transactions}`;
    return (await this.call<{ event_id: string }>("PUT", path, content)).event_id;
  }

  async say(roomId: string, body: string, more: object = {}): Promise<string> {
    return this.send(roomId, "m.room.message", { msgtype: "m.text", body, ...more });
  }

  /** Says something at a time in the past. The test homeserver lets those do so whose accounts begin with "elder". */
  async sayAt(time: Date, roomId: string, body: string): Promise<void> {
    this.#transactions += 1;
    const path = `/rooms/${encodeURIComponent(roomId)}/send/m.room.message/test-${this.#transactions}`;
    const asThen = new URLSearchParams({ user_id: this.userId, ts: `${time.getTime()}` });
    await request(this.homeserver, "PUT", `${path}?${asThen}`, { msgtype: "m.text", body }, "chronicle");
  }

  /** Says `count` things one after another, in their order: "message 1", "message 2" and so on. */
  async chatter(roomId: string, count: number, textOf = (number: number) => `message ${number}`): Promise<string[]> {
    const ids: string[] = [];
    for (let number = 1; number <= count; number += 1) ids.push(await this.say(roomId, textOf(number)));
    return ids;
  }

  /**
   * Waits until so many devices of the account have handed in their keys, which they do a moment after their sign-in. Whoever
   * writes to one before that writes what it can never read.
   */
  async untilReachable(count = 1): Promise<void> {
    for (let devices = 0; devices < count; await sleep(50)) {
      const known = await this.call<{ device_keys: Record<string, object> }>("POST", "/keys/query", {
        device_keys: { [this.userId]: [] },
      });
      devices = Object.keys(known.device_keys[this.userId] ?? {}).length;
    }
  }

  async setDisplayName(displayname: string): Promise<void> {
    await this.call("PUT", `/profile/${encodeURIComponent(this.userId)}/displayname`, { displayname });
  }
}

/** A new account. The given name is only its beginning: accounts of tests that run side by side never meet. */
export async function newAccount(homeserver: string, name = "somebody"): Promise<TestAccount> {
  const username = `${name}-${randomBytes(4).toString("hex")}`;
  const password = `password of ${username}`;
  const registration = await request<Registration>(homeserver, "POST", "/register", {
    username,
    password,
    auth: { type: "m.login.dummy" },
  });
  return new TestAccount(homeserver, password, registration);
}

/** Runs one job a number of times, some at once: for bulk set-up. */
export async function inBulk<Result>(
  count: number,
  job: (index: number) => Promise<Result>,
  atOnce = 6,
): Promise<Result[]> {
  const results: Result[] = [];
  let next = 0;
  const worker = async (): Promise<void> => {
    while (next < count) {
      const index = next;
      next += 1;
      results[index] = await job(index);
    }
  };
  await Promise.all(Array.from({ length: atOnce }, worker));
  return results;
}

async function request<Answer>(
  homeserver: string,
  method: string,
  path: string,
  body?: unknown,
  accessToken?: string,
): Promise<Answer> {
  const answer = await fetch(`${homeserver}/_matrix/client/v3${path}`, {
    method,
    headers: {
      "content-type": "application/json",
      ...(accessToken === undefined ? {} : { authorization: `Bearer ${accessToken}` }),
    },
    ...(body === undefined ? {} : { body: JSON.stringify(body) }),
  });
  const value = (await answer.json()) as Answer;
  if (!answer.ok) throw new Error(`${method} ${path} was answered ${answer.status}: ${JSON.stringify(value)}`);
  return value;
}
