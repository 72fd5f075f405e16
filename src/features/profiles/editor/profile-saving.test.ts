/*
 * Checks how several changes of the main profile are written together, with a core whose methods
 * log when they begin and end. The order in that log shows whether the writes overlap.
 */
import { expect, test, vi } from "vitest";
import { saveMainProfile } from "./profile-saving.ts";

const picture = { bytes: new Uint8Array([1]), mimeType: "image/png", previewUrl: "blob:1", fileName: "a.png" };

test("the core has all changes at once, a failure keeps none of the others, and one toast names all that failed with the first reason", async () => {
  const log: string[] = [];
  const write = (name: string, reason?: string) => async () => {
    log.push(`${name} begins`);
    // Gives way once, so that the other writes can begin. Without it each would end before the
    // next began, and the log could not tell the two apart.
    await Promise.resolve();
    log.push(`${name} ends`);
    if (reason) throw new Error(reason);
  };
  const toast = vi.fn();
  const changes = [{ kind: "Name", name: "Mo" } as const, { kind: "Picture", picture } as const];
  const core = {
    setDisplayName: write("name", "no name"),
    setAvatar: write("picture"),
    removeAvatar: write("removal"),
  };
  expect(await saveMainProfile(core, toast, changes)).toEqual(["Name"]);
  expect(log).toEqual(["name begins", "picture begins", "name ends", "picture ends"]);
  expect(toast).toHaveBeenLastCalledWith({ kind: "Failure", text: "Your name could not be saved: no name" });
  expect(await saveMainProfile({ ...core, setAvatar: write("picture", "too large") }, toast, changes)).toHaveLength(2);
  // Both writes fail, but only the reason of the first change is told, not "too large".
  const text = "Your name and picture could not be saved: no name";
  expect(toast).toHaveBeenLastCalledWith({ kind: "Failure", text });
  expect(toast).toHaveBeenCalledTimes(2);
});
