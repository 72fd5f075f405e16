import type { TestProject } from "vitest/node";
import { startHomeserver } from "../../scripts/homeserver/homeserver.ts";

declare module "vitest" {
  interface ProvidedContext {
    homeserver: string;
  }
}

/** Starts one homeserver for the whole run of tests, unless the environment names one that is to be used. */
export async function setup(project: TestProject): Promise<(() => Promise<void>) | undefined> {
  const given = process.env.TALVERO_HOMESERVER;
  if (given) {
    project.provide("homeserver", given);
    return undefined;
  }
  const { address, stop } = await startHomeserver();
  project.provide("homeserver", address);
  return stop;
}
