import { CoreError, type Rejection } from "../../shared/core-error.ts";
import type { CoreHostMessage, PageMessage } from "../../shared/core-port/port-messages.ts";
import type { RequestAnswer, RequestArgs, RequestName } from "../../shared/core-port/requests.ts";
import type { StreamArgs, StreamItem, StreamName } from "../../shared/core-port/streams.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("composition/core-port/port-client");

interface Waiting {
  readonly answered: (value: unknown) => void;
  readonly failed: (error: CoreError) => void;
}

interface Receiving {
  readonly stream: string;
  readonly item: (item: unknown) => void;
  readonly end: (error: Rejection | undefined) => void;
}

/**
 * The page's end of the core port, for its remote calls (RPC): it numbers them and hands every answer and item to the
 * call that it belongs to.
 */
export class PortClient {
  readonly #port: MessagePort;
  readonly #waiting = new Map<number, Waiting>();
  readonly #receiving = new Map<number, Receiving>();
  #nextId = 1;
  #finishWrites: () => Promise<void> = async () => {};

  constructor(port: MessagePort) {
    this.#port = port;
    port.onmessage = ({ data }) => this.#receive(data);
  }

  /** Fails with the core host's rejection as a `CoreError`. */
  request<Name extends RequestName>(method: Name, ...args: RequestArgs<Name>): Promise<RequestAnswer<Name>> {
    return new Promise<unknown>((answered, failed) => {
      const id = this.#nextId++;
      this.#waiting.set(id, { answered, failed });
      this.#send({ type: "request", id, method, args });
    }) as Promise<RequestAnswer<Name>>;
  }

  /** Follows a stream until it ends or the function given back cancels it; a cancelled one tells no end. */
  subscribe<Name extends StreamName>(
    stream: Name,
    args: StreamArgs<Name>,
    item: (item: StreamItem<Name>) => void,
    end: (error: Rejection | undefined) => void,
  ): () => void {
    const id = this.#nextId++;
    this.#receiving.set(id, { stream, item: item as (item: unknown) => void, end });
    this.#send({ type: "subscribe", id, stream, args });
    return () => {
      if (this.#receiving.delete(id)) this.#send({ type: "cancel", id });
    };
  }

  /** What hands in the writes that the page holds back, for when the app closes. */
  finishWritesWith(finishWrites: () => Promise<void>): void {
    this.#finishWrites = finishWrites;
  }

  #send(message: PageMessage): void {
    this.#port.postMessage(message);
  }

  #receive(message: CoreHostMessage): void {
    switch (message.type) {
      case "answer": {
        const waiting = this.#waiting.get(message.id);
        this.#waiting.delete(message.id);
        if (message.error) waiting?.failed(new CoreError(message.error));
        else waiting?.answered(message.value);
        break;
      }
      case "item": {
        const receiving = this.#receiving.get(message.id);
        try {
          receiving?.item(message.item);
        } catch (error) {
          logger.error("an item of the core could not be taken", { stream: receiving?.stream, error });
        }
        break;
      }
      case "end": {
        const receiving = this.#receiving.get(message.id);
        this.#receiving.delete(message.id);
        receiving?.end(message.error);
        break;
      }
      case "finishWrites":
        void this.#handInWrites();
        break;
    }
  }

  async #handInWrites(): Promise<void> {
    try {
      await this.#finishWrites();
    } catch (error) {
      logger.error("the held writes could not be finished", { error });
    }
    this.#send({ type: "writesFinished" });
  }
}
