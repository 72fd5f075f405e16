import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { messageIndex } from "../matrix-core/crypto/room-keys.ts";
import { type CoreFolder, coreFolder } from "./core-run.ts";
import { inBulk, newAccount, type TestAccount } from "./homeserver.ts";
import { openPower } from "./power-cut.ts";
import type { AgentOrders, AgentReading } from "./sending-agent.ts";

interface KilledWriters {
  readonly homeserver: string;
  /** How many devices each of the two people writes from. */
  readonly devices: number;
  readonly rooms: number;
  /** The longest time between two texts of a device: shorter than the homeserver's answers, kills meet most on their way. */
  readonly pauseMs: number;
  /** So often a device begins anew, as one that nobody has written to before. */
  readonly livesOfDevice?: number;
  /** With each kill everything is gone that the disk had not confirmed. */
  readonly losesPower?: boolean;
  /** Whether a device that was killed so often while it wrote is done. */
  readonly isDone: (lives: number) => boolean;
}

interface KilledWritersOutcome {
  readonly lives: number;
  readonly texts: number;
  /** What was locked, lost, doubled or mixed up, and on which device. */
  readonly faults: readonly string[];
}

/** A text's writer with their device and its life, and the text's number in that. */
const TEXT = /^(.*) (\d+)$/;

/**
 * Two people write into encrypted rooms from several devices, each a process that is killed again and again. At the end every
 * device, and one more of each person that signs in only then, reads all rooms from their beginning.
 */
export async function writeWhileKilled(options: KilledWriters): Promise<KilledWritersOutcome> {
  const { homeserver, losesPower, livesOfDevice = Number.POSITIVE_INFINITY, pauseMs, isDone } = options;
  const folders: CoreFolder[] = [];
  const agents = new Set<ChildProcess>();
  /** How many texts of each life were accepted. */
  const accepted = new Map<string, number>();

  const start = (orders: AgentOrders, environment: object = {}): ChildProcess => {
    const agent = fork(new URL("./sending-agent.ts", import.meta.url), [JSON.stringify(orders)], {
      env: { ...process.env, TALVERO_E2E: "1", ...environment },
    });
    agents.add(agent);
    agent.on("exit", () => agents.delete(agent));
    agent.on("message", (told) => typeof told === "number" && accepted.set(orders.name, told));
    return agent;
  };

  try {
    const people = await Promise.all(["kim", "ada"].map((name) => newAccount(homeserver, name)));
    const [kim, ada] = people as [TestAccount, TestAccount];
    const roomIds: string[] = [];
    for (let room = 0; room < options.rooms; room += 1) {
      const roomId = await kim.createRoom({ encrypted: true, invite: [ada] });
      await ada.join(roomId);
      roomIds.push(roomId);
    }

    const recoveryKeys = new Map<TestAccount, string>();
    const newDevice = async (person: TestAccount): Promise<CoreFolder> => {
      const folder = coreFolder();
      folders.push(folder);
      const app = await folder.open();
      const session = await app.loginWithPassword(person.homeserver, person.userName, person.password);
      const recoveryKey = recoveryKeys.get(person);
      if (recoveryKey === undefined) recoveryKeys.set(person, await session.setUpRecovery());
      else await session.recover(recoveryKey);
      await app.close();
      return folder;
    };
    const devices: { readonly person: TestAccount; readonly name: string; readonly folder: CoreFolder }[] = [];
    for (const person of people) {
      for (let device = 1; device <= options.devices; device += 1) {
        devices.push({ person, name: `${person.userName}/${device}`, folder: await newDevice(person) });
      }
    }
    const gone: CoreFolder[] = [];

    const live = async ({ person, name, folder: first }: (typeof devices)[number]): Promise<CoreFolder> => {
      let folder = first;
      const plugIn = () => (losesPower ? openPower(join(folder.path, "account")) : undefined);
      let power = plugIn();
      for (let life = 1, lives = 0; !isDone(lives); life += 1) {
        if (life % livesOfDevice === 0) {
          gone.push(folder);
          folder = await newDevice(person);
          power = plugIn();
        }
        const lifeName = `${name}/${life}`;
        const agent = start({ folder: folder.path, roomIds, name: lifeName, pauseMs }, power?.environment);
        const exit = once(agent, "exit");
        // Most die while they write, and some while they start and catch up.
        const isWriting = Math.random() < 0.7;
        while (isWriting && (accepted.get(lifeName) ?? 0) < 2 && agent.exitCode === null) await sleep(20);
        await sleep(Math.random() * 3000);
        agent.kill("SIGKILL");
        const [code] = await exit;
        if (code !== null) throw new Error(`${lifeName} ended by itself, with ${code}`);
        power?.cut(join(folder.path, "account"));
        if (accepted.has(lifeName)) lives += 1;
      }
      return folder;
    };
    const last = await Promise.all(devices.map(live));

    // What one device has still to send is for the others, too, and all keys must be in the backup for the new ones.
    const read = (folder: CoreFolder) => readingOf(start({ folder: folder.path, roomIds, name: "" }));
    const old = [...gone, ...last];
    await inBulk(old.length, (index) => read(old[index] as CoreFolder));
    const all = [...old, ...(await Promise.all(people.map(newDevice)))];
    const readings = await inBulk(all.length, (index) => read(all[index] as CoreFolder));
    const faults = readings.flatMap(({ rooms, locked }, index) => {
      const name = `device ${index + 1}${index < old.length ? "" : ", a new one"}`;
      const found = [...compare(rooms, accepted), ...(locked > 0 ? [`${locked} locked`] : [])];
      return found.map((fault) => `${fault} on ${name}`);
    });
    const places = (await Promise.all(roomIds.map((roomId) => placesIn(kim, roomId)))).flat();
    if (new Set(places).size < places.length) faults.push("a place in a session was used twice");
    return { lives: accepted.size, texts: places.length, faults };
  } finally {
    for (const agent of agents) agent.kill("SIGKILL");
    for (const folder of folders) await folder.remove();
  }
}

