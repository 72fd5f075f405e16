/*
 * Drives one running shell with a single window and an echo child through a chain of tests. A test
 * tells the page a task's name over the run channel, the page's script does it, and the answer
 * comes back as a report of that name. Every document that the page begins gets a new pair of
 * ports, one end for the page and one for the child. The tests need their order: the window, its
 * zoom and size, the load count and the collected lists carry over, and the last test ends with
 * the engine lost.
 */
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, readlinkSync } from "node:fs";
import { join, resolve } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { BridgeObject } from "../shared/bridge/bridge-object.ts";
import { startLog } from "../shared/log.ts";
import { openLoaded, type ShellRun, startShellRun, testPage, until } from "../testing/shell-run.ts";
import type { AppWindow, ChildProgram } from "./interface.ts";
import { X11Display } from "./linux/x11-display.ts";
import { startChildProgram } from "./processes/child-program.ts";
import type { Shell } from "./shell.ts";

/** The page tells what it sees, and does what it is told, over its own bridge object. */
const BRIDGE: BridgeObject = {
  name: "app",
  values: { platform: "Linux" },
  operations: {
    report: { does: "Send", channel: "report", takes: "Whole" },
    ask: { does: "Ask", channel: "ask", takes: ["first", "second"] },
    onFlag: { does: "Listen", channel: "flag", field: "on", keepsLast: true },
    onRun: { does: "Listen", channel: "run", keepsLast: false },
  },
};

/**
 * The page's echo gives each value a number and settles its promise when a message with that
 * number returns, so several may be under way at once. The length 32768 is exactly the port
 * codec's LONG_BYTES, the first to travel apart from the text, and the record with its own `$b`
 * key must not be mistaken for the codec's mark. A task that throws sends no report, so inPage
 * goes on waiting for it.
 */
const PAGE = testPage(
  `<header>Band</header><main><input id="field"><a id="link" href="https://example.org/link">link</a></main>`,
  `
  let port;
  const answers = new Map();
  let next = 1;
  const echo = (value) => new Promise((done) => { answers.set(next, done); port.postMessage({ id: next++, value }); });
  addEventListener("message", ({ data, ports }) => {
    if (data.type !== "test:port") return;
    port = ports[0];
    port.onmessage = ({ data }) => { answers.get(data.id)?.(data.value); };
    app.report({ name: "port" });
  });
  const bytes = (length) => Uint8Array.from({ length }, (_, at) => at % 251);
  const same = (one, other) => one instanceof Uint8Array && one.length === other.length && one.every((byte, at) => byte === other[at]);
  const zooms = new Set();
  addEventListener("resize", () => zooms.add(devicePixelRatio));
  const tasks = {
    echo: async () => {
      const plain = await echo({ args: [undefined, 1, undefined], $b: "own" });
      const sizes = [];
      for (const length of [0, 32768, 3_000_000]) sizes.push(same((await echo([bytes(length)]))[0], bytes(length)));
      const order = [];
      await Promise.all([bytes(2_000_000), "small"].map((value) => echo(value).then(() => order.push(typeof value))));
      const letters = String.fromCharCode(...Array(0x2100).keys());
      const absent = [plain.args.length, plain.args[0] === undefined, plain.args[1], plain.$b];
      const texts = [letters, letters.repeat(80)];
      return { absent, sizes, order, letters: (await Promise.all(texts.map(echo))).every((text, at) => text === texts[at]) };
    },
    bridge: async () => ({
      platform: app.platform, frozen: Object.isFrozen(app), binding: typeof talveroToMain,
      answer: await app.ask("a", undefined), failure: await app.ask("fail").catch((error) => error.message),
    }),
    flag: () => new Promise((done) => app.onFlag(done)),
    open: () => { const opened = open("https://example.org/opened"); document.getElementById("link").click(); return opened; },
    zoom: () => devicePixelRatio,
    zooms: () => [...zooms],
    visibility: () => document.visibilityState,
    keyboard: () => document.hasFocus(),
    dark: () => matchMedia("(prefers-color-scheme: dark)").matches,
    drop: () => ["dragenter", "dragover", "drop"].every((type) =>
      !document.body.dispatchEvent(new DragEvent(type, { cancelable: true, bubbles: true, dataTransfer: new DataTransfer() }))),
    menus: () => {
      const box = document.createElement("div");
      box.innerHTML = "<input><textarea></textarea><b contenteditable><i></i></b><input readonly><input type=checkbox><p>";
      document.body.append(box);
      const opens = [...box.querySelectorAll("*")].filter((each) =>
        each.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true })));
      box.remove();
      return opens.map((each) => each.localName);
    },
    leave: () => { location.href = "https://example.org/left"; },
    reload: () => { location.reload(); },
    frame: () => { document.body.append(document.createElement("iframe")); document.querySelector("iframe").contentWindow.focus(); },
  };
  app.onRun(async ({ task }) => app.report({ name: task, value: await tasks[task]() }));
  app.report({ name: "started" });
  `,
  "body { margin: 0 } header { height: 32px; app-region: drag }",
);

