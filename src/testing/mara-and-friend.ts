import type { Page } from "playwright-core";
import { inject, onTestFinished } from "vitest";
import { openAppRun } from "./app-run.ts";
import { newAccount, type TestAccount } from "./homeserver.ts";
import { signIn } from "./sign-in.ts";

interface MaraAndFriend {
  readonly mara: TestAccount;
  /** Acts through the homeserver alone. */
  readonly friend: TestAccount;
  /** Starts Mara's app and signs her in. */
  open(): Promise<Page>;
}

/**
 * Two new people for one app test. All tests share the homeserver's directory: the friend's name belongs to nobody in
 * another test.
 */
export async function maraAndFriend(name: string): Promise<MaraAndFriend> {
  const run = await openAppRun();
  onTestFinished(() => run.close());
  const homeserver = inject("homeserver");
  const [mara, friend] = await Promise.all([newAccount(homeserver, "mara"), newAccount(homeserver, "friend")]);
  await friend.setDisplayName(name);
  const open = async (): Promise<Page> => {
    const page = await run.start().page();
    await signIn(page, mara);
    return page;
  };
  return { mara, friend, open };
}
