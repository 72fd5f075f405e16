import { spawn } from "node:child_process";
import { createReadStream, existsSync, readFileSync, realpathSync } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, stat, symlink, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { syncFolder } from "../../shared/node/sync-folder.ts";
import { WriteChain } from "../../shared/write-chain.ts";
import { completeFiles } from "../file-list.ts";
import type { Copies, PackedSettings } from "../interface.ts";
import { type DesktopFolders, showOnDesktop } from "./desktop-places.ts";
import { LAUNCHER, VERSIONS } from "./home.ts";

/** The links of the home, each to a version. The launcher reads them too. */
type Link = "current" | "previous" | "next";

/**
 * The versions below one folder, the home:
 *
 * - `versions/1.2.3` is a whole version, and `current` a link to the one in force. A new version is laid beside it,
 *   `next` leads to it from then on, and one rename of a link puts it in force.
 * - `trial` is there from then until the new version has come up. The launcher counts the starts in it, and goes back to
 *   `previous`, as a rollback, when two have failed; `refused` then names the version that did.
 */
export class LinuxCopies implements Copies {
  readonly #home: string;
  readonly #desktop: DesktopFolders;
  /** What changes the links and takes versions away, one after another. */
  readonly #changes = new WriteChain();
  /** The folder that a version is being unpacked to. */
  #part: string | undefined;

  constructor(home: string, desktop: DesktopFolders) {
    this.#home = home;
    this.#desktop = desktop;
  }

  waiting(): string | undefined {
    return this.#versionOf("next");
  }

  refused(): string | undefined {
    const file = this.#at("refused");
    return existsSync(file) ? readFileSync(file, "utf8").trim() : undefined;
  }

  async lay(version: string, archive: string, onShare: (share: number) => void): Promise<void> {
    this.#part = `${version}.part`;
    const folder = this.#at(VERSIONS, this.#part);
    await rm(folder, { recursive: true, force: true });
    try {
      await mkdir(folder, { recursive: true });
      await unpack(archive, folder, onShare);
      if ((await this.#complete(folder)) !== version) throw new Error("the package holds another version");
      await this.#changes.run(async () => {
        await this.#takeIn(folder, version);
        await this.#point("next", version);
        await this.#tidy();
      });
    } finally {
      this.#part = undefined;
      await rm(folder, { recursive: true, force: true });
    }
  }

  cameUp(version: string): Promise<void> {
    return this.#changes.run(async () => {
      if (existsSync(this.#at("trial")) && this.#versionOf("current") === version) {
        try {
          await showOnDesktop(this.#at("current"), this.#at(LAUNCHER), this.#desktop);
        } finally {
          // It works, whatever the desktop's folders take.
          await rm(this.#at("trial"));
        }
      }
      await this.#tidy();
    });
  }

  /** Takes an unpacked folder in among the versions once all its files are right; gives its version. */
  async add(folder: string): Promise<string> {
    const version = await this.#complete(folder);
    await this.#takeIn(folder, version);
    return version;
  }

  putInForce(version: string): Promise<void> {
    return this.#changes.run(async () => {
      const current = this.#versionOf("current");
      if (current === version) return;
      if (!existsSync(this.#at(VERSIONS, version))) throw new Error("the version isn't on the disk any more");
      // A version that never came up is nothing to fall back to while there is another.
      const isProven = !existsSync(this.#at("trial")) || this.#versionOf("previous") === undefined;
      if (current !== undefined && isProven) await this.#point("previous", current);
      await writeFile(this.#at("trial"), "");
      // Before the rename: a version that is in force, or that was and failed, must never wait.
      await rm(this.#at("next"), { force: true });
      await this.#point("current", version);
    });
  }

  /** Has all of a version's files be there and right; gives the version. */
  async #complete(folder: string): Promise<string> {
    const current = this.#versionOf("current");
    await completeFiles(folder, current && this.#at(VERSIONS, current));
    const { version } = JSON.parse(await readFile(join(folder, "package.json"), "utf8")) as PackedSettings;
    if (version === current) throw new Error("the package holds the version that is in force");
    return version;
  }

  async #takeIn(folder: string, version: string): Promise<void> {
    const place = this.#at(VERSIONS, version);
    await rm(place, { recursive: true, force: true });
    await mkdir(dirname(place), { recursive: true });
    await rename(folder, place);
    await syncFolder(dirname(place));
  }

  #at(...names: readonly string[]): string {
    return join(this.#home, ...names);
  }

  /** The version that a link leads to; none for a link to a version that has gone. */
  #versionOf(link: Link): string | undefined {
    try {
      return basename(realpathSync(this.#at(link)));
    } catch {
      return undefined;
    }
  }

  /** Leads a link to a version, at once and for good. */
  async #point(link: Link, version: string): Promise<void> {
    const made = this.#at(`${link}.new`);
    await rm(made, { force: true });
    await symlink(join(VERSIONS, version), made);
    await rename(made, this.#at(link));
    await syncFolder(this.#home);
  }

  /** Keeps two versions: the one in force, and the one that waits or, while none does, the one to fall back to. */
  async #tidy(): Promise<void> {
    const isOnTrial = existsSync(this.#at("trial"));
    if (this.#versionOf("next") !== undefined && !isOnTrial) await rm(this.#at("previous"), { force: true });
    const kept = [this.#part, ...(["current", "previous", "next"] as const).map((link) => this.#versionOf(link))];
    for (const version of await readdir(this.#at(VERSIONS)))
      if (!kept.includes(version)) await rm(this.#at(VERSIONS, version), { recursive: true, force: true });
  }
}

async function unpack(archive: string, folder: string, onShare: (share: number) => void): Promise<void> {
  const { size } = await stat(archive);
  const tar = spawn("tar", ["-xJ", "-C", folder], { stdio: ["pipe", "ignore", "ignore"] });
  const ended = new Promise<number | null>((resolve, reject) => {
    tar.on("error", reject);
    tar.on("exit", resolve);
  });
  let read = 0;
  const counted = async function* (pieces: AsyncIterable<Buffer>) {
    for await (const piece of pieces) {
      read += piece.length;
      onShare(read / size);
      yield piece;
    }
  };
  const handedOver = pipeline(createReadStream(archive), counted, tar.stdin);
  // It fails too where tar gives up early, which only tar's own end explains.
  handedOver.catch(() => undefined);
  const exitCode = await ended;
  if (exitCode !== 0) throw new Error(`the package can't be unpacked: tar ended with ${exitCode}`);
  await handedOver;
}
