/*
 * Checks how `TypedText` settles the core's draft with what the box already holds. The editor ref
 * is empty throughout, so the tests see the object's own texts.
 */
import { expect, test } from "vitest";
import { TypedText } from "./typed-text.ts";

test("a draft that waits behind what was typed is in the box once when it is read anew", () => {
  const typed = new TypedText({ current: null });
  typed.typed("ok");
  typed.takeDraft("a plan");
  // Set only after `takeDraft`, which lets a draft wait behind other words only while this is
  // false.
  typed.hasDraft = true;
  expect(typed.draft).toBe("a plan\nok");
  typed.put("");
  typed.takeDraft("a plan");
  expect(typed.draft).toBe("a plan");
});

test.each(["a plan", "a plan\nfor later", ""])(
  "a box that shows the draft as it was left shows %j once the core gives that",
  (draft) => {
    const typed = new TypedText({ current: null });
    typed.expectDraft("a plan", true);
    typed.takeDraft(draft);
    expect([typed.text, typed.draft]).toEqual([draft, draft]);
  },
);

test.each(["a plan", ""])(
  "a draft that was sent before the core gave it stays out of the box where it gives %j",
  (draft) => {
    const typed = new TypedText({ current: null });
    typed.expectDraft("a plan", true);
    typed.put("");
    // No draft has come yet, so the expected one stays noted, and `takeDraft` passes over an equal
    // one.
    typed.noteSent("a plan");
    typed.takeDraft(draft);
    expect(typed.draft).toBe("");
  },
);
