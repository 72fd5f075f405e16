/*
 * Drives `openErrands` on a fake clock against a homeserver made of a few variables, and checks
 * which colour a lamp ends with, which requests went out and what whoever asked was told.
 * `openHouse` holds what outlasts a run of the app: the lamps, the requests and the fates queued
 * for the next ones. Its `open` starts a run, in which an interval plays the sync, and `restart`
 * ends that run and opens another on the same folder. Tests queue fates first, then paint, write
 * as somebody else would, and let time pass.
 */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { Logger } from "../../shared/log.ts";
import { TestAccount } from "../../testing/homeserver.ts";
import { plainSession } from "../../testing/plain-session.ts";
import type { Content } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import { changesOf } from "./changes.ts";
import { type Errand, notedErrands, openErrands } from "./errands.ts";
import { homeserverOver, type Transport } from "./homeserver.ts";
import { HomeserverError, type Refusal } from "./homeserver-error.ts";

/*
 * The lamps of a house have colours, all of which one piece of its room's state tells. The reader changes them by errands, and
 * so do others, of whom the sync tells every second.
 */

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

const KIM = new TestAccount("http://127.0.0.1:9", "", { user_id: "@kim:t", device_id: "DESK", access_token: "none" });
/**
 * As a fate it holds a request back before it changes anything, unlike "Unheard", which changes
 * the lamp and then gives no answer.
 */
const NEVER = new Promise<void>(() => undefined);
const HOUSE = "!house:t";
const LAMPS = "test.lamps";
/** So long the homeserver asks to wait, and by then all that had to is done. */
const WAIT_MS = 20_000;
const LONG_MS = 10 * 60_000;

interface Wish {
  readonly lamp: string;
  readonly colour: string;
}
/**
 * The interface itself is not exported, so it is taken from the third parameter of `openErrands`.
 */
type Manner = Parameters<typeof openErrands<Wish>>[2];
interface Options extends Partial<Manner> {
  /** Nobody else can decide about it, as with a room that is made. */
  readonly isPlain?: true;
}

/** What becomes of a request. The homeserver does also what is "Lost", whose answer fails, and "Unheard", which has none. */
type Fate = "Taken" | "Lost" | "Unheard" | Refusal["kind"] | Promise<void>;

