import { expect } from "vitest";
import { type AppRun, openAppRun } from "./app-run.ts";
import { newAccount, type TestAccount } from "./homeserver.ts";
import { type HomeserverProxy, openHomeserverProxy } from "./homeserver-proxy.ts";

/** Two people who don't know one another yet, each with an app of their own, and somebody who makes what they find. */
export interface TwoPeople {
  readonly people: readonly [TestAccount, TestAccount];
  readonly runs: readonly [AppRun, AppRun];
  /** The first one's way to the homeserver. */
  readonly network: HomeserverProxy;
  readonly driver: TestAccount;
  close(): Promise<void>;
}

/** All tests share the homeserver's directory of people: the names of one test belong to nobody in another. */
export async function openTwoPeople(homeserver: string, names: readonly [string, string]): Promise<TwoPeople> {
  const network = await openHomeserverProxy(homeserver);
  const [driver, ...people] = await Promise.all([
    newAccount(homeserver, "driver"),
    newAccount(network.address),
    newAccount(homeserver),
  ]);
  await Promise.all(people.map((person, index) => person.setDisplayName(names[index] ?? "")));
  const runs = await Promise.all([openAppRun(), openAppRun()]);
  return {
    people,
    runs,
    network,
    driver,
    close: async () => {
      for (const run of runs) run.close();
      // Another try of the same test must find nobody else of their names.
      network.intercept(undefined);
      network.connect();
      // One with limits of its own may refuse that, and is no other test's.
      await Promise.allSettled(people.map((person) => person.setDisplayName("")));
      await network.close();
    },
  };
}

/** Waits until the homeserver's directory has got round to somebody's name, which is the last thing that it does. */
export async function untilListed(driver: TestAccount, name: string): Promise<void> {
  const find = () => driver.call<{ results: unknown[] }>("POST", "/user_directory/search", { search_term: name });
  await expect.poll(async () => (await find()).results.length, { timeout: 60_000 }).toBeGreaterThan(0);
}
