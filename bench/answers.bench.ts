import { startHomeserver } from "../scripts/homeserver/homeserver.ts";
import type { CoreSession } from "../src/matrix-core/interface.ts";
import { type CoreFolder, coreFolder } from "../src/testing/core-run.ts";
import { newAccount, type TestAccount } from "../src/testing/homeserver.ts";
import { openHomeserverProxy } from "../src/testing/homeserver-proxy.ts";
import { type FollowedRows, followRoom } from "../src/testing/open-messages.ts";
import { atMost, type Figure } from "./figure.ts";

/** So long each request is on its way. What the machine itself takes for a deed is less. */
const ANSWER_MS = 1000;

async function signIn({ homeserver, userName, password }: TestAccount, folder: CoreFolder): Promise<CoreSession> {
  const app = await folder.open();
  const session = await app.loginWithPassword(homeserver, userName, password);
  await new Promise<void>((resolve) => session.followSync((state) => state === "Running" && resolve()));
  return session;
}

async function say({ timeline, reach }: FollowedRows, text: string): Promise<void> {
  await timeline.composer().send(text);
  await reach((rows) => rows.some(({ body, isLocalEcho }) => body === text && !isLocalEcho));
}

/** How many answers of the homeserver people await, one after another, until what they did is done. */
export async function run(): Promise<Figure[]> {
  const homeserver = await startHomeserver();
  const line = await openHomeserverProxy(homeserver.address);
  const [kim, ada] = [await newAccount(line.address, "kim"), await newAccount(homeserver.address, "ada")];
  const [laptop, phone, hers] = [coreFolder(), coreFolder(), coreFolder()];
  await (await signIn(ada, hers)).setUpRecovery();
  const figures: Figure[] = [];
  const awaited = async <Result>(name: string, bar: number, deed: () => Promise<Result>): Promise<Result> => {
    const began = performance.now();
    const result = await deed();
    figures.push(atMost(name, Math.floor((performance.now() - began) / ANSWER_MS), bar, "answers"));
    return result;
  };

  line.intercept(() => "Late");
  const session = await awaited("signing in", 4, () => signIn(kim, laptop));
  const key = await awaited("setting up recovery", 9, () => session.setUpRecovery());
  const roomId = await awaited("a new conversation", 4, () => session.openDirectMessage(ada.userId));
  const conversation = await followRoom(session, roomId);
  await awaited("its first message", 5, () => say(conversation, "Hello!"));
  await awaited("the next one", 2, () => say(conversation, "How are you?"));
  const other = await signIn(kim, phone);
  await awaited("the recovery key on another computer", 6, () => other.recover(key));

  await Promise.all([laptop, phone, hers].map((folder) => folder.remove()));
  await line.close();
  await homeserver.stop();
  return figures;
}
