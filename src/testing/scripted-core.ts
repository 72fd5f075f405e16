import { CoreError, type Rejection } from "../shared/core-error.ts";
import type { CoreHostMessage, PageMessage } from "../shared/core-port/port-messages.ts";
import type { RequestAnswer, RequestArgs, RequestName } from "../shared/core-port/requests.ts";
import type { SettingChange, SettingName, SettingValue } from "../shared/core-port/settings.ts";
import type { StreamArgs, StreamItem, StreamName } from "../shared/core-port/streams.ts";

/** One request that the page sent. */
interface SentRequest<Name extends RequestName = RequestName> {
  readonly method: Name;
  readonly args: RequestArgs<Name>;
}

/** A request that waits for the test to answer it. */
interface HeldRequest<Name extends RequestName> {
  readonly args: RequestArgs<Name>;
  answer(value: RequestAnswer<Name>): void;
  refuse(kind: string, message?: string): void;
}

interface Subscription {
  readonly id: number;
  readonly stream: string;
  readonly args: readonly unknown[];
}

type Answer = (...args: unknown[]) => unknown;

interface Hold {
  readonly args: readonly unknown[];
  readonly take: (id: number, args: readonly unknown[]) => void;
}
type Partial<List extends readonly unknown[]> = List extends readonly [infer First, ...infer Rest]
  ? readonly [] | readonly [First, ...Partial<Rest>]
  : readonly unknown[];

const unanswered = (method: string) => (): never => {
  throw new CoreError({ kind: "Failed", message: `the test has no answer for ${method}` });
};

const beginWith = (args: readonly unknown[], first: readonly unknown[]): boolean =>
  first.every((arg, index) => JSON.stringify(arg) === JSON.stringify(args[index]));

/**
 * The other end of the page's core port, played by a test: it says beforehand what is answered, holds a request back,
 * feeds streams and looks at what was asked. A request without an answer is refused and so noticed.
 *
 * ```ts
 * core.answers("roomMode", "Muted");
 * core.refuses("leaveRoom", "Forbidden", "not allowed");
 * const sending = core.holds("sendMarkdown");
 * core.starts("directMessages", [{ kind: "Reset", values: [room] }]);
 * ```
 */
export class ScriptedCore {
  /** Everything the page asked, oldest first. */
  readonly requests: SentRequest[] = [];
  readonly #answers = new Map<string, Answer>();
  readonly #held = new Map<string, readonly Hold[]>();
  readonly #starts = new Map<string, Answer>();
  readonly #subscriptions = new Map<number, Subscription>();
  #waiting: { readonly holds: () => boolean; readonly done: () => void }[] = [];
  #post: (message: CoreHostMessage) => void = () => {};

  /** Takes the way back to the page; what the page sends goes to `receive`. A new page starts with no subscriptions. */
  connect(post: (message: CoreHostMessage) => void): void {
    this.#post = post;
    this.#subscriptions.clear();
  }

  /** From now on the request is answered with the value, or with what the function gives for its arguments. */
  answers<Name extends RequestName>(
    method: Name,
    answer: RequestAnswer<Name> | ((...args: RequestArgs<Name>) => RequestAnswer<Name>),
  ): this {
    this.#answers.set(method, typeof answer === "function" ? (answer as Answer) : () => answer);
    return this;
  }

  /** From now on the reader's setting has the value. */
  keeps(...[name, value]: SettingChange): this {
    const others = this.#answers.get("setting") ?? unanswered("setting");
    return this.answers("setting", (asked) => (asked === name ? value : (others(asked) as SettingValue)));
  }

