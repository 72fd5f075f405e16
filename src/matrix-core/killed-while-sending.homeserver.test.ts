import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, expect, inject, test } from "vitest";
import type { MessageItem } from "../shared/core-port/messages.ts";
import { type CoreFolder, coreFolder } from "../testing/core-run.ts";
import { newAccount, type TestAccount } from "../testing/homeserver.ts";
import { followRoom } from "../testing/open-messages.ts";
import { canCutPower, openPower } from "../testing/power-cut.ts";
import type { AgentOrders } from "../testing/sending-agent.ts";

const KILLS = 6;

const folders: CoreFolder[] = [];
const agents = new Set<ChildProcess>();
afterEach(async () => {
  for (const agent of agents) agent.kill("SIGKILL");
  for (const folder of folders.splice(0)) await folder.remove();
});

function someFolder(): CoreFolder {
  const folder = coreFolder();
  folders.push(folder);
  return folder;
}

function writer(account: TestAccount, name: string, roomId: string) {
  const folder = someFolder();
  const files = join(folder.path, "account");
  const accepted: number[] = [];
  let power: ReturnType<typeof openPower> | undefined;
  const start = (writes: boolean): ChildProcess => {
    const { homeserver, userName: user, password } = account;
    const last = Math.max(0, ...accepted);
    const orders: AgentOrders = { folder: folder.path, homeserver, user, password, roomId, name, last, writes };
    const agent = fork(new URL("../testing/sending-agent.ts", import.meta.url), [JSON.stringify(orders)], {
      env: { ...process.env, TALVERO_E2E: "1", ...power?.environment },
    });
    agents.add(agent);
    agent.on("exit", () => agents.delete(agent));
    agent.on("message", (told) => {
      if (typeof told === "number") accepted.push(told);
    });
    return agent;
  };
  return {
    accepted,
    start,
    folder,
    /** From now on a kill is a power cut, too. */
    plugIn: () => {
      power = openPower(files);
    },
    async kill(agent: ChildProcess) {
      agent.kill("SIGKILL");
      await once(agent, "exit");
      power?.cut(files);
    },
  };
}

test.for<[string, boolean]>([
  ["killed", false],
  ["cut off from power", true],
])(
  "two people %s again and again while they write lose, double and mix up nothing",
  {
    timeout: 300_000,
  },
  async ([, losesPower], { skip }) => {
    skip(losesPower && !canCutPower, "a power cut takes a C compiler");
    const [kim, ada] = await Promise.all([
      newAccount(inject("homeserver"), "kim"),
      newAccount(inject("homeserver"), "ada"),
    ]);
    const roomId = await kim.createRoom({ encrypted: true, invite: [ada] });
    await ada.join(roomId);
    const writers = [writer(kim, "kim", roomId), writer(ada, "ada", roomId)];
    // What is written before a device is there, it can't read.
    await Promise.all([signIn(kim, writers[0]?.folder), signIn(ada, writers[1]?.folder)]);
    if (losesPower) for (const one of writers) one.plugIn();

    for (let round = 0; round < KILLS; round += 1) {
      const running = writers.map((one) => ({ one, agent: one.start(true) }));
      const before = writers.map(({ accepted }) => accepted.length);
      // A busy machine takes its time until they write.
      while (writers.some(({ accepted }, index) => accepted.length < (before[index] ?? 0) + 2)) await sleep(20);
      await sleep(Math.random() * 900);
      for (const { one, agent } of running) await one.kill(agent);
    }
    await Promise.all(writers.map(async (one) => expect((await once(one.start(false), "exit"))[0]).toBe(0)));

    const events = await encryptedEvents(kim, roomId);
    const places = events.map(({ session_id, ciphertext }) => `${session_id} ${messageIndex(ciphertext)}`);
    expect(new Set(places).size).toBe(places.length);

    // A device that comes later reads it all, once it has the recovery key.
    const session = await (await writers[0]?.folder.open())?.restore();
    const recoveryKey = (await session?.setUpRecovery()) ?? "";
    while (await session?.closeWaitsForBackup()) await sleep(200);
    await session?.close();
    const later = await (await someFolder().open()).loginWithPassword(kim.homeserver, kim.userName, kim.password);
    await later.recover(recoveryKey);
    const timeline = await followRoom(later, roomId);
    while (!(await timeline.timeline.paginateBackwards(100)));
    const isReadable = (row: MessageItem): boolean => row.kind !== "UnableToDecrypt";
    await timeline.reach((rows) => rows.every(isReadable));
    for (const [index, name] of ["kim", "ada"].entries()) {
      const written = timeline.texts().filter((text) => text.startsWith(name));
      const accepted = writers[index]?.accepted ?? [];
      expect(accepted.length).toBeGreaterThan(KILLS);
      expect(written.length).toBeGreaterThanOrEqual(Math.max(...accepted));
      expect(written).toEqual(written.map((_, place) => `${name} ${place + 1}`));
    }
  },
);

/** Signs in, and waits until others know the new device's keys. */
async function signIn(account: TestAccount, folder: CoreFolder | undefined): Promise<void> {
  const app = await folder?.open();
  await app?.loginWithPassword(account.homeserver, account.userName, account.password);
  await account.untilReachable();
  await app?.close();
}

interface Ciphertext {
  readonly session_id: string;
  readonly ciphertext: string;
}

/** Everything encrypted that the homeserver holds of the room. */
async function encryptedEvents(account: TestAccount, roomId: string): Promise<readonly Ciphertext[]> {
  const found: Ciphertext[] = [];
  let from = "";
  for (;;) {
    const page = await account.call<{ chunk: { type: string; content: Ciphertext }[]; end?: string }>(
      "GET",
      `/rooms/${encodeURIComponent(roomId)}/messages?dir=b&limit=500${from}`,
    );
    found.push(...page.chunk.filter(({ type }) => type === "m.room.encrypted").map(({ content }) => content));
    if (page.end === undefined) return found;
    from = `&from=${encodeURIComponent(page.end)}`;
  }
}

/** The index of a message in its session: a variable-length number after the version and the field's tag. */
function messageIndex(ciphertext: string): number {
  const bytes = Buffer.from(ciphertext, "base64");
  let index = 0;
  for (let place = 2; ; place += 1) {
    const byte = bytes[place] ?? 0;
    index += (byte & 127) * 128 ** (place - 2);
    if (byte < 128) return index;
  }
}