function openHouse() {
  vi.useFakeTimers();
  // Such callbacks run in reverse order, so each run's `close`, registered later, still finds the
  // fake clock that its `pass(0)` needs.
  onTestFinished(() => void vi.useRealTimers());
  let lamps: Content = { hall: "white" };
  let writes = 1;
  // The number of the write that a sync told last. It starts below `writes`, so that the first
  // tick tells the colours there are. All runs share it: a later run's sync tells only what no
  // earlier tick has told.
  let told = 0;
  const write = (change: Content): void => {
    lamps = { ...lamps, ...change };
    writes += 1;
  };
  /** What the reader's app has asked for. */
  const asked: Content[] = [];
  /** What becomes of its next requests. All others are taken. */
  const fates: Fate[] = [];
  const request = async (_: string, __: string, { body = {} }: { readonly body?: Content }): Promise<object> => {
    asked.push(body);
    const fate = fates.shift() ?? "Taken";
    // A promise delays the request, which counts as taken once the promise resolves.
    if (typeof fate === "object") await fate;
    const isTaken = typeof fate === "object" || ["Taken", "Lost", "Unheard"].includes(fate);
    // The lamp changes before the answer fails or stays away, so after "Lost" and "Unheard" the
    // colour stands although the errand hasn't heard of it.
    if (isTaken) write(body);
    if (fate === "Unheard") await NEVER;
    if (isTaken && fate !== "Lost") return { event_id: `$${writes}` };
    const kind = fate === "Lost" ? "Network" : (fate as Refusal["kind"]);
    throw new HomeserverError({ kind, message: "no", ...(kind === "RateLimited" && { retryAfterMs: WAIT_MS }) });
  };

  /** A run of the reader's app. */
  const open = ({ isPlain, ...manner }: Options = {}, folder?: string) => {
    const session = plainSession(KIM, folder);
    const { rooms, changes } = session.context;
    const room = rooms.ensure(HOUSE);
    const synced = Promise.withResolvers<void>();
    const closing = new AbortController();
    const take = (): void => {
      // The id is the one with which `request` answered the latest write, while the sender is the
      // same whoever wrote.
      const event = { type: LAMPS, state_key: "", event_id: `$${writes}`, sender: "@ada:t", origin_server_ts: 0 };
      rooms.setState(room, { ...event, content: lamps });
    };
    const syncing = setInterval(() => {
      if (told !== writes) take();
      told = writes;
      changes.publish({ ...changesOf(), missed: false });
      // Only the first tick has an effect here. It comes a second after the app opens, and errands
      // left by an earlier run wait for it.
      synced.resolve();
    }, 1000);
    const context = {
      ...session.context,
      synced: synced.promise,
      closing: closing.signal,
      homeserver: homeserverOver({ request } as unknown as Transport, KIM.userId),
    };
    /** Each try, by its id and its cause. */
    const tries: string[] = [];
    const errands = openErrands<Wish>(context, "lamps", {
      ...(!isPlain && {
        // Wishes for one lamp are one matter, whatever the colour, so a later one takes the place
        // of an earlier one.
        about: ({ lamp }: Wish) => lamp,
        // Reads what this run knows of the room and not `lamps` itself, so another's change shows
        // only after the next tick.
        stands: ({ lamp }: Wish) => rooms.stateContent(room, LAMPS)[lamp],
        ...(!manner.learn && {
          partOf: ({ lamp, colour }: Wish) => ({
            roomId: HOUSE,
            type: LAMPS,
            isState: true,
            change: (lamps: Content) => ({ ...lamps, [lamp]: colour }),
          }),
        }),
      }),
      async work({ lamp, colour }, errand) {
        tries.push(`${errand.id} ${errand.cause}`);
        await change(errand, { [lamp]: colour });
        // Takes the change in at once, as it would otherwise pass for another's decision when the
        // sync tells it. `told` stays as it is, so the next tick tells the same once more.
        take();
      },
      ...manner,
    });
    const close = async (): Promise<void> => {
      // A restarted run is closed twice, by `restart` and at the end of the test.
      if (closing.signal.aborted) return;
      clearInterval(syncing);
      closing.abort();
      // Lets the errands that the abort breaks off come to their end before the session under them
      // closes.
      await pass(0);
      await session.close();
    };
    onTestFinished(close);
    return {
      ...errands,
      tries,
      /** Asks for a colour; gives how that ends. */
      paint: (colour: string): Promise<string> =>
        errands.run({ lamp: "hall", colour }).then(
          () => "done",
          ({ kind }) => kind,
        ),
      // Reads the notes on the disk and not the errands in memory, so it shows what a next start
      // would find.
      noted: () => notedErrands<Wish>(context, "lamps").map(({ ask }) => ask.colour),
      /** Ends the app and opens it again. */
      async restart() {
        await close();
        // The same folder lets the new run find the notes, and the same manner lets it carry them
        // out alike. Fates that are still queued go on to its requests.
        return open({ ...manner, ...(isPlain && { isPlain }) }, session.context.folder);
      },
    };
  };
  return { asked, fates, write, open, hall: () => lamps.hall };
}

/**
 * Goes through the errand's own homeserver, whose gate looks before each request whether the
 * errand still counts.
 */
const change = ({ homeserver }: Pick<Errand, "homeserver">, lamps: Content) =>
  homeserver.putState(HOUSE, LAMPS, "", lamps);

type House = ReturnType<typeof openHouse>;
type App = ReturnType<House["open"]>;

async function synced(manner?: Options): Promise<{ readonly house: House; readonly app: App }> {
  const house = openHouse();
  const app = house.open(manner);
  // One tick, so that the first sync is done before a test begins.
  await pass(1000);
  return { house, app };
}

