/*
 * Drives an edit store against a paired core whose answers are held back, so that saves and starts
 * overlap in a chosen order. A held call stays open while the test moves the store on, then is
 * answered or refused, and the snapshot shows whether that late answer still counted. What the
 * reader typed has to survive refused saves, changes of row and newer starts, but not an explicit
 * end.
 */
import { expect, test } from "vitest";
import { pairedCore } from "../../../testing/paired-core.ts";
import { EditStore } from "./edit-store.ts";

const pair = pairedCore();
const ROOM = { roomId: "!a" };

test("a refused save opens the box again with what was saved, or waits while the reader edits something else", async () => {
  const { core, host } = pair;
  host.answers("editTextOf", (_, itemId) => `text of ${itemId}`);
  const edits = new EditStore(core);
  expect(await edits.start(ROOM, "1")).toBe("Started");
  const saving = host.holds("editMessage");
  const saved = edits.save("better");
  expect(edits.snapshot()).toEqual({ kind: "None" });
  (await saving).refuse("Forbidden");
  expect(await saved).toBe(false);
  expect(edits.snapshot()).toMatchObject({ itemId: "1", text: "better", original: "text of 1", saveFailed: true });

  const savingAgain = host.holds("editMessage");
  const savedAgain = edits.save("best");
  // The refusal comes while row 2 is open, so "best" goes to the edits left behind instead of
  // reopening the box.
  expect(await edits.start({ ...ROOM, threadRootId: "$t" }, "2")).toBe("Started");
  (await savingAgain).refuse("Forbidden");
  expect(await savedAgain).toBe(false);
  // Does nothing: the open edit is in the thread "$t", which is another timeline than the room
  // itself.
  edits.endIn(ROOM);
  expect(edits.snapshot()).toMatchObject({ kind: "Editing", itemId: "2" });
  edits.endIn({ ...ROOM, threadRootId: "$t" });
  expect([edits.snapshot().kind, await edits.save("nothing")]).toEqual(["None", false]);

  await edits.start(ROOM, "1");
  // Both ways of leaving keep the typed text under its row, so each round finds "best" and its
  // failure again.
  for (const leave of [() => edits.endIn(ROOM), () => edits.start(ROOM, "2")]) {
    expect(edits.snapshot()).toMatchObject({ text: "best", original: "text of 1", saveFailed: true });
    await leave();
    await edits.start(ROOM, "1");
  }
  // Unlike endIn, this keeps nothing, so the next start shows the text as the core gives it.
  edits.end();
  await edits.start(ROOM, "1");
  expect(edits.snapshot()).toMatchObject({ text: "text of 1", saveFailed: false });
});

test("only the latest start counts, and one without anything to edit leaves the box as it was", async () => {
  const { core, host } = pair;
  const edits = new EditStore(core);
  const [first, second] = [host.holds("editTextOf"), host.holds("editTextOf")];
  const starts = [edits.start(ROOM, "1"), edits.start(ROOM, "2")];
  // Answered in reverse order: the first start's refusal comes last and must not close the box
  // that holds "two".
  (await second).answer("two");
  (await first).refuse("Failed");
  expect(await Promise.all(starts)).toEqual(["Dropped", "Started"]);
  host.answers("lastEditable", undefined);
  expect(await edits.startLast(ROOM)).toBe("NothingToEdit");
  expect(edits.snapshot()).toMatchObject({ kind: "Editing", text: "two" });
  host.refuses("lastEditable", "Failed");
  expect(await edits.startLast(ROOM)).toBe("Failed");
  const late = host.holds("lastEditable");
  const lastStart = edits.startLast(ROOM);
  host.answers("editTextOf", "four");
  await edits.start(ROOM, "4");
  (await late).answer("3");
  expect([await lastStart, edits.snapshot()]).toMatchObject(["Dropped", { itemId: "4", text: "four" }]);
  host.answers("lastEditable", "3").refuses("editTextOf", "NotFound");
  expect([await edits.startLast(ROOM), edits.snapshot().kind]).toEqual(["Failed", "None"]);
});

test.each([
  { saved: true, now: "better" },
  { saved: false, now: "text" },
])("what was typed since a save was asked for outlasts its answer: $saved", async ({ saved, now }) => {
  const { core, host } = pair;
  host.answers("editTextOf", "text");
  const edits = new EditStore(core);
  await edits.start(ROOM, "1");
  const held = host.holds("editMessage");
  const saving = edits.save("better");
  host.answers("editTextOf", "better");
  await edits.start(ROOM, "1");
  const again = edits.snapshot();
  // The edit now open was opened after the save was asked for, which is how the store knows its
  // text is newer than "better".
  if (again.kind === "Editing") edits.keep(again.opened, "better still");
  await edits.start(ROOM, "2");
  if (saved) (await held).answer(undefined);
  else (await held).refuse("Forbidden");
  expect(await saving).toBe(saved);

  // The core's text matches the original kept with the edit in both cases, so "better still" comes
  // back; only the refused save marks it as failed.
  host.answers("editTextOf", now);
  await edits.start(ROOM, "1");
  expect(edits.snapshot()).toMatchObject({ text: "better still", saveFailed: !saved });
});