const CAUGHT_KEYS = [
  { action: "Grow", gestures: [{ kind: "Character", character: "+", modifiers: ["Ctrl"] }] },
] as const;

let run: ShellRun;
let window: AppWindow;
let child: ChildProgram;
/**
 * It only grows: portsTaken counts over the whole list, so emptying it between tests would upset
 * the counts that they compare.
 */
const reports: { readonly name: string; readonly value?: unknown }[] = [];
const addresses: string[] = [];
const fromChild: unknown[] = [];
const warnings: string[] = [];
/**
 * Counts the documents that were given a port, and so also names the newest port: the first is
 * `port 1`.
 */
let loads = 0;

/** Has the page do one of its tasks. */
async function inPage(task: string): Promise<unknown> {
  // Reports of earlier runs of the same task stay in the list, so only those from this place on
  // may answer. A test that polls the zoom would otherwise read its first answer again and again.
  const before = reports.length;
  window.page.tell("run", { task });
  await until(`the page's ${task}`, () => reports.slice(before).some(({ name }) => name === task));
  return reports.slice(before).find(({ name }) => name === task)?.value;
}

/** How many of its loads have taken their port: their scripts have run by then. */
const portsTaken = (): number => reports.filter(({ name }) => name === "port").length;

/**
 * Runs for each new document, also after a reload or a crash. The child gets its end with a name
 * made from the count, and hands that name back when the port closes, which is how the reload test
 * knows which port ended.
 */
function givePort(): void {
  loads += 1;
  const ports = run.relay.newPorts();
  child.post(`port ${loads}`, [ports.child]);
  window.page.givePort(ports.page);
}

beforeAll(async () => {
  // Listens before the shell starts, so that warnings from the start itself are collected for the
  // first test.
  startLog(({ level, message }) => level === "warn" && warnings.push(message));
  run = await startShellRun(PAGE);
  child = startChildProgram(resolve(import.meta.dirname, "../testing/echo-child.ts"), run.relay);
  child.onMessage((message) => fromChild.push(message));
  // Not awaited yet: the page reports and needs its port while it loads, so the handlers below
  // must be in place before the load is waited for.
  const opening = openLoaded(run.shell, {
    page: { bridge: BRIDGE, caughtKeys: CAUGHT_KEYS, portMessage: "test:port" },
  });
  const [opened] = run.shell.windows;
  if (opened === undefined) throw new Error("the window is there as soon as it is asked for");
  window = opened;
  window.page.onSend("report", (report) => reports.push(report as { name: string }));
  window.page.answer("ask", (payload) => {
    // The page sees this as a rejected promise with the same message, which the bridge test
    // compares.
    if ((payload as { first: string }).first === "fail") throw new Error("no such thing");
    return payload;
  });
  window.page.onAddress((url) => addresses.push(url));
  window.page.onDocument(givePort);
  // Set while the page is still loading, which is the case that the first test is about.
  run.shell.setThemeSource("light");
  await opening;
  // A loaded page may not have received its port yet, and the tests count from one port taken.
  await until("the first port", () => portsTaken() === 1);
});

afterAll(async () => {
  // Either may be missing when the setup failed halfway, and the cleanup must still get through.
  child?.kill();
  await run?.close();
});

