/*
 * Opens rooms full of pictures over and over in the real shell page and measures how much its
 * process grows. The core is scripted and lives in this process; its messages reach the page
 * through the shell's relay. A script in the page presses each room's link and waits for the last
 * picture, so that an opening is complete before the next begins. The memory after 60 openings is
 * the base for what 140 more add.
 */
import { resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import sharp from "sharp";
import { childPort } from "../src/desktop-shell/child/child-port.ts";
import type { ShellPage } from "../src/desktop-shell/pages/app-page.ts";
import { pageFilesIn } from "../src/desktop-shell/pages/page-files.ts";
import { CORE_PORT_MESSAGE } from "../src/shared/bridge/channels.ts";
import { pageBridgeOn } from "../src/shared/bridge/page-bridge.ts";
import type { PageMessage } from "../src/shared/core-port/port-messages.ts";
import { message, room } from "../src/testing/records.ts";
import { openLoaded, type ShellRun, startShellRun } from "../src/testing/shell-run.ts";
import { gardenTree, livelyAccount, people, spaces } from "../src/testing/stories.ts";
import { StubBridge } from "../src/testing/stub-bridge.ts";
import { atMost, type Figure, plain } from "./figure.ts";
import { megabytesOf, processesOf } from "./memory.ts";

const ROOMS = 20;
const PICTURES = 10;

/** Presses a room's link, and waits until its last picture is drawn with as many as it has. */
const OPEN = `(name, last, pictures) => new Promise((done, failed) => {
  const end = performance.now() + 60_000;
  let isPressed = false;
  const look = () => {
    const link = document.querySelector('nav [aria-label="' + name + '"]');
    if (link && !isPressed) link.click();
    isPressed ||= link !== null;
    const drawn = document.querySelectorAll("[data-picture=Loaded]");
    if (isPressed && drawn.length >= Number(pictures) && drawn[drawn.length - 1].outerHTML.includes(last)) done();
    else if (performance.now() > end) failed(new Error(name + " did not open with its pictures"));
    else setTimeout(look, 5);
  };
  look();
})`;

/** A picture like a photograph: nothing in it repeats. */
async function photograph(seed: number): Promise<Uint8Array> {
  const [width, height] = [400, 100];
  const raw = Buffer.alloc(width * height * 3);
  let state = seed + 1;
  // A fixed recurrence makes the noise, so a seed gives the same picture in every run, and the 200
  // seeds give different ones.
  for (let at = 0; at < raw.length; at += 1) {
    state = (state * 1103515245 + 12345) & 0x7fffffff;
    // The buffer keeps the lowest eight bits of what is stored: for seed 0 the first state is
    // 1103527590, shifted it is 16838, and the byte becomes 198.
    raw[at] = state >> 16;
  }
  return new Uint8Array(
    await sharp(raw, { raw: { width, height, channels: 3 } })
      .jpeg({ quality: 90 })
      .toBuffer(),
  );
}

interface PicturedRooms {
  readonly run: ShellRun;
  /** Opens the room and waits until all its pictures are drawn. */
  open(room: number): Promise<void>;
}

/** The product's page in its own window, in a space of twenty rooms with ten pictures each. */
async function openPicturedRooms(): Promise<PicturedRooms> {
  const rooms = Array.from({ length: ROOMS }, (_, index) => room(`room-${index}`));
  // All 200 photographs are made before the page starts, so the work of encoding them does not
  // fall into the openings.
  const photographs = await Promise.all(Array.from({ length: ROOMS * PICTURES }, (_, index) => photograph(index)));
  const bytes = new Map<string, Uint8Array>();
  const rows = new Map(
    rooms.map(({ roomId }, index) => [
      roomId,
      Array.from({ length: PICTURES }, (_, at) => {
        // The file name is what the script in the page looks for to know that a room's last
        // picture is there, so both have to be built alike.
        const media = { kind: "Image", filename: `${index}-${at}.jpg`, width: 400, height: 100 } as const;
        const item = message(people.priya, "", { rich: [], media });
        // Photographs lie room after room: picture 4 of room 3 is number 34. They are kept by item
        // ID, because the page asks for them by that.
        bytes.set(item.itemId, photographs[index * PICTURES + at] as Uint8Array);
        return item;
      }),
    ]),
  );
  const core = livelyAccount({ room: rooms[0] as (typeof rooms)[0] })
    .starts("spaceTree", (spaceId) =>
      spaceId === spaces.garden.spaceId ? { ...gardenTree, rooms, categories: [] } : undefined,
    )
    .starts("timeline", ({ roomId }) => [{ kind: "Reset", values: rows.get(roomId) ?? [] }])
    .answers("roomPlace", { isDirect: false, place: { spaceId: spaces.garden.spaceId, spaceName: "" } })
    .answers("timelinePicture", (_, itemId) => bytes.get(itemId) as Uint8Array);
  core.answers("landingChannel", rooms[0]?.roomId);

  // Takes the page from the build folder, so what is measured is the last build and not the
  // sources.
  const run = await startShellRun(pageFilesIn(resolve(import.meta.dirname, "../dist/renderer")));
  const options = { bridge: pageBridgeOn("Linux"), caughtKeys: [], portMessage: CORE_PORT_MESSAGE };
  const page = (await openLoaded(run.shell, { page: options, size: { width: 1280, height: 1500 } })).page as ShellPage;
  const main = new StubBridge();
  // Only operations that expect an answer get one, from a stub and without their arguments.
  for (const [name, operation] of Object.entries(options.bridge.operations)) {
    if (operation.does === "Ask") page.answer(operation.channel, () => main.receive(name, []));
  }
  const { relay } = run;
  const ports = relay.newPorts();
  // This process plays the child that the core would live in: what its end of the port writes as
  // text is relayed to the page.
  const end = childPort(
    ports.child.port,
    (told) => told.kind === "PortText" && relay.toPage(ports.child.port, told.text, told.long),
    () => undefined,
  );
  // The way back: the page's messages come as whole texts or in pieces, and the port's end takes
  // each kind by its own method.
  relay.joinChild(ports.child.port, (told) => {
    if (told.kind === "PortText") end.takeText(told.text);
    else if (told.kind === "PortPiece") end.takePiece(told.id, told.piece);
  });
  end.port.listen(
    (told) => core.receive(told as PageMessage),
    () => undefined,
  );
  core.connect((told) => end.port.post(told));
  // Comes last, once both directions are joined, so that the page's first message finds somebody
  // listening.
  page.givePort(ports.page);

  return {
    run,
    open: async (index) => {
      // The script compares and converts strings, so the count goes as text too. Room 3 is open
      // once ten pictures are loaded and the last one names 3-9.jpg.
      await page.call(OPEN, `room-${index}`, `${index}-${PICTURES - 1}.jpg`, `${PICTURES}`);
    },
  };
}

/** What the page's own process holds once the engine has let go of its caches, in megabytes. */
async function held(run: ShellRun): Promise<number> {
  // Looks the processes up anew each time and adds up all page processes started below this one.
  const pages = (): number =>
    processesOf(process.pid)
      .filter(({ command }) => command.includes("--type=renderer"))
      .reduce((sum, { id }) => sum + megabytesOf(id), 0);
  let least = Number.POSITIVE_INFINITY;
  // The page's own memory is cleared up in the engine's time.
  for (let look = 0; look < 10; look += 1) {
    run.shell.emptyCaches();
    await sleep(500);
    least = Math.min(least, pages());
  }
  return least;
}

/** Whether the page keeps something of each room with pictures that is opened. */
export async function run(): Promise<Figure[]> {
  const { run, open } = await openPicturedRooms();
  const openings = async (count: number): Promise<number> => {
    // Goes through the 20 rooms in order and begins anew: 60 openings are three rounds and 140 are
    // seven.
    for (let opening = 0; opening < count; opening += 1) await open(opening % ROOMS);
    return held(run);
  };
  const first = await openings(60);
  // The same page goes on, so the first 60 openings have already paid for what is loaded once.
  // What grows from here on is kept per opening.
  const more = (await openings(140)) - first;
  await run.close();
  return [
    plain("the page's process after 60 openings of rooms with ten pictures", first, "MB"),
    atMost("what 140 more add", more, 20, "MB"),
  ];
}
