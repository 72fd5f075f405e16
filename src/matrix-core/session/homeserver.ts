import { type Content, record, text } from "../matrix-event.ts";
import { Allowance, kindOf } from "./allowance.ts";
import {
  readContent,
  readContext,
  readEntered,
  readHierarchy,
  readHistory,
  readInvitations,
  readMembers,
  readNotifications,
  readPeople,
  readPublicRooms,
  readRelations,
  readRoomSummary,
  readSearch,
  readSingle,
  readSync,
  readWritten,
} from "./answers.ts";
import { whereNotOffered, whereRefused } from "./homeserver-error.ts";
import { askAgain } from "./wait-after.ts";

export type Presence = "online" | "unavailable" | "offline";

type Method = "GET" | "PUT" | "POST" | "DELETE";

export type Query = Readonly<Record<string, string | number | boolean | readonly string[] | undefined>>;

/** A part of a list: from where the answer before it ended. */
type Page = {
  readonly from?: string | undefined;
  readonly limit: number;
};

export interface RequestOptions {
  readonly query?: Query;
  readonly body?: object;
  /** What stands before the path; `/_matrix/client/v3` when left out. */
  readonly prefix?: string;
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal;
  /** Messages that have to wait let it go first. */
  readonly goesFirst?: boolean;
}

interface DownloadOptions extends RequestOptions {
  /** The most bytes that are of use; a larger file is not read to its end. */
  readonly most?: number | undefined;
}

/** What carries the requests: signs them with the session's token and renews that when it has run out. */
export interface Transport {
  /** Fails with a `HomeserverError`. */
  request(method: Method, path: string, options?: RequestOptions): Promise<unknown>;
  /**
   * The bytes of the answer as they are. However long they take to come, `timeoutMs` is for the silence between them.
   */
  download(path: string, options?: DownloadOptions): Promise<Uint8Array>;
  upload(bytes: Uint8Array, options: UploadOptions): Promise<string>;
}

interface UploadOptions {
  readonly mimeType: string;
  /** Left out where the name is a secret, as an encrypted file's is. */
  readonly name?: string;
  readonly signal?: AbortSignal;
  /** Hears now and then how many bytes have gone out. */
  readonly onProgress?: (bytes: number) => void;
}

/** Messages are short. One whose answer was lost can be sent again under its transaction id. */
const SEND_LIMIT_MS = 20_000;

/** What was sent longer ago is not sent again. */
const SENT_AGAIN_MS = 2 * 60_000;
const SENT_AGAIN_TRIES = 5;

const CLIENT_V1 = "/_matrix/client/v1";
const MEDIA = `${CLIENT_V1}/media`;
/** Where older homeservers have them. */
const OLDER_MEDIA = "/_matrix/media/v3";
/** Where lists of some rooms are to be had, until they have a place of their own. */
const ROOM_LISTS = "/_matrix/client/unstable/org.matrix.simplified_msc3575";
const OLDER_SUMMARY = "/_matrix/client/unstable/im.nheko.summary";

/** A path whose inserted parts are escaped, so that no id can reach another endpoint. */
function path(parts: TemplateStringsArray, ...values: readonly string[]): string {
  return parts.reduce((whole, part, index) => `${whole}${escaped(values[index - 1] ?? "")}${part}`);
}

/** Ids are shorter. With one that is longer than an address may be the homeserver would seem out of reach. */
const LONGEST_ID = 1000;

function escaped(id: string): string {
  if (id.length > LONGEST_ID) return escaped(id.slice(0, LONGEST_ID).toWellFormed());
  // However these are written, they are read as steps along the path. With a blank they are ids that nobody has.
  return encodeURIComponent(id === "." || id === ".." ? `${id} ` : id);
}

