import { type ChildPort, childPort, type FedPort } from "./child-port.ts";
import type { ToChild, ToParent } from "./wire.ts";

/** A desktop session that ends, and Ctrl+C in a terminal, send these to every process. */
const QUIT_SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const;

/** A child process's channel to the main process that started it. */
interface ParentChannel {
  /** Sends a structured copy of the message to the main process. */
  post(message: unknown): void;
  /** Completes once every message posted so far has left this process; wait for it before an exit. */
  sent(): Promise<void>;
}

/** The part of Node's process that the channel needs. */
interface ChildProcessSide {
  send?(message: ToParent, done: (error: Error | null) => void): boolean;
  on(event: "message", listener: (message: ToChild) => void): unknown;
  on(event: "disconnect", listener: () => void): unknown;
  exit(code: number): void;
}

/**
 * Opens the channel and delivers each message of the main process with the ports that came with it, in order. A child
 * ends when the main process tells it to, and does not outlive it: when that has gone, this process ends at once.
 */
export function openParentChannel(onMessage: (message: unknown, ports: readonly ChildPort[]) => void): ParentChannel {
  const side: ChildProcessSide = process;
  if (side.send === undefined) throw new Error("this program is a part of Talvero and is started by it");
  const ports = new Map<number, FedPort>();
  let waiting = 0;
  let idle: (() => void)[] = [];

  const send = (message: ToParent): void => {
    waiting += 1;
    side.send?.(message, () => {
      waiting -= 1;
      if (waiting > 0) return;
      for (const done of idle) done();
      idle = [];
    });
  };
  const openPort = (number: number): ChildPort => {
    const fed = childPort(number, send, () => ports.delete(number));
    ports.set(number, fed);
    return fed.port;
  };

  side.on("message", (message) => {
    switch (message.kind) {
      case "Message":
        return onMessage(message.message, message.ports.map(openPort));
      case "PortText":
        return ports.get(message.port)?.takeText(message.text);
      case "PortPiece":
        return ports.get(message.port)?.takePiece(message.id, message.piece);
      case "PortClosed":
        return ports.get(message.port)?.end();
    }
  });
  side.on("disconnect", () => side.exit(1));
  for (const signal of QUIT_SIGNALS) process.on(signal, () => undefined);

  return {
    post: (message) => send({ kind: "Message", message }),
    sent: () =>
      waiting === 0
        ? Promise.resolve()
        : new Promise((resolve) => {
            idle.push(resolve);
          }),
  };
}