/** What an agent has read once it ends. */
async function readingOf(agent: ChildProcess): Promise<AgentReading> {
  const told = once(agent, "message");
  const [code] = await once(agent, "exit");
  if (code !== 0) throw new Error(`a device could not be read: ${code}`);
  return (await told)[0];
}

/** What is wrong with the texts of the rooms. A kill can come between a text's taking and the word of it. */
function compare(rooms: readonly (readonly string[])[], accepted: ReadonlyMap<string, number>): string[] {
  const faults: string[] = [];
  const found = new Map([...accepted.keys()].map((life): [string, number[]] => [life, []]));
  for (const texts of rooms) {
    const before = new Map<string, number>();
    for (const text of texts) {
      const [, life = "", last] = TEXT.exec(text) ?? [];
      const number = Number(last);
      if (number < (before.get(life) ?? 0)) faults.push(`"${text}" comes too late`);
      before.set(life, number);
      found.set(life, [...(found.get(life) ?? []), number]);
    }
  }
  for (const [life, numbers] of found) {
    const most = Math.max(accepted.get(life) ?? 0, ...numbers);
    for (let number = 1; number <= most; number += 1) {
      const times = numbers.filter((one) => one === number).length;
      if (times !== 1) faults.push(`"${life} ${number}" is there ${times} times`);
    }
  }
  return faults;
}

interface Ciphertext {
  readonly session_id: string;
  readonly ciphertext: string;
}

/** The session and the place in it of everything encrypted that the homeserver holds of a room. */
export async function placesIn(account: TestAccount, roomId: string): Promise<readonly string[]> {
  const found: string[] = [];
  let from = "";
  for (;;) {
    const page = await account.call<{ chunk: { type: string; content: Ciphertext }[]; end?: string }>(
      "GET",
      `/rooms/${encodeURIComponent(roomId)}/messages?dir=b&limit=500${from}`,
    );
    for (const { type, content } of page.chunk) {
      if (type === "m.room.encrypted") found.push(`${content.session_id} ${messageIndex(content.ciphertext)}`);
    }
    if (page.end === undefined) return found;
    from = `&from=${encodeURIComponent(page.end)}`;
  }
}