test("is on the disk before it shows, shows before it is asked for, and is done once", async () => {
  const steps: unknown[] = [];
  const { house, app } = await synced({
    show: () => {
      // Copies `asked`, which grows later and would then show the request in this step too.
      steps.push(["shown", app.noted(), [...house.asked]]);
      return (isDone) => steps.push(["hidden", isDone]);
    },
  });
  // The second call finds the same wish under way and gets its answer, so one request and one
  // showing serve both.
  expect(await Promise.all([app.paint("blue"), app.paint("blue")])).toEqual(["done", "done"]);
  expect(steps).toEqual([
    ["shown", ["blue"], []],
    ["hidden", true],
  ]);
  await app.restart();
  await pass(LONG_MS);
  expect(house.asked).toEqual([{ hall: "blue" }]);
});

describe.each([
  ["goes on", false],
  ["ends and starts again", true],
])("while the homeserver asks to wait, and the app %s,", (_, isRestarted) => {
  test.each([
    ["nobody else decides", 0, [], "blue"],
    ["somebody chooses another colour and the first one again", 0, ["red", "white"], "white"],
    ["somebody chooses another colour after it was asked for again", WAIT_MS, ["red"], "red"],
  ])("%s", async (__, afterMs, colours, hall) => {
    const { house, app } = await synced();
    house.fates.push("RateLimited", "RateLimited", "RateLimited");
    void app.paint("blue");
    await pass(2000);
    const decide = () => {
      // Both writes fall between two ticks, so the sync tells only the second: white as before,
      // but with the id "$3" instead of "$1". Comparing colours alone would miss that somebody has
      // decided.
      for (const colour of colours) house.write({ hall: colour });
    };
    if (afterMs === 0) decide();
    if (isRestarted) await app.restart();
    await pass(afterMs);
    // The wait of 20 seconds is over by now and the errand has been refused again, so red comes in
    // a later wait, after a look that found nothing new.
    if (afterMs > 0) decide();
    await pass(LONG_MS);
    expect(house.hall()).toBe(hall);
  });

  test("the reader asks for the same again after somebody has chosen another colour", async () => {
    const { house, app } = await synced();
    house.fates.push("RateLimited", "RateLimited");
    void app.paint("blue");
    await pass(2000);
    house.write({ hall: "red" });
    // Lets the app hear of red first, so that the reader decides with red in view.
    await pass(2000);
    // The first errand still waits, so this call goes on with it and takes red as the colour it
    // starts from. Otherwise its next look would find red to be a later decision and end it.
    void app.paint("blue");
    if (isRestarted) await app.restart();
    await pass(LONG_MS);
    expect(house.hall()).toBe("blue");
  });

  test("what has begun is finished, whatever others decide", async () => {
    const { house, app } = await synced({
      async work({ colour }, errand) {
        if (!errand.isBegun) await change(errand, { stairs: colour });
        if (isRestarted) errand.begin();
        await change(errand, { hall: colour });
      },
    });
    house.fates.push("Taken", ...(isRestarted ? [NEVER] : []), "RateLimited");
    void app.paint("blue");
    await pass(0);
    if (isRestarted) await app.restart();
    await pass(2000);
    house.write({ hall: "red" });
    await pass(LONG_MS);
    const stairs = house.asked.filter((lamps) => "stairs" in lamps);
    expect([house.hall(), stairs.length]).toEqual(["blue", 1]);
  });

  test("of several decisions the last one counts", async () => {
    const { house, app } = await synced();
    const way = Promise.withResolvers<void>();
    house.fates.push(way.promise);
    const first = app.paint("blue");
    await pass(0);
    // Each of these makes the one before it outdated while blue is still on its way and holds the
    // turn, so red and pink end without a request.
    const others = ["red", "pink", "green"].map(app.paint);
    await pass(2000);
    const next = isRestarted ? await app.restart() : app;
    // Blue is taken only now, after green was asked for, and green still has to come last.
    way.resolve();
    await pass(LONG_MS);
    // An outdated errand ends without an error, so whoever asked for it hears "done" although its
    // colour never came.
    if (!isRestarted) expect(await Promise.all([first, ...others])).toEqual(Array(4).fill("done"));
    expect([house.asked, house.hall(), next.noted()]).toEqual([[{ hall: "blue" }, { hall: "green" }], "green", []]);
  });
});

