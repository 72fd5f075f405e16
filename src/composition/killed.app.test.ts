/*
 * Kills the main process, the core host and the engine in turn with SIGKILL, right after both
 * sides have written, and starts the app again on the same run each time. In the end each of the
 * nine messages has to stand in the room exactly once. The main process is known by its id, and
 * startedBy finds the other two in the process tree by their command lines.
 */
import { readFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterEach, beforeEach, expect, inject, it } from "vitest";
import { type AppProcess, type AppRun, openAppRun } from "../testing/app-run.ts";
import { newAccount, type TestAccount } from "../testing/homeserver.ts";
import { signIn } from "../testing/sign-in.ts";

let run: AppRun;
let nora: TestAccount;
let emil: TestAccount;

beforeEach(async () => {
  run = await openAppRun();
  const homeserver = inject("homeserver");
  [nora, emil] = await Promise.all([newAccount(homeserver, "nora"), newAccount(homeserver, "emil")]);
  await emil.setDisplayName("Emil Sands");
});
afterEach(() => run.close());

/** The processes that the app started, with what started them. */
async function startedBy(app: AppProcess): Promise<readonly { readonly id: number; readonly command: string }[]> {
  const found: { id: number; command: string }[] = [];
  const waiting = [app.processId];
  // The list grows while it is walked: for...of also visits what is pushed meanwhile, so children
  // of children are found too.
  for (const parent of waiting) {
    // Without the filter, the empty piece after the last line break would become process 0.
    const children = (await run.desktop.run("pgrep", "-P", `${parent}`)).split("\n").filter(Boolean).map(Number);
    for (const id of children) found.push({ id, command: readFileSync(`/proc/${id}/cmdline`, "utf8") });
    waiting.push(...children);
  }
  return found;
}

const say = async (page: Page, text: string): Promise<void> => {
  await page.getByRole("textbox", { name: "Message #harbour" }).click();
  await page.keyboard.type(text);
  await page.keyboard.press("Enter");
  await page.getByText(text, { exact: true }).waitFor();
};

it("loses and doubles nothing when any of its processes is killed while the reader writes", async () => {
  const harbour = await emil.createRoom({ name: "harbour", encrypted: true, invite: [nora] });
  let app = run.start();
  let page = await app.page();
  await signIn(page, nora);
  await page.getByRole("listitem", { name: "harbour" }).getByRole("button", { name: "Accept" }).click();
  // Before that nothing goes out.
  await page.getByRole("heading", { level: 1, name: "harbour" }).waitFor();

  // The main process has no pattern, because startedBy lists only what it started.
  const kinds: readonly [string, RegExp | undefined][] = [
    ["the main process", undefined],
    ["the core host", /core-host\.js/],
    ["the engine", /remote-debugging-pipe/],
  ];
  for (const [name, command] of kinds) {
    await say(page, `Before the end of ${name}.`);
    await emil.say(harbour, `Emil before the end of ${name}.`);
    const id = command ? (await startedBy(app)).find((each) => command.test(each.command))?.id : app.processId;
    process.kill(id ?? 0, "SIGKILL");
    // Once the main process is gone, nobody is left to show a failure, so only the other two ends
    // have a message to close.
    if (name !== "the main process") await run.closeFailure("Talvero has to end");
    await app.exitCode;
    // Nora's app is down now, so this message can reach her only through the next start.
    await emil.say(harbour, `Emil after the end of ${name}.`);
    app = run.start();
    page = await app.page();
    await page.getByRole("textbox", { name: "Message #harbour" }).waitFor();
  }
  // Checked after the last round, so the first messages have outlived all three kills.
  for (const [name] of kinds) {
    for (const text of [
      `Before the end of ${name}.`,
      `Emil before the end of ${name}.`,
      `Emil after the end of ${name}.`,
    ]) {
      await page.getByText(text, { exact: true }).waitFor();
      expect(await page.getByText(text, { exact: true }).count(), text).toBe(1);
    }
  }
});