/**
 * Every request of the client-server interface that the core makes, one function each. Add what you need here, so that
 * nobody writes a path elsewhere. Each fails with a `HomeserverError`; its `kind` is what the page may see.
 *
 * Where the homeserver asks to wait they do so, and ask again. Only what is of no use later goes out by `transport` itself,
 * and what its caller repeats in its own way.
 *
 * The requests themselves are what the reader does. The same ones in `background` are for what nobody waits for: they let
 * the reader's go first, and wait for as long as it takes.
 */
export function homeserverOver(transport: Transport, userId: string, allowance = new Allowance()): Homeserver {
  const lane = (isBackground: boolean, end?: AbortSignal, gate?: Gate): Homeserver => {
    const { questions, changes } = requestsOver(transport, userId, allowance, isBackground, end, gate);
    const until: Homeserver["until"] = (earlier, next = gate, waits = isBackground) =>
      lane(waits, end ? AbortSignal.any([end, earlier]) : earlier, next);
    return { ...questions, ...changes, background, until };
  };
  const background = requestsOver(transport, userId, allowance, true).questions;
  return lane(false);
}

type MakeBody = () => Promise<object | undefined>;
type Requests = ReturnType<typeof requestsOver>;
type Asking = Requests["questions"];
type Changing = Requests["changes"];

/** The homeserver for whoever only asks. */
export interface Questions extends Asking {
  readonly background: Asking;
}
export interface Homeserver extends Questions, Changing {
  /**
   * Gives these requests so that none goes out after `end`. One that has gone out by then is seen through. `gate` is handed
   * each that may change something once there is room for it, and sends it.
   */
  until(end: AbortSignal, gate?: Gate, isBackground?: boolean): Homeserver;
}
export type Gate = <Answer>(send: () => Promise<Answer>) => Promise<Answer>;

