import { afterEach, beforeEach, expect, inject, it } from "vitest";
import { type AppRun, openAppRun } from "../../testing/app-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { signIn } from "../../testing/sign-in.ts";

let run: AppRun;
let mara: TestAccount;
let jonas: TestAccount;

beforeEach(async () => {
  run = await openAppRun();
  const homeserver = inject("homeserver");
  [mara, jonas] = await Promise.all([newAccount(homeserver, "mara"), newAccount(homeserver, "jonas")]);
  await jonas.setDisplayName("Jonas Weber");
});
afterEach(() => run.close());

it("leads from a name in a room to a role for that person, a first message to them, and their removal", async () => {
  const seedlings = await mara.createRoom({ name: "seedlings", open: true });
  await jonas.join(seedlings);
  await jonas.say(seedlings, "The peppers are up!");
  const levels = `/rooms/${encodeURIComponent(seedlings)}/state/m.room.power_levels`;

  const page = await run.start().page();
  await signIn(page, mara);
  await page.getByRole("button", { name: "Rooms" }).click();
  await page.getByRole("button", { name: "seedlings" }).click();
  const messages = page.getByRole("list", { name: /^Messages in/ });
  const name = messages.getByRole("button", { name: "Jonas Weber", exact: true });
  const card = page.getByRole("dialog", { name: "Jonas Weber", exact: true });
  await name.click();
  await card.getByText("1 Shared Room").waitFor();
  await card.getByRole("button", { name: "Change Role" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Moderator" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Change Role" }).click();
  const levelOfJonas = async () =>
    (await mara.call<{ users: Record<string, number> }>("GET", levels)).users[jonas.userId];
  await expect.poll(levelOfJonas).toBe(50);

  await name.click();
  await card.getByRole("group", { name: "Role" }).getByText("Moderator").waitFor();
  await page.keyboard.type("Shall I water them?");
  await page.keyboard.press("Enter");
  await messages.getByText("Shall I water them?").waitFor();

  await page.getByRole("button", { name: "View Full Profile" }).click();
  await page.getByRole("tab", { name: "Shared Rooms" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "seedlings" }).click();
  await name.click({ button: "right" });
  await page.getByRole("menuitem", { name: "Kick Jonas Weber" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Kick" }).click();
  await messages.getByText(/removed\s+Jonas Weber/).waitFor();
});