it("takes a theme before its page is there", () => {
  expect(warnings).toEqual([]);
});

it("goes by what the desktop's reader prefers only while no theme is chosen", async () => {
  // The desktop now prefers dark while the chosen theme is light, so the first answer must be
  // false. Only the choice of `system` lets the preference through.
  (run.shell as Shell).opener.setDesktopScheme("dark");
  expect(await inPage("dark")).toBe(false);
  run.shell.setThemeSource("system");
  expect(await inPage("dark")).toBe(true);
  run.shell.setThemeSource("light");
  expect(await inPage("dark")).toBe(false);
});

it("takes back a zoom that the engine was quicker with than the page, also before any was chosen", async () => {
  // The click puts pointer and keyboard on the page, so that the ctrl and wheel step that follows,
  // button 4, reaches it as a zoom gesture.
  await run.desktop.run("xdotool", "mousemove", "500", "400", "click", "1", "sleep", "0.2");
  await run.desktop.run("xdotool", "keydown", "ctrl", "click", "4", "keyup", "ctrl", "sleep", "0.5");
  // Polled, because the engine's zoom may show for a moment before it is taken back.
  await until("the page's own zoom", async () => (await inPage("zoom")) === 1);
});

it("gives the page its bridge object, and nothing else of the main process", async () => {
  // The page asks with `undefined` as the second argument, and the answer holds no such field:
  // toEqual treats an absent field and an undefined one alike.
  expect(await inPage("bridge")).toEqual({
    platform: "Linux",
    frozen: true,
    binding: "undefined",
    answer: { first: "a" },
    failure: "no such thing",
  });
  // Told before the page listens. The channel keeps its last value, so the listener that the task
  // adds afterwards still gets it, and gets the field `on` rather than the whole record.
  window.page.tell("flag", { on: true });
  expect(await inPage("flag")).toBe(true);
});

it("takes the main process's keys from the page and from a frame inside it", async () => {
  const pressed: string[] = [];
  const stop = window.page.onCaughtKey((action) => pressed.push(action));
  // Presses again at each try, since a key may come before the page or frame has the keyboard. The
  // action can therefore arrive more than once, and the test looks only at the first.
  const press = async (): Promise<boolean> => {
    await run.desktop.run("xdotool", "key", "ctrl+plus");
    return pressed.length > 0;
  };
  await until("the page's key", press);
  await inPage("frame");
  // Without this the page's own presses would already satisfy the wait for the frame's.
  pressed.length = 0;
  await until("the frame's key", press);
  expect(pressed[0]).toBe("Grow");
  stop();
});

it("carries messages between the page and the child as structured copies, in order", async () => {
  // The list keeps its three places with both absent values. In `order` the two million bytes, an
  // `object`, come back before the short string posted after them, so a long array isn't overtaken
  // by a later message.
  expect(await inPage("echo")).toEqual({
    absent: [3, true, 1, "own"],
    sizes: [true, true, true],
    order: ["object", "string"],
    letters: true,
  });
});

it("sends addresses out and lets the page go nowhere", async () => {
  // The task both calls `open`, which must give null, and clicks the link, so it accounts for two
  // of the three addresses awaited below.
  expect(await inPage("open")).toBeNull();
  // True means that the page's drag events were all cancelled, so a dropped file or link can't
  // replace the page.
  expect(await inPage("drop")).toBe(true);
  // Only the places where text can be edited keep their menu; the read-only field, the checkbox
  // and the paragraph have theirs cancelled.
  expect(await inPage("menus"), "the browser's menus").toEqual(["input", "textarea", "b", "i"]);
  await inPage("leave");
  await until("the addresses", () => addresses.length === 3);
  expect(addresses).toEqual(["opened", "link", "left"].map((path) => `https://example.org/${path}`));
  // The old document still answers, so none of the three attempts led it away.
  expect(await inPage("bridge")).toMatchObject({ platform: "Linux" });
});

