import { spawn } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { reasonOf } from "../shared/core-error.ts";
import { Logger } from "../shared/log.ts";
import { snapFolderOf } from "./engine/find-engine.ts";
import { ownSwitches } from "./engine/launch-engine.ts";

const log = new Logger("desktop-shell/failure-window");

interface FailureWords {
  readonly title: string;
  /** Each line is a paragraph. */
  readonly text: string;
}

/**
 * Tells the reader in a window why the app can't go on; completes when they have closed it, or when this machine can show
 * none. It needs nothing that may have failed: neither the shell nor the app's own folders. `findEngine` gives the browser
 * that draws windows, or throws.
 */
export async function showFailure(words: FailureWords, findEngine: () => string): Promise<void> {
  try {
    if (await showPage(findEngine(), words)) return;
  } catch (error) {
    log.warn("the engine can't show why the app ends", { error });
  }
  for (const [program, ...args] of dialogues(words)) if ((await run(program, args)) !== "Missing") return;
}

/** Gives whether the window was there. */
async function showPage(engine: string, words: FailureWords): Promise<boolean> {
  const profile = newFolder(snapFolderOf(engine));
  const page = `data:text/html;base64,${Buffer.from(pageOf(words)).toString("base64")}`;
  try {
    const size = "--window-size=520,320";
    return (await run(engine, [...ownSwitches(profile), size, `--app=${page}`])) === 0;
  } finally {
    // The engine's last processes may still write.
    await rm(profile, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

/** A folder that is there also when the disk is full, where the system has one. */
function newFolder(snapFolder: string | undefined): string {
  const places = snapFolder === undefined ? [process.env.XDG_RUNTIME_DIR, tmpdir(), "/dev/shm"] : [snapFolder];
  let failure: unknown;
  for (const place of places) {
    if (!place) continue;
    try {
      return mkdtempSync(join(place, "talvero-"));
    } catch (error) {
      failure = error;
    }
  }
  throw new Error(`there is no place for a window's profile: ${reasonOf(failure)}`);
}

function run(program: string, args: readonly string[]): Promise<number | "Missing"> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: "ignore" });
    child.on("error", () => resolve("Missing"));
    child.on("exit", (code) => resolve(code ?? 1));
  });
}

/** What desktops bring along for such a message, the nicest first. */
function dialogues({ title, text }: FailureWords): readonly (readonly [string, ...string[]])[] {
  if (process.platform === "darwin") {
    const script =
      'on run words\ndisplay dialog (item 2 of words) with title (item 1 of words) buttons {"OK"}\nend run';
    return [["osascript", "-e", script, title, text]];
  }
  if (process.platform === "win32") return [["msg", "*", `${title}\n${text}`]];
  return [
    ["zenity", "--error", "--no-markup", `--title=${title}`, `--text=${text}`],
    ["kdialog", "--title", title, "--error", text],
    // It breaks no lines itself, and cuts them off.
    ["xmessage", "-center", `${title}\n\n${text}`.replaceAll(/(?=.{71})(.{1,70}) /g, "$1\n")],
  ];
}

const escaped = (text: string): string =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll('"', "&quot;");

/** An element's own handler takes `close` for the document's, and a false answer to a key keeps it from the button. */
const pageOf = ({ title, text }: FailureWords): string => `<!doctype html>
<html lang="en"><meta charset="utf-8"><title>${escaped(title)}</title>
<style>
  :root { color-scheme: light dark; font: 16px/1.4 Nunito, system-ui, sans-serif; }
  body { margin: 0; padding: 28px 32px; background: light-dark(#fff, #1a1a1e); color: light-dark(#4b4b52, #c7c7cf); }
  h1 { margin: 0 0 8px; color: light-dark(#1c1c20, #fff); font-size: 20px; }
  p { margin: 0 0 8px; overflow-wrap: anywhere; }
  button { margin-top: 12px; padding: 8px 20px; border: 1px solid transparent; border-radius: 8px; background: #4752c4; color: #fff; font: inherit; }
  button:focus-visible { outline: 2px solid light-dark(#4752c4, #a5acf5); outline-offset: 2px; }
</style>
<h1>${escaped(title)}</h1>
${text
  .split("\n")
  .map((line) => `<p>${escaped(line)}</p>`)
  .join("")}
<button autofocus onclick="window.close()">Close</button>
<script>onkeydown = ({ key }) => { if (key === "Escape") close(); }</script>`;
