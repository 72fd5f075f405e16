import { createHash } from "node:crypto";
import { access, link, mkdir, open, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";

/** The SHA-256 of each of a version's files, by its path in the version's folder. */
export type FileList = Readonly<Record<string, string>>;

/** Lists a version's files, itself not among them. */
export const FILE_LIST = "files.json";

const PIECE_BYTES = 1 << 20;
const FILES_AT_ONCE = 16;

async function readFileList(folder: string): Promise<FileList> {
  return JSON.parse(await readFile(join(folder, FILE_LIST), "utf8")) as FileList;
}

/**
 * Completes a version's folder: what its package left out, since it hasn't changed, is shared with the other version's
 * folder. Afterwards every file is there with the right bytes, and the disk has them; else it fails.
 */
export async function completeFiles(folder: string, other: string | undefined): Promise<void> {
  const files = await readFileList(folder);
  const shared = other === undefined ? {} : await readFileList(other).catch(() => ({}));
  const complete = async ([path, digest]: readonly [string, string]): Promise<void> => {
    const file = join(folder, path);
    if (other !== undefined && !(await exists(file))) {
      // Its bytes were looked at when the other version came.
      if (shared[path] !== digest) throw new Error(`the package lacks ${path}`);
      await mkdir(dirname(file), { recursive: true });
      await link(join(other, path), file);
    } else if ((await digestOnDisk(file)) !== digest) throw new Error(`${path} is damaged`);
  };
  const left = Object.entries(files);
  while (left.length > 0) await Promise.all(left.splice(0, FILES_AT_ONCE).map(complete));
}

async function digestOnDisk(path: string): Promise<string> {
  const file = await open(path);
  try {
    const hash = createHash("sha256");
    for await (const piece of file.createReadStream({ autoClose: false, highWaterMark: PIECE_BYTES }))
      hash.update(piece);
    await file.sync();
    return hash.digest("hex");
  } finally {
    await file.close();
  }
}

const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
