/*
 * Starts the core host's program as a child process and talks to it as the main process and the
 * page would, with port messages passing as text through a relay. The core it loads is a small
 * module written to a temporary folder, which wraps a scripted core and fails on purpose. What the
 * process did is then read from its answers, its exit code and its log. A second test calls the
 * loader directly.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterEach, beforeEach, expect, it } from "vitest";
import { NODE_BASE64 } from "../../desktop-shell/child/node-base64.ts";
import { portWriter, readPortText } from "../../desktop-shell/child/port-codec.ts";
import { PortRelay } from "../../desktop-shell/ports/port-relay.ts";
import { startChildProgram } from "../../desktop-shell/processes/child-program.ts";
import type { CoreHostMessage, PageMessage } from "../../shared/core-port/port-messages.ts";
import { CoreHostProcess } from "../main/core-host-process.ts";
import { loadCore } from "./load-core.ts";

const from = (path: string): string => fileURLToPath(new URL(path, import.meta.url));
/**
 * An ES module's export names are fixed in its text, so the generated module gets one export line
 * for each of these.
 */
const OPERATIONS = ["testSecrets", "open", "version", "pruneLogs"];

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "core-host-"));
  const exported = OPERATIONS.map((name) => `export const ${name} = module.${name};`).join("\n");
  // The file bears the name that the loader looks for. Its rejected promise reaches the
  // unhandledRejection handler. The bad SQL runs in a microtask, because thrown in the module's
  // body it would fail the import; so it arrives as an uncaught exception with SQLite's error
  // code, which the host outlives, while other uncaught exceptions end it with code 1.
  writeFileSync(
    join(folder, "talvero-core.mjs"),
    `import { DatabaseSync } from "node:sqlite";
import { ScriptedCoreModule } from ${JSON.stringify(from("../../testing/scripted-core-module.ts"))};
const { module } = new ScriptedCoreModule();
void Promise.reject(new Error("deep in a library"));
const store = new DatabaseSync(":memory:");
queueMicrotask(() => store.exec("SELECT damage"));
${exported}`,
  );
});
afterEach(() => {
  rmSync(folder, { recursive: true });
});

it("runs as a process of its own: opens the core, serves a page, outlives stray failures and leaves a whole log", {
  timeout: 60_000,
}, async () => {
  const relay = new PortRelay();
  const child = startChildProgram(from("./main.ts"), relay);
  const link = new CoreHostProcess(child, () => relay.newPorts(), {
    root: folder,
    logFolder: join(folder, "logs"),
    coreFolder: folder,
    secretService: "Talvero test",
    testMode: true,
  });
  // Both listeners are set before the first await, so that neither event can slip by.
  const exited = new Promise((resolve) => link.onExit(resolve));
  const ready = new Promise((resolve) => link.onCoreVersion(resolve));

  const { port } = link.portForPage();
  const write = portWriter(NODE_BASE64);
  const send = (message: PageMessage): void => relay.toChild({ kind: "PortText", port, text: write(message).text });
  const received: CoreHostMessage[] = [];
  const answered = new Promise<void>((resolve) => {
    relay.joinPage(port, {
      text(text) {
        const message = readPortText(text, NODE_BASE64).message(() => new Uint8Array()) as CoreHostMessage;
        received.push(message);
        if (message.type === "answer") resolve();
        // The page has been heard, so the stop asks for its held writes. Without this reply it
        // would wait out its limit of 2000 ms.
        if (message.type === "finishWrites") send({ type: "writesFinished" });
      },
      closed() {},
    });
  });
  // Sent before the core's version is awaited; the first item, Restoring, shows the page being
  // served from the beginning.
  send({ type: "subscribe", id: 1, stream: "account", args: [] });
  send({ type: "request", id: 2, method: "setting", args: ["theme"] });

  expect(await ready).toMatchObject({ version: { product: "1.2.3" }, startLook: { theme: "System", zoom: 100 } });
  await answered;
  expect(received[0]).toEqual({ type: "item", id: 1, item: { kind: "Restoring" } });
  expect(received).toContainEqual({ type: "answer", id: 2, value: "System" });

  await link.stop();
  // Code 0 tells a stop that was asked for from the exit after a failure, which gives 1.
  expect(await exited).toBe(0);
  const [file = ""] = readdirSync(join(folder, "logs"));
  const lines = readFileSync(join(folder, "logs", file), "utf8")
    .trimEnd()
    .split("\n");
  expect(lines.join("\n")).toContain("a failure reached nobody error=Error: deep in a library");
  expect(lines.join("\n")).toContain("a failure reached nobody error=Error: no such column: damage");
  expect(lines.join("\n")).toContain("the core is open product=1.2.3");
  // The closing line is there only if the log is flushed before the process exits.
  expect(lines.at(-1)).toContain("the core is closed");
});

// The system is known but not with this processor: linux-ia32 is not in the list. The check comes
// before the import, so the failing module in the folder never runs inside the test's own process.
it("is not loaded on a system that the core is not made for", async () => {
  const loading = loadCore(folder, { platform: "linux", arch: "ia32" });
  await expect(loading).rejects.toThrow("no core module is built for linux on ia32");
});