  /** From now on the request fails. */
  refuses(method: RequestName, kind: string, message = "refused by the test"): this {
    this.#answers.set(method, () => {
      throw new CoreError({ kind, message });
    });
    return this;
  }

  /**
   * Keeps the next request of that name back, or the next whose arguments begin with the given ones; the promise gives it
   * once the page has sent it.
   */
  holds<Name extends RequestName>(method: Name, ...first: Partial<RequestArgs<Name>>): Promise<HeldRequest<Name>> {
    return new Promise((resolve) => {
      const take = (id: number, args: readonly unknown[]): void => {
        resolve({
          args: args as RequestArgs<Name>,
          answer: (value) => this.#post({ type: "answer", id, value }),
          refuse: (kind, message = "refused by the test") =>
            this.#post({ type: "answer", id, error: { kind, message } }),
        });
      };
      this.#held.set(method, [...(this.#held.get(method) ?? []), { args: first, take }]);
    });
  }

  /** What each new subscription of the stream gets at once; a function may give nothing for some arguments. */
  starts<Name extends StreamName>(
    stream: Name,
    item: StreamItem<Name> | ((...args: StreamArgs<Name>) => StreamItem<Name> | undefined),
  ): this {
    this.#starts.set(stream, typeof item === "function" ? (item as Answer) : () => item);
    for (const { id, args } of this.#open(stream)) this.#start(id, stream, args);
    return this;
  }

  /**
   * Sends an item to the stream's open subscriptions, or only to those whose arguments begin with the given ones. Where
   * the page follows none yet, the first one gets it: a busy machine's page may come to it later than the test does.
   */
  feeds<Name extends StreamName>(stream: Name, item: StreamItem<Name>, ...args: Partial<StreamArgs<Name>>): void {
    const open = () => this.#open(stream, args);
    const feed = () => {
      for (const { id } of open()) this.#post({ type: "item", id, item });
    };
    // Nobody is told if that never comes: the test may have ended by then.
    if (open().length === 0) this.#waiting.push({ holds: () => open().length > 0, done: feed });
    else feed();
  }

  /** Ends the stream's open subscriptions, with an error where one is given. */
  ends<Name extends StreamName>(stream: Name, error?: Rejection, ...args: Partial<StreamArgs<Name>>): void {
    for (const { id } of this.#open(stream, args)) {
      this.#subscriptions.delete(id);
      this.#post({ type: "end", id, ...(error === undefined ? {} : { error }) });
    }
  }

  /** Asks the page for the writes that it holds back, as the core host does when the app closes. */
  finishWrites(): void {
    this.#post({ type: "finishWrites" });
  }

  /** The arguments of every request of that name so far, oldest first. */
  sent<Name extends RequestName>(method: Name): RequestArgs<Name>[] {
    return this.requests.filter((request) => request.method === method).map(({ args }) => args as RequestArgs<Name>);
  }

  /** What the reader has set the setting to, the first choice first. */
  choicesOf<Name extends SettingName>(name: Name): SettingValue<Name>[] {
    return this.sent("setSetting").flatMap(([set, value]) => (set === name ? [value as SettingValue<Name>] : []));
  }

  /** The arguments of every open subscription to the stream. */
  follows<Name extends StreamName>(stream: Name): StreamArgs<Name>[] {
    return this.#open(stream).map(({ args }) => args as StreamArgs<Name>);
  }

  /** Waits until the page has sent that many requests of the name, and gives the last one's arguments. */
  async asked<Name extends RequestName>(method: Name, times = 1): Promise<RequestArgs<Name>> {
    await this.#until(() => this.sent(method).length >= times, `"${method}" was asked ${times} times`);
    return this.sent(method)[times - 1] as RequestArgs<Name>;
  }

  /** Waits until the page follows the stream. */
  async followed<Name extends StreamName>(stream: Name, ...args: Partial<StreamArgs<Name>>): Promise<void> {
    await this.#until(() => this.#open(stream, args).length > 0, `"${stream}" is followed`);
  }

  /** Takes one message of the page. */
  receive(message: PageMessage): void {
    if (message.type === "request") this.#request(message.id, message.method, message.args);
    else if (message.type === "subscribe") {
      this.#subscriptions.set(message.id, message);
      this.#start(message.id, message.stream, message.args);
    } else if (message.type === "cancel") this.#subscriptions.delete(message.id);
    this.#waiting = this.#waiting.filter(({ holds, done }) => {
      if (holds()) done();
      return !holds();
    });
  }

  #request(id: number, method: string, args: readonly unknown[]): void {
    this.requests.push({ method, args } as SentRequest);
    const held = this.#held.get(method) ?? [];
    const hold = held.find((one) => beginWith(args, one.args));
    if (hold) {
      this.#held.set(
        method,
        held.filter((one) => one !== hold),
      );
      hold.take(id, args);
      return;
    }
    try {
      const answer = this.#answers.get(method) ?? unanswered(method);
      this.#post({ type: "answer", id, value: answer(...args) });
    } catch (error) {
      const { kind, message } = error as CoreError;
      this.#post({ type: "answer", id, error: { kind: kind ?? "Failed", message } });
    }
  }

  #start(id: number, stream: string, args: readonly unknown[]): void {
    const item = this.#starts.get(stream)?.(...args);
    if (item !== undefined) this.#post({ type: "item", id, item });
  }

  #open(stream: string, args: readonly unknown[] = []): Subscription[] {
    return [...this.#subscriptions.values()].filter((open) => open.stream === stream && beginWith(open.args, args));
  }

  #until(holds: () => boolean, what: string): Promise<void> {
    if (holds()) return Promise.resolve();
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error(`the page did not come to it that ${what}`)), 15_000);
      const done = (): void => {
        clearTimeout(timer);
        resolve();
      };
      this.#waiting.push({ holds, done });
    });
  }
}
