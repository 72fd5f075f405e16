/*
 * Takes the nickname dialogue of one room through its whole life: refused, saved, reset, emptied,
 * and called off before it shows. Each round starts from the room's menu, and the core's answers
 * are changed between rounds. The names sent to the core are compared at the end, in order.
 */
import { expect, test } from "vitest";
import { auditedPages } from "../../../testing/audited-page.ts";
import { livelyAccount, rooms } from "../../../testing/stories.ts";

const open = auditedPages();
const { roomId, displayName } = rooms.choir;

/**
 * Adds a step to the opened app that can be repeated, as every round has to open the dialogue
 * again from the room's row.
 */
async function choirMenu(core: ReturnType<typeof livelyAccount>) {
  const app = await open(core);
  const row = app.page.getByRole("button", { name: displayName, exact: true }).first();
  return {
    ...app,
    changeNickname: async () => {
      await row.click({ button: "right" });
      await app.choose("Change Nickname");
    },
  };
}

test("a name for one room is written trimmed, and an emptied one brings the reader's own name back", async () => {
  const core = livelyAccount({ shown: { kind: "Rooms" } }).refuses("setRoomNickname", "Forbidden", "not here");
  const { dialog, type, key, until, press, audit, changeNickname } = await choirMenu(core);
  const field = dialog.getByRole("textbox", { name: "Nickname" });
  const save = dialog.getByRole("button", { name: "Save" });
  await changeNickname();
  await field.waitFor();
  expect(await field.getAttribute("placeholder")).toBe("Mara Lind");
  // Two spaces trim to nothing, which equals the missing nickname, so there is nothing to save.
  await type("  ");
  expect(await save.isDisabled()).toBe(true);
  await type("Second alto ");
  await key("Enter");
  await until("Your nickname could not be changed: not here");
  await audit("a nickname that was refused", dialog);
  // After a refusal the field keeps the text just as typed, the two earlier spaces included; only
  // what is sent is trimmed.
  expect(await field.inputValue()).toBe("  Second alto ");

  // From here writes succeed, and the room's name reads as "Bo" and differs from the global one,
  // which is what brings up the Reset Nickname button.
  core.answers("setRoomNickname", undefined).answers("readerName", { name: "Bo", differsFromGlobal: true });
  await key("Enter");
  await dialog.waitFor({ state: "detached" });
  await changeNickname();
  await field.waitFor();
  await press("Reset Nickname");
  await dialog.waitFor({ state: "detached" });
  await changeNickname();
  await field.fill("");
  await press("Save");
  await dialog.waitFor({ state: "detached" });
  const names = core.sent("setRoomNickname").map(([, name]) => name);
  // The refused try, its repeat, the reset and the emptied field, in that order. The last two both
  // send `undefined`.
  expect(names).toEqual(["Second alto", "Second alto", undefined, undefined]);
  expect(core.sent("setRoomNickname")[0]?.[0]).toBe(roomId);
});

test("the dialogue comes up under nobody's hands, and a name that can't be read is told", async () => {
  const core = livelyAccount({ shown: { kind: "Rooms" } });
  const { page, dialog, key, until, changeNickname } = await choirMenu(core);
  const reading = core.holds("readerName");
  await changeNickname();
  const { answer } = await reading;
  // A key pressed while the name is still being read calls the dialogue off, so the answer that
  // follows must not bring it up.
  await key("ArrowDown");
  answer({ name: "Mara Lind", differsFromGlobal: false });
  await page.waitForTimeout(200);
  expect(await dialog.count()).toBe(0);
  core.refuses("readerName", "NotFound");
  await changeNickname();
  await until("Your nickname could not be read.");
});