function requestsOver(
  transport: Transport,
  userId: string,
  allowance: Allowance,
  isBackground: boolean,
  end?: AbortSignal,
  gate: Gate = (send) => send(),
) {
  /**
   * `end` ends the wait for room at the homeserver alone; the options' signal ends the request too. `make` gives the body once
   * there is room for the request; without one none goes out.
   */
  const request = (method: Method, path: string, options?: RequestOptions, make?: MakeBody): Promise<unknown> => {
    const send = async (): Promise<unknown> => {
      const body = await make?.();
      if (make && !body) return undefined;
      return transport.request(method, path, body ? { ...options, body } : options);
    };
    return allowance[options?.goesFirst ? "askFirst" : "ask"](
      kindOf(method, path),
      isBackground,
      () => (method === "GET" ? send() : gate(send)),
      options?.signal ?? end,
    );
  };
  const get = async (path: string, query?: Query, options?: RequestOptions): Promise<Content> => {
    const content = readContent(await request("GET", path, { ...options, ...(query ? { query } : {}) }));
    // A page that names itself as the next one is the last: it would be asked for without an end.
    const isLast = query?.from !== undefined && content.next_batch === query.from;
    return isLast ? { ...content, next_batch: undefined } : content;
  };
  /**
   * What is put in a place twice stands there once, and what is taken from it twice is gone. So it is sent again where only
   * the answer may have been lost, but not after a sleep: another device may have changed the same since. A homeserver that
   * goes down with the answer fails for a moment after that, and whoever heard of a failure then would find it done.
   */
  const once = (
    method: "PUT" | "DELETE",
    path: string,
    options: RequestOptions = {},
    make?: MakeBody,
  ): Promise<unknown> => {
    const began = Date.now();
    const askOnce = () => request(method, path, { ...options, timeoutMs: SEND_LIMIT_MS }, make);
    const again = whereRefused(["Network"], () => askAgain(askOnce, { tries: SENT_AGAIN_TRIES, closing: end }));
    return request(method, path, options, make).catch((error: unknown) => {
      if (Date.now() - began > SENT_AGAIN_MS) throw error;
      return again(error);
    });
  };
  const put = (path: string, body: object) => once("PUT", path, { body });
  const remove = (path: string) => once("DELETE", path);
  const post = (path: string, body: object = {}) => request("POST", path, { body });

  let hasOlderMedia = false;
  const media = async <Answer>(ask: (prefix: string) => Promise<Answer>): Promise<Answer> => {
    const askOlder = async (): Promise<Answer> => {
      // Kept only while it holds: a homeserver that was renewed gives newer files in the newer place alone.
      hasOlderMedia = false;
      const answer = await ask(OLDER_MEDIA);
      hasOlderMedia = true;
      return answer;
    };
    return hasOlderMedia ? askOlder() : ask(MEDIA).catch(whereNotOffered(askOlder));
  };
  const download = (path: string, options: DownloadOptions): Promise<Uint8Array> =>
    media((prefix) =>
      allowance.ask("download", isBackground, () => transport.download(path, { ...options, prefix }), options.signal),
    );

  /** What asks, what passes with the moment, as typing does, and what a dialogue waits for. */
  const questions = {
    upload: (bytes: Uint8Array, options: UploadOptions): Promise<string> =>
      allowance.ask("upload", isBackground, () => transport.upload(bytes, options), options.signal),

    /** What any homeserver answers without a thought. */
    versions: () => get("/versions", {}, { prefix: "/_matrix/client" }),
    sync: async (query: Query, options: RequestOptions) =>
      readSync(await transport.request("GET", "/sync", { ...options, query })),

    /** The reader's invitations, without a look at any other room. Not every homeserver offers that. */
    invitations: async (options: RequestOptions) => {
      const invitations = { ranges: [[0, 999]], filters: { is_invite: true }, required_state: [], timeline_limit: 0 };
      const body = { conn_id: "invitations", lists: { invitations } };
      return readInvitations(await transport.request("POST", "/sync", { ...options, prefix: ROOM_LISTS, body }));
    },

    // Rooms
    localAliases: (roomId: string) => get(path`/rooms/${roomId}/aliases`),
    directoryVisibility: async (roomId: string) => text((await get(path`/directory/list/room/${roomId}`)).visibility),
    publicRooms: async (body: object) => readPublicRooms(await post("/publicRooms", body)),
    resolveAlias: async (alias: string) => readRoomSummary(await get(path`/directory/room/${alias}`)).room_id,
    roomSummary: async (idOrAlias: string, via: readonly string[]) =>
      readRoomSummary(
        await get(path`/room_summary/${idOrAlias}`, { via }, { prefix: CLIENT_V1 }).catch(
          whereNotOffered(() => get(path`/summary/${idOrAlias}`, { via }, { prefix: OLDER_SUMMARY })),
        ),
      ),
    hierarchy: async (spaceId: string, query: Page & { max_depth?: number }) =>
      readHierarchy(await get(path`/rooms/${spaceId}/hierarchy`, query, { prefix: CLIENT_V1 })),

    // State
    stateContent: (roomId: string, type: string, key: string) => get(path`/rooms/${roomId}/state/${type}/${key}`),
    stateEvent: async (roomId: string, type: string, key: string) =>
      readSingle(await get(path`/rooms/${roomId}/state/${type}/${key}`, { format: "event" })),
    member: async (roomId: string, userId: string) =>
      readSingle(await get(path`/rooms/${roomId}/state/m.room.member/${userId}`, { format: "event" })),
    members: async (roomId: string) => readMembers(await get(path`/rooms/${roomId}/members`)),

    // History
    messages: async (roomId: string, query: Page & { dir: "b" | "f"; filter: string }) =>
      readHistory(await get(path`/rooms/${roomId}/messages`, query)),
    context: async (roomId: string, eventId: string, query: { limit: number; filter?: string }) =>
      readContext(await get(path`/rooms/${roomId}/context/${eventId}`, query)),
    event: async (roomId: string, eventId: string) => readSingle(await get(path`/rooms/${roomId}/event/${eventId}`)),
    relations: async (roomId: string, eventId: string, relationType: string, query: Page) =>
      readRelations(
        await get(path`/rooms/${roomId}/relations/${eventId}/${relationType}`, query, { prefix: CLIENT_V1 }),
      ),
    threads: async (roomId: string, query: Page) =>
      readRelations(await get(path`/rooms/${roomId}/threads`, query, { prefix: CLIENT_V1 })),
    search: async (criteria: object, next_batch: string | undefined, signal: AbortSignal) => {
      const body = { search_categories: { room_events: criteria } };
      return readSearch(await request("POST", "/search", { query: { next_batch }, body, signal }));
    },

    // Writing
    typing: (roomId: string, typing: boolean, timeout: number) =>
      transport.request("PUT", path`/rooms/${roomId}/typing/${userId}`, {
        body: typing ? { typing, timeout } : { typing },
      }),

    // The account's own data
    accountData: (type: string) => get(path`/user/${userId}/account_data/${type}`),
    /** A piece of the account's recovery, all of which is made anew where that breaks off. */
    putRecovery: (type: string, content: object) => put(path`/user/${userId}/account_data/${type}`, content),

    // People
    profile: (person: string) => get(path`/profile/${person}`),
    presence: (person: string) => get(path`/presence/${person}/status`),
    /** Its caller repeats it, and the reader, whose word counts already, is told of no wait. */
    setPresence: (presence: Presence, statusText?: string) =>
      transport.request("PUT", path`/presence/${userId}/status`, { body: { presence, status_msg: statusText } }),
    mutualRooms: async (person: string, options: RequestOptions) =>
      readContent(
        await transport.request("GET", "/mutual_rooms", { ...options, query: { user_id: person }, prefix: CLIENT_V1 }),
      ),
    searchPeople: async (searchTerm: string, limit: number) =>
      readPeople(await post("/user_directory/search", { search_term: searchTerm, limit })),

    // Alerts
    notifications: async (query: Page & { only: string }) => readNotifications(await get("/notifications", query)),

    // Media; `address` is what follows "mxc://"
    mediaConfig: () => media((prefix) => get("/config", {}, { prefix })),
    mediaFile: (address: string, options: DownloadOptions) => download(`/download/${mediaPath(address)}`, options),
    mediaThumbnail: (
      address: string,
      size: { width: number; height: number; method: "crop" | "scale" },
      options: DownloadOptions,
    ) => download(`/thumbnail/${mediaPath(address)}`, { ...options, query: size }),
    linkPreview: (url: string, time: number) => media((prefix) => get("/preview_url", { url, ts: time }, { prefix })),

    // The account and its devices
    uploadIdentity: (body: object) => post("/keys/device_signing/upload", body),
    keyBackup: () => get("/room_keys/version"),
    /** The public keys of one of the reader's devices, as others get them. */
    deviceKeys: async (deviceId: string) => {
      const { device_keys } = readContent(await post("/keys/query", { device_keys: { [userId]: [deviceId] } }));
      return record(record(record(device_keys)?.[userId])?.[deviceId]);
    },
    uploadDeviceKeys: (keys: object) => post("/keys/upload", { device_keys: keys }),
    capabilities: () => get("/capabilities"),
    devices: () => get("/devices"),
    deleteDevices: (devices: readonly string[], auth?: object) => post("/delete_devices", { devices, auth }),
  };

  /**
   * What changes something that others see, or that the reader's other devices have. It takes an errand, or the outbox, so that
   * nothing of it is lost.
   */
  const changes = {
    createRoom: async (body: object) => readEntered(await post("/createRoom", body)),
    joinRoom: async (idOrAlias: string, via: readonly string[] = []) =>
      readEntered(await request("POST", path`/join/${idOrAlias}`, { query: { via, server_name: via }, body: {} })),
    leaveRoom: (roomId: string) => post(path`/rooms/${roomId}/leave`),
    /** `more` is what the invitation says beside that; only as a piece of state can it say anything. */
    invite: (roomId: string, person: string, more?: object) =>
      more
        ? request("PUT", path`/rooms/${roomId}/state/m.room.member/${person}`, {
            body: { ...more, membership: "invite" },
          })
        : post(path`/rooms/${roomId}/invite`, { user_id: person }),
    kick: (roomId: string, person: string, reason?: string, goesFirst = false) =>
      request("POST", path`/rooms/${roomId}/kick`, { body: { user_id: person, reason }, goesFirst }),
    ban: (roomId: string, person: string, reason?: string, goesFirst = false) =>
      request("POST", path`/rooms/${roomId}/ban`, { body: { user_id: person, reason }, goesFirst }),
    unban: (roomId: string, person: string, reason?: string, goesFirst = false) =>
      request("POST", path`/rooms/${roomId}/unban`, { body: { user_id: person, reason }, goesFirst }),
    deleteAlias: (alias: string) => remove(path`/directory/room/${alias}`),
    setDirectoryVisibility: (roomId: string, visibility: "public" | "private") =>
      put(path`/directory/list/room/${roomId}`, { visibility }),
    putState: async (roomId: string, type: string, key: string, content: object) =>
      readWritten(await request("PUT", path`/rooms/${roomId}/state/${type}/${key}`, { body: content })),
    send: async (...event: Written) => readWritten(await once("PUT", ...sending(...event))),
    /** For the outbox, which tries again by itself and tells the reader why a message waits. */
    sendNow: async (...event: Written) => {
      const [path, options] = sending(...event);
      return readWritten(await allowance.askNow(kindOf("PUT", path), () => transport.request("PUT", path, options)));
    },
    redact: async (roomId: string, eventId: string, transactionId: string) =>
      readWritten(
        await once("PUT", path`/rooms/${roomId}/redact/${eventId}/${transactionId}`, { body: {}, goesFirst: true }),
      ),
    receipt: (roomId: string, eventId: string, thread?: string) =>
      transport.request("POST", path`/rooms/${roomId}/receipt/m.read/${eventId}`, { body: { thread_id: thread } }),
    readMarkers: (roomId: string, markers: { "m.fully_read": string; "m.read"?: string }) =>
      post(path`/rooms/${roomId}/read_markers`, markers),
    setAccountData: (type: string, make: MakeBody) => once("PUT", path`/user/${userId}/account_data/${type}`, {}, make),
    setRoomAccountData: (roomId: string, type: string, content: object) =>
      put(path`/user/${userId}/rooms/${roomId}/account_data/${type}`, content),
    setTag: (roomId: string, tag: string, content: object) =>
      put(path`/user/${userId}/rooms/${roomId}/tags/${tag}`, content),
    deleteTag: (roomId: string, tag: string) => remove(path`/user/${userId}/rooms/${roomId}/tags/${tag}`),
    setProfileField: (field: string, value: unknown) => put(path`/profile/${userId}/${field}`, { [field]: value }),
    deleteProfileField: (field: string) => remove(path`/profile/${userId}/${field}`),
    setPushRule: (kind: string, ruleId: string, body: object) => put(path`/pushrules/global/${kind}/${ruleId}`, body),
    deletePushRule: (kind: string, ruleId: string) => remove(path`/pushrules/global/${kind}/${ruleId}`),
    renameDevice: (deviceId: string, name: string) => put(path`/devices/${deviceId}`, { display_name: name }),
  };
  return { questions, changes };
}

type Written = readonly [roomId: string, type: string, transactionId: string, content: object];

const sending = (...[roomId, type, transactionId, body]: Written): [string, RequestOptions] => [
  path`/rooms/${roomId}/send/${type}/${transactionId}`,
  { body, timeoutMs: SEND_LIMIT_MS },
];

function mediaPath(address: string): string {
  const [server = "", ...rest] = address.replace(/^mxc:\/\//, "").split("/");
  return path`${server}/${rest.join("/")}`;
}
