import { RunningHost } from "../composition/core-host/running-host.ts";
import type { CoreHostStart, FromCoreHost } from "../shared/core-host-messages.ts";
import { PageEnd } from "./page-end.ts";
import { ScriptedCoreModule } from "./scripted-core-module.ts";

export const HOST_START: CoreHostStart = {
  root: "/data",
  logFolder: "/data/logs",
  coreFolder: "/app/matrix-core",
  secretService: "Talvero",
  testMode: true,
};

/** Lets everything run that waits for nothing but its turn. */
export const turns = (): Promise<void> => new Promise((resolve) => setImmediate(resolve));

interface CoreHostRun {
  readonly core: ScriptedCoreModule;
  readonly host: RunningHost;
  readonly page: PageEnd;
  readonly toMain: FromCoreHost[];
}

/** Runs the core host on a scripted core, with a page at its port. */
export async function runCoreHost(core = new ScriptedCoreModule()): Promise<CoreHostRun> {
  const page = new PageEnd();
  const toMain: FromCoreHost[] = [];
  const host = await RunningHost.start(core.module, HOST_START, page.port, (message) => toMain.push(message));
  await turns();
  return { core, host, page, toMain };
}

/** Runs the core host on a scripted core with a stored session. The calls of the start are forgotten. */
export async function runSignedIn(core = new ScriptedCoreModule()): Promise<CoreHostRun> {
  core.gives("app", "restore", core.object("session"));
  const run = await runCoreHost(core);
  core.forget();
  return run;
}
