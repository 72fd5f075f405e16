/*
 * A child process sends a file and a text, and is killed once both sends have resolved. The folder
 * then goes through the power cut, and this process opens the same room from what is left.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { offlineRoom } from "../../testing/offline-room.ts";
import { canCutPower, openPower } from "../../testing/power-cut.ts";

test.runIf(canCutPower)(
  "a message that was taken is still there after a power cut, with its file, and its box is empty",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "talvero-cut-"));
    const power = openPower(folder);
    // Evaluated code has no file of its own to resolve a relative path from, so the import is
    // given as an absolute URL.
    const program = `
    import { offlineRoom } from ${JSON.stringify(import.meta.resolve("../../testing/offline-room.ts"))};
    const room = offlineRoom("!room:test", ${JSON.stringify(folder)});
    const { timeline } = await room.open();
    await room.keepDraft(room, "look");
    await timeline.composer().sendFiles([{ bytes: new Uint8Array([1, 2, 3]), name: "a.bin", mimeType: "" }], "look");
    await room.keepDraft(room, "my words");
    await timeline.composer().send("my words");
    console.log("taken");
  `;
    const child = spawn(process.execPath, ["--input-type=module", "--eval", program], {
      stdio: ["ignore", "pipe", "inherit"],
      env: { ...process.env, ...power.environment },
    });
    // The first output ends the wait, so the program may print nothing before both sends are done.
    await once(child.stdout, "data");
    // SIGKILL can't be caught: no closing code gets to run in the child.
    child.kill("SIGKILL");
    await once(child, "exit");
    power.cut(folder);

    const room = offlineRoom("!room:test", folder);
    const chat = await room.open();
    expect(chat.texts()).toEqual(["look", "my words"]);
    expect(await room.draft(room)).toBeUndefined();
    const file = chat.rows().find((row) => row.media);
    expect([...(await chat.timeline.timelineMedia(file?.itemId ?? ""))]).toEqual([1, 2, 3]);
    await room.close();
  },
);
