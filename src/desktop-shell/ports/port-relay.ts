import type { LongBytes } from "../child/port-codec.ts";
import type { ToChild } from "../child/wire.ts";
import type { PortPair } from "../interface.ts";

/** The page's end of one port, as the relay feeds it. */
interface PageSide {
  text(text: string): void;
  closed(): void;
}

interface Joined {
  child?: (message: ToChild) => void;
  page?: PageSide;
  /** What came before the end that takes it was there, in order. */
  readonly forChild: ToChild[];
  readonly forPage: string[];
  /** Long byte arrays that the page has still to fetch, with the bytes not yet served of each. */
  readonly long: Map<number, { readonly bytes: Uint8Array; left: number }>;
}

/**
 * Joins the two ends of every port by the port's number and passes texts on as they are: only the child and the page
 * read them. A port ends for both sides when either closes; what comes later for its number is dropped.
 */
export class PortRelay {
  readonly #ports = new Map<number, Joined>();
  #next = 1;

  newPorts(): PortPair {
    const port = this.#next++;
    this.#ports.set(port, { forChild: [], forPage: [], long: new Map() });
    return { page: { port, side: "Page" }, child: { port, side: "Child" } };
  }

  joinChild(port: number, child: (message: ToChild) => void): void {
    const joined = this.#ports.get(port);
    if (joined === undefined) {
      child({ kind: "PortClosed", port });
      return;
    }
    joined.child = child;
    for (const message of joined.forChild.splice(0)) child(message);
  }

  joinPage(port: number, page: PageSide): void {
    const joined = this.#ports.get(port);
    if (joined === undefined) {
      page.closed();
      return;
    }
    joined.page = page;
    for (const text of joined.forPage.splice(0)) page.text(text);
  }

  toChild(message: ToChild & { readonly port: number }): void {
    const joined = this.#ports.get(message.port);
    if (joined?.child === undefined) joined?.forChild.push(message);
    else joined.child(message);
  }

  toPage(port: number, text: string, long: readonly LongBytes[]): void {
    const joined = this.#ports.get(port);
    if (joined === undefined) return;
    for (const { id, bytes } of long) joined.long.set(id, { bytes, left: bytes.length });
    if (joined.page === undefined) joined.forPage.push(text);
    else joined.page.text(text);
  }

  /** A part of a long byte array, for the page's fetch; the array is forgotten once each byte was given. */
  part(port: number, id: number, offset: number, length: number): Uint8Array | undefined {
    const long = this.#ports.get(port)?.long;
    const kept = long?.get(id);
    if (long === undefined || kept === undefined) return undefined;
    const part = kept.bytes.subarray(offset, offset + length);
    kept.left -= part.length;
    if (kept.left <= 0) long.delete(id);
    return part;
  }

  /** Ends the port and tells each end that is not the closing one. */
  close(port: number, by: "Page" | "Child"): void {
    const joined = this.#ports.get(port);
    if (joined === undefined) return;
    this.#ports.delete(port);
    if (by === "Page") joined.child?.({ kind: "PortClosed", port });
    else joined.page?.closed();
  }
}
