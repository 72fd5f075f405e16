import { spawn } from "node:child_process";
import { generateKeyPairSync } from "node:crypto";
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { findEngine } from "../desktop-shell/engine/find-engine.ts";
import type { TestDesktop } from "./desktop.ts";

/** A home of its own, where a packed Talvero can be installed, with an open keyring. */
export interface InstallPlace {
  readonly environment: NodeJS.ProcessEnv;
  readonly userData: string;
  /** The program that starts what is installed. */
  readonly launcher: string;
  close(): void;
}

/** The private key that signs a test's feed. */
export const newFeedKey = () => generateKeyPairSync("ed25519").privateKey;

export function openInstallPlace(folder: string, desktop: TestDesktop): InstallPlace {
  // The installed app has no test mode: its engine is asked for the port that a test drives it over.
  const engine = join(folder, "engine");
  const slow = join(folder, "slow-engine");
  const lines = [`[ -e "${slow}" ] && sleep 8`, `exec "${findEngine(process.env)}" --remote-debugging-port=0 "$@"`];
  writeFileSync(engine, ["#!/bin/sh", ...lines, ""].join("\n"));
  chmodSync(engine, 0o755);
  const environment = {
    ...process.env,
    ...desktop.environment,
    HOME: folder,
    XDG_DATA_HOME: join(folder, "data"),
    XDG_CONFIG_HOME: join(folder, "config"),
    XDG_CACHE_HOME: join(folder, "cache"),
    TALVERO_ENGINE: engine,
  };
  const keyring = spawn("gnome-keyring-daemon", ["--foreground", "--unlock", "--components=secrets"], {
    stdio: ["pipe", "ignore", "ignore"],
    env: environment,
  });
  keyring.stdin?.end("\n");
  return {
    environment,
    userData: join(folder, "config/Talvero"),
    launcher: join(folder, "data/talvero/Talvero"),
    close: () => keyring.kill(),
  };
}
