import { afterEach, beforeEach, vi } from "vitest";
import type { Core } from "../common/core/core.ts";
import { openPortCore } from "../composition/core-port/port-core.ts";
import { type LogRecord, startLog } from "../shared/log.ts";
import { ScriptedCore } from "./scripted-core.ts";

interface PairedCore {
  /** The page's core, over a real port. */
  readonly core: Core;
  /** The other end of the port. */
  readonly host: ScriptedCore;
  /** What was logged since the test began, oldest first. */
  readonly logged: readonly LogRecord[];
  /** Signs somebody in, or nobody, and waits until the page knows. */
  signIn(userId: string | undefined): Promise<void>;
}

/** For a file of tests: gives each test a page's core of its own in Node, with a scripted core at its other end. */
export function pairedCore(): PairedCore {
  let pair: Omit<PairedCore, "signIn"> & { readonly channel: MessageChannel };
  beforeEach(() => {
    const logged: LogRecord[] = [];
    startLog((record) => logged.push(record));
    const host = new ScriptedCore();
    const channel = new MessageChannel();
    channel.port1.onmessage = ({ data }) => host.receive(data);
    host.connect((message) => channel.port1.postMessage(message));
    pair = { core: openPortCore(channel.port2), host, logged, channel };
  });
  afterEach(() => pair.channel.port1.close());
  return {
    get core() {
      return pair.core;
    },
    get host() {
      return pair.host;
    },
    get logged() {
      return pair.logged;
    },
    async signIn(userId) {
      const { core, host } = pair;
      const account = userId
        ? ({ kind: "SignedIn", userId, sync: "Running" } as const)
        : ({ kind: "SignedOut" } as const);
      host.starts("account", account);
      const remove = core.account.subscribe(() => {});
      await vi.waitFor(() => {
        if (JSON.stringify(core.account.snapshot()) !== JSON.stringify(account)) throw new Error("not signed in yet");
      });
      remove();
    },
  };
}
