/*
 * Drives the status card and its dialogue in a real page against a scripted core. Each test sets
 * what the core answers or refuses, acts as the reader would, then checks both the words on the
 * page and the calls that the core got. The steps build on each other, so their order matters.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { OwnStatus } from "../../shared/core-port/people.ts";
import { auditedPages } from "../../testing/audited-page.ts";
import { livelyAccount } from "../../testing/stories.ts";

const open = auditedPages();

/**
 * The plain case, with presence supported and no custom status; the tests spread it and override
 * what they need.
 */
const status: OwnStatus = {
  supported: true,
  choice: "Online",
  effective: "Online",
  panelDot: "Online",
  panelLine: { kind: "Status", status: "Online" },
  canSetCustomStatus: true,
};
const planting = { emoji: "🌱", text: "Planting out" };

const openCard = (page: Page) =>
  page.getByRole("region", { name: "User panel" }).getByRole("button", { name: "Mara Lind" }).click();

test("the reader picks a status, and hears when their other devices can't be told", async () => {
  const core = livelyAccount().refuses("setStatus", "Network", "no connection");
  const { page, until, menu, audit, choose } = await open(core);
  await openCard(page);
  await audit("the status card", menu);
  // The entry is labelled with the effective status, so this opens the submenu and picks nothing.
  // That is why a single call is expected below.
  await choose("Online");
  await choose("Do Not Disturb");
  await until("Your status could not be saved for your other devices: no connection");
  expect(core.sent("setStatus")).toEqual([["DoNotDisturb"]]);
  // This refusal comes on its own, not as the answer to a call, and so has the words for "Set"
  // instead of "Pick".
  core.feeds("statusRefusals", { change: "Set", reason: "not allowed" });
  await until("Your status could not be set: not allowed");

  // Without presence the submenu gives way to a checked box. The custom status still shows on the
  // card, but has no entry.
  core.answers("setStatus", undefined).starts("ownStatus", {
    ...{ ...status, supported: false, choice: "DoNotDisturb", canSetCustomStatus: false, customStatus: planting },
  });
  await openCard(page);
  const quiet = page.getByRole("menuitemcheckbox", { name: "Do Not Disturb", checked: true });
  await quiet.waitFor();
  await menu.getByText("🌱 Planting out").waitFor();
  expect(await page.getByRole("menuitem").allTextContents()).toEqual(["Edit Profile", "Copy User ID"]);
  // Unchecking sends "Online".
  await quiet.click();
  await expect.poll(() => core.sent("setStatus")).toEqual([["DoNotDisturb"], ["Online"]]);
});

test("a custom status keeps its end as long as the reader chooses no other, and its words through a failure", async () => {
  // Forty hours ahead, in milliseconds.
  const clearsAtMs = Date.now() + 40 * 3_600_000;
  const core = livelyAccount()
    .starts("ownStatus", { ...status, customStatus: planting, clearsAtMs })
    .refuses("setCustomStatus", "Network", "no connection");
  const { page, dialog, menu, until, audit, choose, key, type, press } = await open(core);
  await openCard(page);
  await press("Clear Custom Status");
  await until("Your custom status could not be cleared: no connection");
  // One call without arguments, which is how a status is cleared from the card.
  expect(core.sent("setCustomStatus")).toEqual([[]]);
  await openCard(page);
  await choose("Planting out");
  await audit("the own status", dialog);
  await dialog.getByRole("button", { name: /^Clear / }).click();
  await audit("when it clears", menu);
  // Leaves the menu of ends without a choice, so the old end must survive.
  await key("Escape");
  await dialog.getByRole("textbox", { name: "Status" }).selectText();
  await type("  Harvesting  ");
  await key("Enter");
  await until("Your status could not be set: no connection");
  // The own status loses its words while the dialogue is open; the draft must not follow.
  core.starts("ownStatus", status);
  const field = dialog.getByRole("textbox", { name: "Status" });
  expect(await field.inputValue()).toBe("  Harvesting  ");
  // Has to be set up before Save is pressed, so that the answer can be held back.
  const saving = core.holds("setCustomStatus");
  await press("Save");
  const { args, refuse } = await saving;
  // The words are trimmed, the emoji is kept, and the end is the very one from the start.
  expect(args).toEqual([{ emoji: "🌱", text: "Harvesting" }, clearsAtMs]);

  // The dialogue that is open by the time the answer comes is another one.
  await key("Escape");
  await openCard(page);
  await choose("Set Custom Status");
  // Refuses the save of the first dialogue, which Escape has closed; the reader must hear of it
  // even so.
  refuse("Store", "the disk is full");
  await until("Your status could not be set: the disk is full");
  // Each x is one byte, so 257 of them are one over the limit.
  await type("x".repeat(257));
  await until("257 / 256");
  expect(await dialog.getByRole("button", { name: "Save" }).isDisabled()).toBe(true);
  core.answers("setCustomStatus", undefined);
  // Clearing puts the focus back into the input, so typing can go on without a click.
  await press("Clear");
  await type("   ");
  await key("Enter");
  await dialog.waitFor({ state: "detached" });
  // Blanks leave no status, and without a status no end is sent either.
  expect(core.sent("setCustomStatus").at(-1)).toEqual([undefined, undefined]);
});
