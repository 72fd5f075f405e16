/*
 * Opens real windows of the shell on page files held in memory, and checks what happens before the
 * page's script has run. The script itself is the probe: it writes what it finds into the
 * document's title, which the test then reads. One test gives the window a snapshot to show, the
 * other holds the script back while a key is pressed.
 */
import { expect, it } from "vitest";
import { STAND_IN, type StandIn, type StandInFrame } from "../../shared/bridge/stand-in.ts";
import { openLoaded, startShellRun, until } from "../../testing/shell-run.ts";
import type { ShellPage } from "./app-page.ts";
import type { PageFiles } from "./page-files.ts";

/** Notes what the window shows when it runs, and whether a letter would land there. */
const SCRIPT = `
  const left = document.getElementById("${STAND_IN}");
  const look = left && getComputedStyle(left.querySelector("b"));
  document.title = left ? [left.textContent, look.color, look.width, left.contains(document.activeElement)].join() : "nothing";
  left?.remove();`;

const FILES: Readonly<Record<string, string>> = {
  "/renderer/index.html": `<!doctype html><script defer src="start.js"></script><p>Ground<link rel="stylesheet" href="page.css">`,
  "/renderer/start.js": SCRIPT,
  "/renderer/page.css": "b { display: block }",
};
const files: PageFiles = async (path) => {
  const type = path.endsWith("html") ? "text/html" : path.endsWith("js") ? "text/javascript" : "text/css";
  return FILES[path] === undefined ? undefined : { bytes: Buffer.from(FILES[path]), type };
};

/**
 * Each field must equal what the window reports, or the snapshot is of no use. The second case
 * changes only the width, to 1200.
 */
const FRAME: StandInFrame = {
  script: "https://renderer.talvero.invalid/renderer/start.js",
  width: 1000,
  height: 700,
  pixelRatio: 1,
  isDark: false,
};

// The first result joins the snapshot's text, the colour that its sheet gives under the theme
// "left", the width from `data-style`, and `true` because the editable box has the focus.
it.each([
  ["that looks as it was left stands there before its script runs", FRAME, "Rooms,rgb(1, 2, 3),90px,true"],
  ["of another size doesn't", { ...FRAME, width: 1200 }, "nothing"],
])("a window %s", async (_, frame, shown) => {
  const standIn: StandIn = {
    frame,
    day: new Date().toDateString(),
    theme: { theme: "left" },
    sheet: "[data-theme=left] b { color: rgb(1, 2, 3) }",
    fonts: ["400 16px Missing"],
    markup: `<b data-style="width: 90px">Rooms</b><div contenteditable="plaintext-only"></div>`,
  };
  const start = async () => {
    const { shell, close } = await startShellRun(files);
    try {
      const window = await openLoaded(shell, { standIn: () => JSON.stringify(standIn) });
      // Noted rather than awaited, as in the second case the promise must not have completed by
      // the end.
      let standsIn = false;
      void window.standsIn.then(() => {
        standsIn = true;
      });
      const ask = (expression: string): Promise<unknown> => (window.page as ShellPage).call(`() => ${expression}`);
      const title = await ask("document.title");
      await until("its styles have gone with it", async () => (await ask("document.adoptedStyleSheets.length")) === 0);
      return [title, standsIn];
    } finally {
      // Each try of the poll starts a shell of its own, so each must also end it, even after a
      // failure.
      await close();
    }
  };
  // On a busy machine the engine may begin the first page twice, and the second one has its script at once.
  await expect.poll(start).toEqual([shown, shown !== "nothing"]);
});

it("a shortcut that is pressed before the page's script has run reaches it then", async () => {
  const script = Promise.withResolvers<void>();
  const heard = `document.addEventListener("keydown", ({ key, ctrlKey }) => { document.title = ctrlKey + key; });`;
  // Only the script waits for the promise; the other files come at once, so the document stands
  // there without it.
  const { shell, desktop, close } = await startShellRun(async (path) => {
    if (!path.endsWith("start.js")) return files(path);
    await script.promise;
    return { bytes: Buffer.from(heard), type: "text/javascript" };
  });
  try {
    const opening = openLoaded(shell, {});
    const page = shell.windows[0]?.page as ShellPage;
    // The first round can only set the handler, and a press in a later round sets the mark. Each
    // round sets it again, because a new document would have lost it.
    const isHeard = "() => { onkeydown = () => { window.isHeard = true; }; return window.isHeard === true; }";
    await until("the window hears keys", async () => {
      await desktop.run("xdotool", "key", "ctrl+k");
      // There is no document yet, or it begins once more.
      return page.call(isHeard).catch(() => false);
    });
    // The press has been heard by now, so the script's own listener comes too late for it and can
    // only get it passed on.
    script.resolve();
    await opening;
    // `ctrlKey + key` joins `true` and "k".
    expect(await page.call("() => document.title")).toBe("truek");
  } finally {
    await close();
  }
});
