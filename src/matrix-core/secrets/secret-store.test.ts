/*
 * Each check runs the store in a Node process of its own, because the launcher and the environment
 * decide which secret service it meets. The steps go in as source text, and the answer comes back
 * as JSON on the last line of output. Both tests run on Linux only.
 */
import { spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "talvero-secrets-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Runs some steps on the system's secret service in a process of its own, and gives what they found. */
function onService(steps: string, launcher: readonly string[], environment: NodeJS.ProcessEnv = {}): unknown {
  const module = JSON.stringify(new URL("secret-store.ts", import.meta.url).href);
  // A failure is answered with its kind. Steps that succeed must return a value, since a printed
  // undefined is no JSON and would make the parsing below throw.
  const program = `
    const { openSecretStore } = await import(${module});
    const store = openSecretStore("Talvero test", ${JSON.stringify(folder)});
    const found = await (async () => { ${steps} })().catch(({ kind }) => kind);
    console.log(JSON.stringify(found));
    process.exit();`;
  const [command = "", ...args] = [...launcher, process.execPath, "--input-type=module", "--eval", program];
  // Without a display the service asks nobody for a password.
  const { TALVERO_E2E, DISPLAY, WAYLAND_DISPLAY, ...own } = process.env;
  // TALVERO_E2E is taken out as well, or openSecretStore would choose its file store.
  // XDG_DATA_HOME points the keyring's data into the folder that is removed after the test.
  const { stdout, stderr } = spawnSync(command, args, {
    env: { ...own, XDG_DATA_HOME: folder, ...environment },
    encoding: "utf8",
  });
  const answer = stdout.trim().split("\n").at(-1);
  if (!answer) throw new Error(stderr);
  return JSON.parse(answer);
}

/**
 * The shell unlocks the keyring with an empty line as password, then becomes the Node process:
 * `$0` is its path and `$@` its arguments.
 */
const KEYRING = 'echo | gnome-keyring-daemon --unlock --components=secrets > /dev/null 2>&1; exec "$0" "$@"';

test.runIf(process.platform === "linux")("keeps secrets in the system's keyring, and knows one that is gone", () => {
  const steps = `
    await store.check();
    const before = await store.read("key");
    await store.write("key", Uint8Array.of(0, 255, 7));
    const kept = [...await store.read("key")];
    await store.remove("key");
    return [before ?? "none", kept, await store.read("key") ?? "none"];`;
  expect(onService(steps, ["dbus-run-session", "--", "sh", "-c", KEYRING])).toEqual(["none", [0, 255, 7], "none"]);
});

test.runIf(process.platform === "linux")("keeps nothing anywhere else where no keyring answers", () => {
  const nobody = { DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" };
  expect(onService('await store.write("key", Uint8Array.of(1));', [], nobody)).toBe("NoSecretService");
  expect(onService('await store.read("key");', [], nobody)).toBe("NoSecretService");
  // Here a session bus does run, but no keyring was started on it.
  expect(onService("await store.check();", ["dbus-run-session", "--"])).toBe("NoSecretService");
  expect(existsSync(join(folder, "test-secrets.json"))).toBe(false);
});