// Each `act` makes the reader's earlier decision and gives the app that goes on. The next decision
// is then told to wait, and while it does, the sync may tell the earlier one: blue, for instance,
// while white waits. That must not pass for somebody else's decision.
test.each<[last: string, next: string, act: (house: House, app: App) => Promise<App>]>([
  [
    "is told again by the sync",
    "white",
    async (_, app) => {
      await app.paint("blue");
      return app;
    },
  ],
  [
    "is told by the next start's first sync",
    "white",
    async (_, app) => {
      await app.paint("blue");
      return app.restart();
    },
  ],
  [
    "was done, and its answer lost",
    "white",
    async (house, app) => {
      house.fates.push("Lost");
      await app.paint("blue");
      return app;
    },
  ],
  [
    "was done, and the app ended before its answer",
    "white",
    async (house, app) => {
      house.fates.push("Unheard");
      void app.paint("blue");
      // Lets the request go out, and the lamp change, before the app ends.
      await pass(0);
      return app.restart();
    },
  ],
  [
    "was asked for again, as the app had ended before its answer",
    "white",
    async (house, app) => {
      house.fates.push("Unheard");
      void app.paint("blue");
      await pass(0);
      const next = await app.restart();
      // `openErrands` has taken up the note by now, so this goes on with the broken-off errand
      // instead of starting a second one.
      void next.paint("blue");
      return next;
    },
  ],
  [
    "is wanted no more, and on its way yet",
    "white",
    async (house, app) => {
      house.fates.push(new Promise((resolve) => setTimeout(resolve, 100)));
      void app.paint("blue");
      await pass(0);
      // Not awaited, as it completes only once the request has ended, which takes 100 ms that
      // nobody has let pass yet.
      void app.drop(() => true);
      return app;
    },
  ],
  [
    "was the same, and others have decided otherwise while the app was closed",
    "blue",
    async (house, app) => {
      house.fates.push("RateLimited");
      void app.paint("blue");
      await pass(0);
      // No tick comes before the app closes, so only the next run can hear of red.
      house.write({ hall: "red" });
      return app.restart();
    },
  ],
])("the reader's next decision counts although it has to wait, where their last one %s", async (_, next, act) => {
  const { house, app } = await synced();
  const now = await act(house, app);
  house.fates.push("RateLimited");
  const painting = now.paint(next);
  await pass(LONG_MS);
  expect([await painting, house.hall()]).toEqual(["done", next]);
});

test("what has given way to others is done when it is asked for again, though a question of it is still open", async () => {
  const { house, app } = await synced({
    async work({ colour }, errand) {
      // Keeps `work` open for up to five seconds after its request has ended, well or badly, so an
      // errand that no longer counts can still be running when the same is asked for again.
      await change(errand, { hall: colour }).finally(() => pause(5000, errand.context.closing));
    },
  });
  house.fates.push("RateLimited");
  void app.paint("blue");
  await pass(2000);
  house.write({ hall: "red" });
  await pass(WAIT_MS);
  void app.paint("blue");
  await pass(LONG_MS);
  expect(house.hall()).toBe("blue");
});

test("what others decide after the reader has asked again counts", async () => {
  const { house, app } = await synced();
  house.fates.push("RateLimited", "RateLimited");
  void app.paint("blue");
  await pass(0);
  const next = await app.restart();
  void next.paint("blue");
  await pass(2000);
  // The second refusal keeps the errand waiting, so red comes after the reader's second word and
  // ends it.
  house.write({ hall: "red" });
  await pass(LONG_MS);
  expect(house.hall()).toBe("red");
});

