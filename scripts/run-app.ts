import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";

const MAIN = fileURLToPath(new URL("../dist/main/main.js", import.meta.url));

/** Runs the built app until it ends, and gives its exit code. A signal to this process goes on to the app. */
export function runApp(environment: Readonly<Record<string, string>> = {}): Promise<number> {
  const app = spawn(process.execPath, [MAIN], { stdio: "inherit", env: { ...process.env, ...environment } });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => app.kill(signal));
  return new Promise((resolve) => app.on("exit", (code) => resolve(code ?? 1)));
}
