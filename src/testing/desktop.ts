import { type ChildProcess, spawn } from "node:child_process";
import { createInterface } from "node:readline";
import type { Readable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";

/** A desktop of its own for a test: a virtual display with a window manager, and a message bus. */
export interface TestDesktop {
  /** What a program needs in its environment to run there. */
  readonly environment: { readonly DISPLAY: string; readonly DBUS_SESSION_BUS_ADDRESS: string };
  /** Starts a program there that ends with the desktop. */
  start(command: string, args: readonly string[]): ChildProcess;
  /** Runs a short program there and gives what it printed. */
  run(command: string, ...args: readonly string[]): Promise<string>;
  close(): void;
}

const firstLine = async (output: Readable | null | undefined, what: string): Promise<string> => {
  if (!output) throw new Error(`${what} has no output`);
  for await (const line of createInterface({ input: output })) return line;
  throw new Error(`${what} ended at its start`);
};

/**
 * Opens the desktop; the window manager is started by its command. What the display shows stands in a file of the folder
 * for its pixels, where one is named.
 */
export async function openTestDesktop(
  windowManager = "openbox",
  size = "1600x1000",
  pixelFolder?: string,
): Promise<TestDesktop> {
  const pixels = pixelFolder === undefined ? [] : ["-fbdir", pixelFolder];
  const display = spawn(
    "Xvfb",
    ["-displayfd", "3", "-screen", "0", `${size}x24`, "-nolisten", "tcp", "-noreset", ...pixels],
    { stdio: ["ignore", "ignore", "ignore", "pipe"] },
  );
  const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address=1"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  const started = [display, bus];
  const close = (): void => {
    for (const child of started.splice(0).reverse()) child.kill();
  };
  process.once("exit", close);
  const environment = {
    DISPLAY: `:${await firstLine(display.stdio[3] as Readable, "the virtual display")}`,
    DBUS_SESSION_BUS_ADDRESS: await firstLine(bus.stdout, "the message bus"),
  };
  const env = { ...process.env, ...environment, WAYLAND_DISPLAY: undefined };
  const start = (command: string, args: readonly string[]): ChildProcess => {
    const child = spawn(command, args, { stdio: "ignore", env });
    started.push(child);
    return child;
  };
  const run = (command: string, ...args: readonly string[]): Promise<string> =>
    new Promise((resolve, reject) => {
      const child = spawn(command, args, { stdio: ["ignore", "pipe", "ignore"], env, timeout: 60_000 });
      let output = "";
      child.stdout.on("data", (text) => {
        output += text;
      });
      child.on("error", reject);
      child.on("close", () => resolve(output.trim()));
    });
  const manager = start(windowManager, []);
  // A window that is to show just as the window manager comes up can stay hidden for good.
  while (manager.exitCode === null && Number(await run("xdotool", "get_num_desktops")) === 0) await sleep(10);
  return { environment, start, run, close };
}