it("hands a reloaded page a new port and closes the old one", async () => {
  // On a busy machine the engine may have begun the first page twice, and the first one has taken no port.
  const [before, taken] = [loads, portsTaken()];
  // Leaves only what the child tells from the reload on, so the comparison below finds exactly one
  // closed port.
  fromChild.length = 0;
  // Told directly and not through inPage, because the document may be gone before it can report
  // the task done.
  window.page.tell("run", { task: "reload" });
  await until("the new load", () => portsTaken() > taken && fromChild.length > 0);
  expect(fromChild).toEqual([{ closed: `port ${before}` }]);
  expect(await inPage("echo")).toMatchObject({ sizes: [true, true, true] });
});

it("keeps a window that the system closes while the rule says so, and hides, shows and maximises it", async () => {
  const display = await X11Display.open();
  const id = Number(
    (await run.desktop.run("xdotool", "search", "--onlyvisible", "--class", "Talvero")).split("\n").at(-1),
  );
  let asked = 0;
  // Answering true keeps the window; the count shows that the rule was asked once for the one
  // request.
  window.holdClose(() => {
    asked += 1;
    return true;
  });
  await display.ask(id, "_NET_CLOSE_WINDOW", [0, 2]);
  await until("the rule's question", () => asked === 1);
  expect(window.destroyed).toBe(false);

  // Asks the window manager's list and not the shell, so that hiding is checked from outside; a
  // hidden window leaves that list.
  const isOnScreen = async (): Promise<boolean> =>
    (await display.numbers(display.root, "_NET_CLIENT_LIST")).includes(id);
  window.maximise();
  await until("a maximised window", () => window.maximised);
  window.hide();
  await until("a hidden window", async () => !(await isOnScreen()) && (await inPage("visibility")) === "hidden");
  window.show();
  // The maximised state must outlast hiding and showing, and the keyboard must return too.
  await until("a window that came back", async () => (await isOnScreen()) && window.maximised && window.focused);
  window.restore();
  await until("its own size", async () => !window.maximised && (await window.readBounds()).width === 1000);
  window.setFullScreen(true);
  await until("a full screen", async () => (await window.readBounds()).width === 1600);
  window.setFullScreen(false);
  await until("its own size again", async () => (await window.readBounds()).width === 1000);
  // Asks for less than the least width, so the window must stop at 940 and not at 300.
  window.setBounds({ left: 0, top: 0, width: 300, height: 300 });
  await until("the least size", async () => (await window.readBounds()).width === 940);

  // The least size grows with the zoom and shrinks with it; a window that is large enough stays as it is.
  window.setZoomFactor(2);
  await until("the larger page", async () => (await inPage("zoom")) === 2);
  window.setZoomFactor(1);
  window.setLeastSize({ width: 940, height: 500 });
  await until("the usual page", async () => (await inPage("zoom")) === 1);
  // There is nothing to wait for when no change is expected, so a pause leaves room for a late
  // resize before the width is read.
  await new Promise((settled) => setTimeout(settled, 300));
  expect((await window.readBounds()).width).toBe(940);
  for (const width of [1200, 1000]) {
    // The least size comes before the bounds: in the second round a limit still at 1200 would hold
    // back the width of 1000.
    window.setLeastSize({ width, height: 500 });
    window.setBounds({ left: 0, top: 0, width, height: 500 });
    await until("the new size", async () => (await window.readBounds()).width === width);
  }
  display.close();
});

it("opens no socket to the network, neither the shell nor its engine", () => {
  const engine = process.pid;
  const parents = execFileSync("ps", ["-eo", "pid=,ppid="], { encoding: "utf8" }).trim().split("\n");
  const children = parents.map((line) => line.trim().split(/\s+/).map(Number));
  const family = [engine];
  // The loop also visits what it adds to the list on its way, so it reaches children of children
  // down to the last.
  for (const id of family) family.push(...children.filter(([, parent]) => parent === id).map(([pid = 0]) => pid));
  // Guards against an empty pass: with no engine processes found, the list of sockets would be
  // empty as well.
  expect(family.length).toBeGreaterThan(4);
  const sockets = family.flatMap((id) => {
    try {
      const folder = `/proc/${id}/fd`;
      return readdirSync(folder).map((name) => readlinkSync(join(folder, name)));
    } catch {
      // A process may end between the listing and this look, as `ps` itself has, being a child of
      // this process; it then counts as having no sockets.
      return [];
    }
  });
  // These tables hold network sockets only, so local ones don't count. The first line is a
  // heading, and the tenth word of each other line is the inode that the links in `/proc` name as
  // `socket:[inode]`.
  const open = ["tcp", "tcp6", "udp", "udp6"].flatMap((kind) =>
    readFileSync(`/proc/net/${kind}`, "utf8")
      .split("\n")
      .slice(1)
      .filter((line) => sockets.includes(`socket:[${line.trim().split(/\s+/)[9]}]`)),
  );
  expect(open).toEqual([]);
});

