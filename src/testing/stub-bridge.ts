import type { BridgeOperation } from "../shared/bridge/bridge-object.ts";
import { type PageBridge, pageBridgeOn } from "../shared/bridge/page-bridge.ts";
import type { DesktopPlatform } from "../shared/bridge/payloads.ts";

type Operation = Exclude<keyof PageBridge, "platform">;
type Arguments<Name extends Operation> = Parameters<PageBridge[Name]>;
type Answer<Name extends Operation> = Awaited<ReturnType<PageBridge[Name]>>;
type Message<Name extends Operation> = Arguments<Name>[0] extends (message: infer Value) => void ? Value : never;

/** What the main process answers a page of a run from source unless a test says otherwise. */
const USUAL: { readonly [Name in Operation]?: Answer<Name> } = {
  testMode: {},
  openInBrowser: true,
  versionLines: { app: "Talvero 0.1.0", core: "Core 0.1.0", system: "Linux" },
  logFolder: "/logs",
  copyDebugInformation: true,
  debugInformation: "",
  openLogFolder: true,
  currentUpdateState: { revision: 0, copy: "Development", version: "0.1.0", activity: "Idle" },
  saveFile: { outcome: "Saved" },
  saveThemeFile: { outcome: "Saved" },
  openThemeFile: { outcome: "Cancelled" },
  startSettings: {
    startMinimised: false,
    minimiseToTray: true,
    hardwareAcceleration: true,
    installed: false,
    loginItem: "Unavailable",
  },
  changeStartSetting: "Saved",
  changeLoginItem: { outcome: "Refused", loginItem: "Unavailable" },
};

/** The main process's side of the page's bridge object, played by a test. */
export class StubBridge {
  readonly platform: DesktopPlatform;
  readonly #answers = new Map<string, unknown>(Object.entries(USUAL));
  readonly #calls: { readonly operation: string; readonly args: readonly unknown[] }[] = [];
  #tell: (operation: string, message: unknown) => Promise<void> = async () => {};

  constructor(platform: DesktopPlatform = "Linux") {
    this.platform = platform;
  }

  /** The operations as data, for the page's side. */
  get operations(): Readonly<Record<string, BridgeOperation>> {
    return pageBridgeOn(this.platform).operations;
  }

  connect(tell: (operation: string, message: unknown) => Promise<void>): void {
    this.#tell = tell;
  }

  answers<Name extends Operation>(operation: Name, answer: Answer<Name>): this {
    this.#answers.set(operation, answer);
    return this;
  }

  /** Calls the page's listeners of an operation such as `onOpenRoom`. */
  tells<Name extends Operation>(operation: Name, message: Message<Name>): Promise<void> {
    return this.#tell(operation, message);
  }

  /** The arguments of every call of the operation so far, oldest first. */
  called<Name extends Operation>(operation: Name): Arguments<Name>[] {
    return this.#calls.filter((call) => call.operation === operation).map(({ args }) => args as Arguments<Name>);
  }

  /** Takes one call of the page and gives its answer. */
  receive(operation: string, args: readonly unknown[]): unknown {
    this.#calls.push({ operation, args });
    return this.#answers.get(operation);
  }
}
