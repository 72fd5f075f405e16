import { spawn } from "node:child_process";

const OPENERS: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};

/** An opener that still runs after this long has started its program and waits for it. */
const STARTED_MS = 3000;

/** Opens an address or a folder with the program that the system has for it; fails when none took it. */
export function openWithSystem(target: string): Promise<void> {
  const [command = "", ...args] = OPENERS[process.platform] ?? ["xdg-open"];
  return new Promise((resolve, reject) => {
    const child = spawn(command, [...args, target], { stdio: "ignore", detached: true });
    const timer = setTimeout(resolve, STARTED_MS);
    const end = (error: Error | undefined): void => {
      clearTimeout(timer);
      if (error === undefined) resolve();
      else reject(error);
    };
    child.on("error", end);
    child.on("exit", (code) => end(code === 0 ? undefined : new Error(`${command} ended with code ${code}`)));
    child.unref();
  });
}