/**
 * Kills the page's processes from outside. The engine is the child of this process with the
 * shell's window class, and its profile argument tells its renderers from those of other browsers.
 * Without an engine the profile is `none`, which matches no process, so nothing is killed. The
 * extension's process is spared.
 */
function crashPage(): void {
  const processes = execFileSync("ps", ["-eo", "pid=,ppid=,args="], { encoding: "utf8", maxBuffer: 10_000_000 })
    .split("\n")
    .map((line) => line.trim().split(/\s+/));
  const engine = processes.find((words) => Number(words[1]) === process.pid && words.includes("--class=Talvero"));
  const profile = engine?.find((word) => word.startsWith("--user-data-dir=")) ?? "none";
  // The engine may hold a process ready for its next page, which looks the same.
  const pages = processes.filter(
    (words) => words.includes(profile) && words.includes("--type=renderer") && !words.includes("--extension-process"),
  );
  for (const [id] of pages) process.kill(Number(id), "SIGKILL");
}

it("loads a crashed page again, with a new port and the keyboard", async () => {
  // The page must hold the keyboard before the crash, or getting it back would prove nothing.
  window.focus();
  await until("the keyboard", async () => window.focused && (await inPage("keyboard")) === true);
  const taken = portsTaken();
  const crashes: string[] = [];
  window.page.onCrashed(({ reason }) => crashes.push(reason));
  crashPage();
  await until("the page is back", () => portsTaken() > taken);
  // One report, even if more than one process was killed.
  expect(crashes).toEqual(["crashed"]);
  await until("the keyboard is back", async () => (await inPage("keyboard")) === true);
  expect(await inPage("echo")).toMatchObject({ sizes: [true, true, true] });
});

it("zooms the page, and the window stays the only one on the desktop", async () => {
  for (const factor of [1.25, 1]) {
    window.setZoomFactor(factor);
    await until("the zoom", async () => (await inPage("zoom")) === factor);
  }
  // Neither the browser's own zoom nor its list of processes is the reader's.
  await run.desktop.run("xdotool", "mousemove", "500", "400", "click", "1", "sleep", "0.2");
  await run.desktop.run("xdotool", "keydown", "ctrl", "sleep", "0.2", "click", "4");
  await run.desktop.run("xdotool", "click", "4", "keyup", "ctrl", "key", "shift+Escape", "sleep", "1");
  // The page's set began empty with the document loaded after the crash, so the earlier zoom of 2
  // isn't in it. A zoom by the wheel would add a third value.
  expect(await inPage("zooms")).toEqual([1.25, 1]);
  expect(run.shell.windows).toEqual([window]);
  const onScreen = await run.desktop.run("xdotool", "search", "--onlyvisible", "--name", ".");
  expect(onScreen.split("\n").length).toBe(1);
});

it("gives up a page that crashes again and again, and the engine with it", async () => {
  const lost: boolean[] = [];
  run.shell.onEngineLost((crashed) => lost.push(crashed));
  // Counts from 2 because an earlier test has crashed the page once; at most three more crashes
  // may be needed.
  for (let crashes = 2; lost.length === 0 && crashes <= 4; crashes += 1) {
    const before = loads;
    crashPage();
    // Each crash must end in a new load or in the loss before the next, or the kill could find no
    // page.
    await until("the page's next load, or its end", () => loads > before || lost.length > 0);
  }
  expect(lost).toEqual([true]);
});