test("what the sync leaves out is learned once as it is asked for, and again after a wait", async () => {
  let known: unknown;
  let times = 0;
  const learn: Manner["learn"] = async () => {
    times += 1;
    // Moves the clock itself, since the first `paint` is awaited while nothing else lets time
    // pass.
    await pass(2000);
    known = house.hall();
  };
  // `known` changes only when `learn` runs, so red can be noticed only if the errand learns anew
  // after its wait.
  const { house, app } = await synced({ learn, stands: () => known });
  await app.paint("blue");
  expect(times).toBe(1);
  house.fates.push("RateLimited");
  void app.paint("green");
  await pass(2000);
  house.write({ hall: "red" });
  await pass(LONG_MS);
  expect(house.hall()).toBe("red");
});

test("whoever asks for the same again goes on with it", async () => {
  const { house, app } = await synced({ looksBack: true, isPlain: true });
  // The first request fails aloud. The two that hang are for the look back and for the wish asked
  // again, so that neither is done before the restart.
  house.fates.push("Server", NEVER, NEVER);
  expect(await app.paint("blue")).toBe("Server");
  void app.paint("blue");
  await pass(0);
  const next = await app.restart();
  // Takes away what is left of the queue, so that the new run's request is taken.
  house.fates.length = 0;
  const painting = next.paint("blue");
  await pass(LONG_MS);
  expect(await painting).toBe("done");
  const tries = [...app.tries, ...next.tries].map((one) => one.split(" "));
  // One id serves the failed try, the look back, the repeated wish and the next run.
  expect(new Set(tries.map(([id]) => id)).size).toBe(1);
  expect([app.tries, next.tries].map((run) => run.at(-1)?.split(" ")[1])).toEqual(["AskedAgain", "AskedAgain"]);
});

test("what an earlier run has left waits for the first sync, and is dropped before that", async () => {
  const { house, app } = await synced({ isPlain: true });
  house.fates.push("RateLimited");
  void app.paint("blue");
  await pass(0);
  const next = await app.restart();
  // Half a second is less than a tick, so the first sync is still to come: the errand is noted but
  // not tried.
  await pass(500);
  expect([next.tries, next.noted()]).toEqual([[], ["blue"]]);
  await next.drop(() => true);
  await pass(LONG_MS);
  expect([next.tries, next.noted(), house.hall()]).toEqual([[], [], "white"]);
});

test("what is dropped goes out no more, which whoever waits for it hears, and none of it is on its way then", async () => {
  const { house, app } = await synced();
  const way = Promise.withResolvers<void>();
  house.fates.push(way.promise, "RateLimited");
  const outdated = app.paint("red");
  await pass(0);
  const steps: string[] = [];
  const drop = () => app.drop(({ lamp }) => lamp === "hall", "Outdated").then(() => steps.push("dropped"));
  const dropping = Promise.all([drop(), drop()]);
  await pass(1000);
  // The note goes at once, although red's request is still unanswered; only the completion of
  // `drop` waits for that.
  expect(app.noted()).toEqual([]);
  steps.push("answered");
  way.resolve();
  await dropping;
  const unwanted = app.paint("blue");
  await pass(1000);
  await app.drop(() => true);
  await pass(LONG_MS);
  // The reason decides what is heard: "Outdated" ends as "done", while the default "Unwanted"
  // fails with "Failed".
  expect([await outdated, await unwanted, steps]).toEqual(["done", "Failed", ["answered", "dropped", "dropped"]]);
  expect(house.asked).toEqual([{ hall: "red" }, { hall: "blue" }]);
});

test("what is dropped while it is learned how it stands is not found by the next start", async () => {
  const learning = Promise.withResolvers<void>();
  const { house, app } = await synced({ learn: () => learning.promise, stands: () => undefined });
  void app.paint("blue");
  await pass(0);
  void app.drop(() => true);
  const restarting = app.restart();
  // Learning ends only after the drop. The errand then has to see that it was stopped before it
  // notes what it learned, or the note would be back for the next start.
  learning.resolve();
  await restarting;
  await pass(LONG_MS);
  expect(house.hall()).toBe("white");
});

