import { fork } from "node:child_process";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import type { ToChild, ToParent } from "../child/wire.ts";
import type { ChildProgram } from "../interface.ts";
import type { PortRelay } from "../ports/port-relay.ts";

const log = new Logger("desktop-shell/processes/child-program");

/**
 * A child process takes in little at a time, so that it needs neither a large space for what is new nor a memory pool for
 * each thread. Large pages save it half of the system's work for its memory. Most other switches of the engine make Node
 * compile its own modules anew at each start.
 */
export const CHILD_SWITCHES = ["--max-semi-space-size=1"];
const MEMORY = { MALLOC_ARENA_MAX: "1", GLIBC_TUNABLES: "glibc.malloc.hugetlb=1" };

/**
 * Starts one of the app's own programs as a child process. Its exit is reported after its last message; its ports end
 * with it.
 */
export function startChildProgram(script: string, relay: PortRelay): ChildProgram {
  const stdio = ["ignore", "inherit", "inherit", "ipc"] as const;
  const child = fork(script, [], {
    execArgv: CHILD_SWITCHES,
    env: { ...process.env, ...MEMORY },
    serialization: "advanced",
    stdio: [...stdio],
  });
  const messages = new Listeners<[message: unknown]>();
  const exits = new Listeners<[code: number]>();
  const ports = new Set<number>();
  let code: number | undefined;
  let ended = false;

  const send = (message: ToChild): void => {
    // A send that meets the child's end fails by its callback; the end itself is reported by the exit.
    if (child.connected) child.send(message, () => undefined);
  };
  const endWhenQuiet = (): void => {
    if (ended || code === undefined || child.connected) return;
    ended = true;
    for (const port of ports) relay.close(port, "Child");
    exits.tell(code);
  };

  child.on("message", (message: ToParent) => {
    switch (message.kind) {
      case "Message":
        return messages.tell(message.message);
      case "PortText":
        return relay.toPage(message.port, message.text, message.long);
      case "PortClosed":
        ports.delete(message.port);
        return relay.close(message.port, "Child");
    }
  });
  child.on("error", (error) => {
    log.error("a child process failed", { script, error });
    if (child.pid !== undefined) return;
    code = 1;
    endWhenQuiet();
  });
  child.on("exit", (exitCode) => {
    code = exitCode ?? 1;
    endWhenQuiet();
  });
  child.on("disconnect", endWhenQuiet);

  return {
    post(message, ends = []) {
      send({ kind: "Message", message, ports: ends.map((end) => end.port) });
      for (const { port } of ends) {
        ports.add(port);
        relay.joinChild(port, send);
      }
    },
    onMessage: (listener) => messages.add(listener),
    onExit: (listener) => exits.add(listener),
    kill: () => {
      child.kill("SIGKILL");
    },
  };
}
