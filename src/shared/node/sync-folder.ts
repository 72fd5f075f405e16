import { open } from "node:fs/promises";

/** Has the disk keep which names the folder holds now: a new file's content alone would outlive a power loss nameless. */
export async function syncFolder(folder: string): Promise<void> {
  // Windows opens no folder, and keeps names without being asked.
  if (process.platform === "win32") return;
  const handle = await open(folder);
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}