test("what nobody waits for any longer goes on over failures", async () => {
  const { house, app } = await synced();
  house.fates.push("RateLimited", "Server");
  const painting = app.paint("blue");
  await pass(2000);
  // Comes during the first wait. Without it the second fate, "Server", would end the errand and
  // reach `painting`.
  app.goOnInBackground({ lamp: "hall", colour: "blue" });
  await pass(LONG_MS);
  expect([await painting, house.hall()]).toEqual(["done", "blue"]);
});

interface Hearing {
  readonly manner?: Partial<Manner>;
  readonly isBackground?: true;
  readonly fates: readonly Fate[];
  /** What whoever asked hears, and the lamp's colour at that moment. */
  readonly heard: readonly [outcome: string, colour: string];
  /**
   * The colour after all time has passed, where it differs from the one at the answer. With
   * `looksBack` and one "Server", the asker hears of the failure while the lamp is white, and the
   * run that looks back then makes it blue.
   */
  readonly after?: string;
  readonly isLogged?: boolean;
}
/**
 * Seven waits of 20 seconds, as the homeserver asks for them, make 140 seconds, well within
 * `LONG_MS`.
 */
const LONG_WAIT: readonly Fate[] = Array(7).fill("RateLimited");
const isBegun: Partial<Manner> = {
  async work({ lamp, colour }, errand) {
    // Says so before the request, so that a "Server" failure is tried again instead of being told.
    errand.begin();
    await change(errand, { [lamp]: colour });
  },
};
test.each<[who: string, hearing: Hearing]>([
  ["whoever waits hears of a refusal", { fates: ["Forbidden"], heard: ["Forbidden", "white"] }],
  ["whoever waits hears of a failure", { fates: ["Server"], heard: ["Server", "white"] }],
  [
    "whoever waits hears of no failure once some of it stands",
    { manner: isBegun, fates: ["Server"], heard: ["done", "blue"] },
  ],
  ["whoever waits hears of no long wait", { fates: LONG_WAIT, heard: ["done", "blue"] }],
  [
    "whoever wants to hear of long waits does",
    { manner: { hearsOfWaits: true }, fates: LONG_WAIT, heard: ["RateLimited", "white"] },
  ],
  [
    "whoever is quiet hears of a refusal",
    { manner: { isQuiet: true }, fates: ["Forbidden"], heard: ["Forbidden", "white"] },
  ],
  [
    "whoever is quiet hears of no failure",
    { manner: { isQuiet: true }, fates: ["Server"], heard: ["done", "white"], after: "blue" },
  ],
  [
    "what nobody waits for goes on over failures",
    { isBackground: true, fates: ["Server", "Server"], heard: ["done", "white"], after: "blue" },
  ],
  [
    "of what nobody waits for the log hears that it is refused",
    { isBackground: true, fates: ["Server", "Forbidden"], heard: ["done", "white"], isLogged: true },
  ],
  [
    "what may have come about although whoever asked heard of a failure is looked at again",
    { manner: { looksBack: true }, fates: ["Server"], heard: ["Server", "white"], after: "blue" },
  ],
  [
    "what was refused is not looked at again",
    { manner: { looksBack: true }, fates: ["Forbidden"], heard: ["Forbidden", "white"] },
  ],
])("%s", async (_, { manner, isBackground, fates, heard, after = heard[1], isLogged = false }) => {
  // Spies on the prototype, as the logger of the errands was made when their module was loaded.
  const warn = vi.spyOn(Logger.prototype, "warn");
  onTestFinished(() => warn.mockRestore());
  const { house, app } = await synced(manner);
  house.fates.push(...fates);
  // A background errand completes without an error even when it is refused, so "done" here says
  // only that the first word has come.
  const background = () => app.runInBackground({ lamp: "hall", colour: "blue" }).then(() => "done");
  // Reads the colour at the moment of the answer, which may be long before the errand is over.
  const hearing = (isBackground ? background() : app.paint("blue")).then((outcome) => [outcome, house.hall()]);
  await pass(LONG_MS);
  expect([await hearing, house.hall(), app.noted(), warn.mock.calls.length > 0]).toEqual([heard, after, [], isLogged]);
});
