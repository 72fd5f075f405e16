import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { startHomeserver } from "../scripts/homeserver/homeserver.ts";
import type { CoreModule } from "../src/matrix-core/interface.ts";
import { newAccount, type TestAccount } from "../src/testing/homeserver.ts";
import { manyRooms } from "./many-rooms.ts";
import { type KeptAnswers, openQuietHomeserver } from "./quiet-homeserver.ts";

const CORE = resolve(import.meta.dirname, "../dist/matrix-core/talvero-core.mjs");
const KEPT = join(tmpdir(), "talvero-prepared-reader");
const MESSAGES = 40;

/** How many rooms the prepared reader is in, beside the open one. */
export const ROOMS = 1000;

/** Signs somebody in with recovery set up and the room open, as they would have left the app. */
export async function signIn(person: TestAccount, room: string, data: string): Promise<void> {
  const core = (await import(CORE)) as CoreModule;
  const app = await core.open(data, join(data, "logs"), "Talvero");
  const session = await app.loginWithPassword(person.homeserver, person.userName, person.password);
  await session.setUpRecovery();
  await session.recoveryKeySaved();
  await app.rememberPlace({ kind: "Rooms" });
  await app.rememberRoom({ kind: "Rooms" }, room);
  await session.close();
  await app.close();
}

interface Facts {
  readonly reader: string;
  readonly friend: string;
  /** The room that is open. */
  readonly talk: string;
  readonly port: number;
  readonly answers: KeptAnswers;
}

/** A reader with many rooms whose homeserver is there and quiet. */
interface PreparedReader {
  /** Writes the reader's data, as a run of the app left it, into a new folder. */
  copyData(folder: string): void;
  close(): void;
}

/** The prepared reader, who is made once and kept below the temporary folder for every later run. */
export async function preparedReader(): Promise<PreparedReader> {
  const file = join(KEPT, "facts.json");
  if (!existsSync(file)) await prepare();
  const { reader, friend, talk, port, answers } = JSON.parse(readFileSync(file, "utf8")) as Facts;
  const read = { [`$harbour-${MESSAGES - 1}`]: { "m.read": { [reader]: { ts: Date.now() } } } };
  const chatter = {
    timeline: { events: chatterOf(friend) },
    ephemeral: { events: [{ type: "m.receipt", content: read }] },
  };
  const join_ = { ...manyRooms(ROOMS, reader), [talk]: chatter };
  const homeserver = await openQuietHomeserver(port, answers, { rooms: { join: join_ } });
  return {
    copyData: (folder) => cpSync(join(KEPT, "data"), folder, { recursive: true }),
    close: () => homeserver.close(),
  };
}

const chatterOf = (sender: string): readonly object[] =>
  Array.from({ length: MESSAGES }, (_, index) => ({
    event_id: `$harbour-${index}`,
    type: "m.room.message",
    sender,
    origin_server_ts: Date.now() - 60_000 * (MESSAGES - index),
    content: { msgtype: "m.text", body: `${index + 1} boats have left the harbour, and the weather holds` },
  }));

async function prepare(): Promise<void> {
  const making = `${KEPT}-${process.pid}`;
  mkdirSync(making);
  const homeserver = await startHomeserver();
  const [ada, ben] = await Promise.all([newAccount(homeserver.address, "ada"), newAccount(homeserver.address, "ben")]);
  const talk = await ada.createRoom({ name: "talk", open: true });
  await ben.join(talk);
  await signIn(ada, talk, join(making, "data"));
  const facts: Facts = {
    reader: ada.userId,
    friend: ben.userId,
    talk,
    port: Number(new URL(homeserver.address).port),
    answers: await answersFor(ada, talk),
  };
  writeFileSync(join(making, "facts.json"), JSON.stringify(facts));
  await homeserver.stop();
  rmSync(KEPT, { recursive: true, force: true });
  renameSync(making, KEPT);
}

/** What the homeserver answers to a start of the app. */
async function answersFor(person: TestAccount, room: string): Promise<KeptAnswers> {
  const id = encodeURIComponent(person.userId);
  const asked: readonly (readonly [method: string, path: string, body?: object])[] = [
    ["GET", "/room_keys/version"],
    ["GET", `/profile/${id}`],
    ["GET", "/capabilities"],
    ["GET", `/presence/${id}/status`],
    ["POST", "/keys/query", { device_keys: { [person.userId]: [] } }],
  ];
  const answers: Record<string, unknown> = {};
  for (const [method, path, body] of asked)
    answers[`${method} /_matrix/client/v3${path}`] = await person.call(method, path, body);
  return {
    ...answers,
    "POST /_matrix/client/v3/keys/upload": { one_time_key_counts: { signed_curve25519: 50 } },
    [`GET /_matrix/client/v3/rooms/${encodeURIComponent(room)}/messages`]: { start: "start", chunk: [] },
  };
}
