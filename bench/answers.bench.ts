import { setTimeout as sleep } from "node:timers/promises";
import { startHomeserver } from "../scripts/homeserver/homeserver.ts";
import type { CoreSession } from "../src/matrix-core/interface.ts";
import { type CoreFolder, coreFolder } from "../src/testing/core-run.ts";
import { newAccount, type TestAccount } from "../src/testing/homeserver.ts";
import { openHomeserverProxy } from "../src/testing/homeserver-proxy.ts";
import { type FollowedRows, followRoom } from "../src/testing/open-messages.ts";
import { atMost, type Figure } from "./figure.ts";

/** Whatever is asked meanwhile is answered at its end. What the machine itself takes between two answers is less. */
const ROUND_MS = 1000;
const LETTER_MS = 200;
const TYPING_ROUNDS = 4;

/** Names the homeserver and signs in, until the app says how to go on with the account's keys. */
async function signIn({ homeserver, userName, password }: TestAccount, folder: CoreFolder): Promise<CoreSession> {
  const app = await folder.open();
  await app.signInWay(homeserver);
  const session = await app.loginWithPassword(homeserver, userName, password);
  await new Promise<void>((resolve) => session.followRecoveryStep(({ kind }) => kind !== "Checking" && resolve()));
  return session;
}

/** Says something, until the homeserver has it. */
async function say({ timeline, reach }: FollowedRows, text: string): Promise<void> {
  await timeline.composer().send(text);
  await reach((rows) => rows.some(({ body, sendState }) => body === text && sendState === "Sent"));
}

/** How many answers of the homeserver people await, one after another, until what they did is done. */
export async function run(): Promise<Figure[]> {
  const homeserver = await startHomeserver();
  const line = await openHomeserverProxy(homeserver.address);
  const [kim, ada, ben] = [
    await newAccount(line.address, "kim"),
    await newAccount(homeserver.address, "ada"),
    await newAccount(homeserver.address, "ben"),
  ];
  const [laptop, phone, hers, his] = [coreFolder(), coreFolder(), coreFolder(), coreFolder()];
  await (await signIn(ada, hers)).setUpRecovery();
  await (await signIn(ben, his)).setUpRecovery();

  let rounds = 0;
  let round = Promise.withResolvers<void>();
  const clock = setInterval(() => {
    rounds += 1;
    round.resolve();
    round = Promise.withResolvers();
  }, ROUND_MS);
  line.intercept(() => ({ after: round.promise }));
  await round.promise;
  const figures: Figure[] = [];
  /** A deed ends right after an answer, and so the next one has its whole round. */
  const awaited = async <Result>(name: string, bar: number, deed: () => Promise<Result>): Promise<Result> => {
    const before = rounds;
    const result = await deed();
    figures.push(atMost(name, rounds - before, bar, "answers"));
    return result;
  };

  const session = await awaited("signing in", 7, () => signIn(kim, laptop));
  const key = await awaited("setting up recovery", 8, () => session.setUpRecovery());
  const talk = await awaited("a new conversation", 3, () => session.openDirectMessage(ada.userId));
  const withAda = await followRoom(session, talk);
  await awaited("its first message", 4, () => say(withAda, "Hello!"));
  await awaited("the next one", 2, () => say(withAda, "How are you?"));
  const withBen = await followRoom(session, await session.openDirectMessage(ben.userId));
  const typed = rounds + TYPING_ROUNDS;
  while (rounds < typed) {
    void withBen.timeline.composer().typing(true);
    await sleep(LETTER_MS);
  }
  await awaited("a first message after some typing", 1, () => say(withBen, "Hello!"));
  const other = await signIn(kim, phone);
  await awaited("the recovery key on another computer", 3, () => other.recover(key));

  await Promise.all([laptop, phone, hers, his].map((folder) => folder.remove()));
  clearInterval(clock);
  await line.close();
  await homeserver.stop();
  return figures;
}
