import type { ChildPort } from "../desktop-shell/child/child-port.ts";
import { CoreError, type Rejection } from "../shared/core-error.ts";
import type { CoreHostMessage, PageMessage } from "../shared/core-port/port-messages.ts";
import type { RequestAnswer, RequestArgs, RequestName } from "../shared/core-port/requests.ts";
import type { StreamArgs, StreamItem, StreamName } from "../shared/core-port/streams.ts";

/** What came of one subscription so far. */
export interface Followed<Item> {
  readonly items: Item[];
  /** Set once the core host has ended it; "Ended" for an end without an error. */
  end: Rejection | "Ended" | undefined;
  cancel(): void;
}

/** The page's end of a core port, played by a test of the core host. Messages are copied as a port copies them. */
export class PageEnd {
  readonly port: ChildPort;
  /** Everything that the core host sent, oldest first. */
  readonly received: CoreHostMessage[] = [];
  closed = false;
  #nextId = 1;
  #toHost: (message: unknown) => void = () => {};
  #closeAtHost: () => void = () => {};
  readonly #waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: unknown) => void }>();
  readonly #followed = new Map<number, Followed<unknown>>();

  constructor() {
    this.port = {
      post: (message) => this.#receive(structuredClone(message) as CoreHostMessage),
      listen: (onMessage, onClose) => {
        this.#toHost = onMessage;
        this.#closeAtHost = onClose;
      },
      close: () => {
        this.closed = true;
      },
    };
  }

  send(message: PageMessage): void {
    this.#toHost(structuredClone(message));
  }

  request<Name extends RequestName>(method: Name, ...args: RequestArgs<Name>): Promise<RequestAnswer<Name>> {
    return this.ask(method, args) as Promise<RequestAnswer<Name>>;
  }

  /** A request of any name. */
  ask(method: string, args: readonly unknown[] = []): Promise<unknown> {
    const id = this.#nextId++;
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    this.#waiting.set(id, { resolve, reject });
    this.send({ type: "request", id, method, args });
    return promise;
  }

  follow<Name extends StreamName>(stream: Name, ...args: StreamArgs<Name>): Followed<StreamItem<Name>> {
    const id = this.#nextId++;
    const cancel = (): void => this.send({ type: "cancel", id });
    const followed: Followed<StreamItem<Name>> = { items: [], end: undefined, cancel };
    this.#followed.set(id, followed as Followed<unknown>);
    this.send({ type: "subscribe", id, stream, args });
    return followed;
  }

  /** The page goes. */
  close(): void {
    this.#closeAtHost();
  }

  #receive(message: CoreHostMessage): void {
    this.received.push(message);
    switch (message.type) {
      case "answer": {
        const call = this.#waiting.get(message.id);
        if (message.error) call?.reject(new CoreError(message.error));
        else call?.resolve(message.value);
        break;
      }
      case "item":
        this.#followed.get(message.id)?.items.push(message.item);
        break;
      case "end": {
        const followed = this.#followed.get(message.id);
        if (followed) followed.end = message.error ?? "Ended";
        break;
      }
      case "finishWrites":
        break;
    }
  }
}
