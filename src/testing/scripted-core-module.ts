import type {
  BrowserLogin,
  CoreApp,
  CoreComposer,
  CoreIdentityReset,
  CoreModule,
  CoreRoomFiles,
  CoreSession,
  CoreThreadList,
  CoreTimeline,
  CoreVerification,
} from "../matrix-core/interface.ts";
import type { SettingName } from "../shared/core-port/settings.ts";
import { newSettings } from "./new-settings.ts";

/** The objects of the Matrix core. */
interface CoreObjects {
  module: CoreModule;
  app: CoreApp;
  session: CoreSession;
  login: BrowserLogin;
  timeline: CoreTimeline;
  composer: CoreComposer;
  threadList: CoreThreadList;
  roomFiles: CoreRoomFiles;
  verification: CoreVerification;
  reset: CoreIdentityReset;
}

type Kind = keyof CoreObjects;
type OperationName<On extends Kind> = Extract<keyof CoreObjects[On], string>;
type Given<On extends Kind, Name extends OperationName<On>> = CoreObjects[On][Name] extends (
  ...args: never
) => infer Outcome
  ? Awaited<Outcome>
  : never;
/** What a follow operation calls back with. */
type Told<On extends Kind, Name extends OperationName<On>> = CoreObjects[On][Name] extends (
  ...args: infer Args
) => unknown
  ? Args extends [...unknown[], (value: infer Value) => void]
    ? Value
    : never
  : never;

interface Callback {
  readonly operation: string;
  readonly call: (value: unknown) => void;
}

/** Operations that give an object of the core. */
const OPENS: Readonly<Record<string, Kind>> = {
  "module.open": "app",
  "app.loginWithPassword": "session",
  "app.resumeWithPassword": "session",
  "app.startLogin": "login",
  "app.startOAuthResume": "login",
  "login.finish": "session",
  "session.openTimeline": "timeline",
  "session.openThread": "timeline",
  "timeline.composer": "composer",
  "session.openThreadList": "threadList",
  "session.openRoomFiles": "roomFiles",
  "session.requestVerification": "verification",
  "session.acceptRequest": "verification",
  "session.verifyPerson": "verification",
  "session.resetIdentity": "reset",
};

/** Operations that give their value at once, not a promise of it. */
const AT_ONCE = new Set(
  [
    "module.testSecrets module.version app.endCalls login.authorisationUrl session.userId session.homeserver session.resumeWay",
    "session.openRoomFiles session.setIdle session.setPresencePaused session.watchPresence session.checkRoomAddress",
    "timeline.composer timeline.newestSeen threadList.close roomFiles.close verification.close",
    "reset.confirmation reset.close",
  ].flatMap((names) => names.split(" ")),
);

/** An error of the core: it is built apart, and so its errors are none of the core host's class. */
const coreFailure = (kind: string, message = "refused by the test"): Error =>
  Object.assign(new Error(message), { kind });

/** The reader whom every session belongs to. */
export const SCRIPTED_READER = "@ada:example.org";

/**
 * A Matrix core that a test plays: it says beforehand what an operation gives, holds one back, tells followers and
 * looks at what was called. An operation without an answer gives nothing, or the object that it opens.
 *
 * ```ts
 * core.gives("app", "restore", core.object("session"));
 * core.refuses("session", "kick", "Forbidden");
 * core.tells("session", "followSync", "Running");
 * expect(core.calls).toEqual(["session.kick"]);
 * ```
 */
export class ScriptedCoreModule {
  /**
   * Every operation called, as "session.kick", oldest first, and each follower's close, as "session.followSync closed".
   */
  readonly calls: string[] = [];
  /** The arguments of each call, in the order of `calls`. */
  readonly args: (readonly unknown[])[] = [];
  readonly module: CoreModule = this.object("module");
  readonly #answers = new Map<string, (...args: unknown[]) => unknown>();
  readonly #callbacks = new Set<Callback>();

  constructor() {
    this.gives("module", "testSecrets", false)
      .gives("module", "version", { product: "1.2.3", sdkCommit: "abc" })
      .gives("app", "settingFlag", true)
      .gives("app", "signOut", true)
      .gives("login", "authorisationUrl", "https://example.org/login")
      .gives("session", "userId", SCRIPTED_READER);
    const settings = newSettings();
    this.#answers.set("app.setting", (name) => settings.read(name as SettingName));
  }

  /** An object of the core. All objects of a kind answer alike. */
  object<On extends Kind>(kind: On): CoreObjects[On] {
    const operations = new Map<string, unknown>();
    return new Proxy({} as CoreObjects[On], {
      get: (_, name) => {
        // An object that had a `then` would count as a promise.
        if (typeof name !== "string" || name === "then") return undefined;
        const known = operations.get(name) ?? this.#operation(`${kind}.${name}`);
        operations.set(name, known);
        return known;
      },
    });
  }

  gives<On extends Kind, Name extends OperationName<On>>(on: On, name: Name, value: Given<On, Name>): this {
    this.#answers.set(`${on}.${name}`, () => value);
    return this;
  }

  refuses<On extends Kind>(on: On, name: OperationName<On>, kind: string, message?: string): this {
    this.#answers.set(`${on}.${name}`, () => {
      throw coreFailure(kind, message);
    });
    return this;
  }

  /** Holds the operation back until the function given back is called with what it gives, or with its failure. */
  holds<On extends Kind, Name extends OperationName<On>>(
    on: On,
    name: Name,
  ): { gives(value: Given<On, Name>): void; refuses(kind: string): void } {
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    this.#answers.set(`${on}.${name}`, () => promise);
    return {
      gives: resolve,
      refuses: (kind) => reject(coreFailure(kind)),
    };
  }

  /** Calls back everything that follows by this operation. */
  tells<On extends Kind, Name extends OperationName<On>>(on: On, name: Name, value: Told<On, Name>): void {
    for (const { operation, call } of [...this.#callbacks]) if (operation === `${on}.${name}`) call(value);
  }

  /** The arguments of the last call of the operation. */
  lastArgs<On extends Kind>(on: On, name: OperationName<On>): readonly unknown[] | undefined {
    return this.args[this.calls.lastIndexOf(`${on}.${name}`)];
  }

  /** Forgets the calls so far. */
  forget(): void {
    this.calls.length = 0;
    this.args.length = 0;
  }

  #operation(operation: string): (...args: unknown[]) => unknown {
    const follows = /\.(follow|keepChannelsJoined)/.test(operation);
    const run = (args: unknown[]): unknown => {
      this.calls.push(operation);
      this.args.push(args);
      const answer = this.#answers.get(operation);
      if (answer) return answer(...args);
      if (follows) return this.#follow(operation, args.at(-1));
      const opened = OPENS[operation];
      return opened && this.object(opened);
    };
    return follows || AT_ONCE.has(operation) ? (...args) => run(args) : async (...args) => run(args);
  }

  #follow(operation: string, call: unknown): { close(): void } {
    const callback = { operation, call: call as Callback["call"] };
    this.#callbacks.add(callback);
    return {
      close: () => {
        if (!this.#callbacks.delete(callback)) return;
        this.calls.push(`${operation} closed`);
        this.args.push([]);
      },
    };
  }
}
