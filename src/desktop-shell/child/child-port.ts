import { NODE_BASE64 } from "./node-base64.ts";
import { portWriter, readPortText } from "./port-codec.ts";
import type { ToParent } from "./wire.ts";

/** Over a longer text the page would stand still for 25 ms and more. As bytes it fetches it beside its work. */
const LONG_TEXT = 500_000;

/** A child process's end of a message port whose other end a page holds. */
export interface ChildPort {
  /** Sends a structured copy of the message; nothing is sent once the port is closed. */
  post(message: unknown): void;
  /**
   * Starts the delivery: messages that came earlier are delivered first, in order, and `onClose` is called once when
   * the other end has closed (never for this end's own `close`).
   */
  listen(onMessage: (message: unknown) => void, onClose: () => void): void;
  /** Closes both ends; messages under way to this end are dropped. */
  close(): void;
}

/** The port's end as the parent channel feeds it. */
export interface FedPort {
  readonly port: ChildPort;
  takeText(text: string): void;
  takePiece(id: number, piece: string): void;
  /** The other end has closed. */
  end(): void;
}

interface Listener {
  readonly onMessage: (message: unknown) => void;
  readonly onClose: () => void;
}

/** Makes the end of the port with this number; `closed` runs once nothing more can come for it. */
export function childPort(number: number, send: (message: ToParent) => void, closed: () => void): FedPort {
  const write = portWriter(NODE_BASE64, LONG_TEXT);
  const pieces = new Map<number, Uint8Array[]>();
  let early: unknown[] = [];
  let listener: Listener | undefined;
  let state: "Open" | "Ended" | "Closed" = "Open";

  const takeBytes = (id: number): Uint8Array => {
    const parts = pieces.get(id) ?? [];
    pieces.delete(id);
    const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
    let at = 0;
    for (const part of parts) {
      bytes.set(part, at);
      at += part.length;
    }
    return bytes;
  };

  return {
    port: {
      post(message) {
        if (state !== "Open") return;
        const { text, long } = write(message);
        send({ kind: "PortText", port: number, text, long });
      },
      listen(onMessage, onClose) {
        listener = { onMessage, onClose };
        const held = early;
        early = [];
        for (const message of held) if (state !== "Closed") onMessage(message);
        if (state === "Ended") onClose();
      },
      close() {
        if (state === "Open") {
          send({ kind: "PortClosed", port: number });
          closed();
        }
        state = "Closed";
        early = [];
        pieces.clear();
      },
    },
    takeText(text) {
      if (state !== "Open") return;
      const message = readPortText(text, NODE_BASE64).message(takeBytes);
      if (listener === undefined) early.push(message);
      else listener.onMessage(message);
    },
    takePiece(id, piece) {
      if (state !== "Open") return;
      const parts = pieces.get(id);
      const bytes = Buffer.from(piece, "base64");
      if (parts === undefined) pieces.set(id, [bytes]);
      else parts.push(bytes);
    },
    end() {
      if (state !== "Open") return;
      state = "Ended";
      pieces.clear();
      closed();
      listener?.onClose();
    },
  };
}
