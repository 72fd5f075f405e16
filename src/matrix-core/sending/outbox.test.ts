/*
 * Runs the outbox against a homeserver that each test scripts itself, with timers and clock under
 * the test's control. A test builds an outbox with `outboxOver`, writes messages into it, lets
 * work without timers run with `settle`, moves the fake time where a wait has to end, and then
 * compares what the homeserver was asked with the states and failures the outbox shows. The room
 * and the list of outboxes are shared by the helpers and made anew around each test. Two outboxes
 * over the same room, the first one closed, play a restart of the app.
 */
import sharp from "sharp";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { answering } from "../../testing/answering.ts";
import { offlineRoom, said } from "../../testing/offline-room.ts";
import type { MatrixEvent } from "../matrix-event.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { ItemIds } from "./item-ids.ts";
import { Outbox } from "./outbox.ts";

/**
 * The helpers below read this variable when they are called, so they work on the room of the
 * running test. It must not be kept in a constant outside a test.
 */
let room: ReturnType<typeof offlineRoom>;
/**
 * Collects what `outboxOver` makes, so that a test may open several outboxes and leave the closing
 * to `afterEach`.
 */
let outboxes: Outbox[] = [];
beforeEach(() => {
  room = offlineRoom();
  // Without the levels the outbox holds back what is written, as the first test shows, so each
  // test starts with a room that is ready.
  finishRoom();
  // No wait ends by itself.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date", "performance"] });
});
afterEach(async () => {
  // Real timers come back first, so that nothing in the closing can hang on a fake timer that
  // nobody moves any more. The outboxes are closed before the room whose context they use.
  vi.useRealTimers();
  for (const outbox of outboxes) outbox.close();
  outboxes = [];
  await room.close();
});

/** A room gets its levels right after its maker, and its encryption only then. */
function finishRoom(): void {
  const levels = { type: "m.room.power_levels", event_id: "$levels", state_key: "", sender: "@ada:test", content: {} };
  room.context.rooms.setState(room.room, { ...levels, origin_server_ts: 0 });
}

/** Lets everything run that waits for no timer. */
async function settle(): Promise<void> {
  // `setImmediate` is not among the faked functions, so these turns of the event loop pass really
  // while the fake clock stands still. Twenty turns let long chains of promises run out. Work on
  // the disk may take longer, which is why tests with files use `vi.waitFor` instead.
  for (let turn = 0; turn < 20; turn += 1) await new Promise(setImmediate);
}

type Send = (body: unknown, transaction: string) => Promise<{ readonly event_id: string }>;

/**
 * What a test puts in place of the room's own surroundings. Whatever it leaves out stays as the
 * offline room has it, or gets the defaults in `outboxOver`.
 */
interface Surroundings {
  readonly upload?: typeof room.context.homeserver.upload;
  readonly versions?: typeof room.context.homeserver.versions;
  readonly synced?: Promise<void>;
  /** What the homeserver tells of the room. */
  readonly history?: () => readonly MatrixEvent[];
}

/** An outbox whose messages meet what `send` does with them. */
function outboxOver(
  send: Send,
  { synced = Promise.resolve(), history = () => [], ...others }: Surroundings = {},
): Outbox {
  const { context } = room;
  // Order matters in this object: `others` replaces members of the room's homeserver, and
  // `messages` and `sendNow` come last, so that they hold in any case. The homeserver's members
  // are copied here, so a change to `context.homeserver` has to be made before this call.
  const homeserver = answering({
    ...context.homeserver,
    ...others,
    // `history` is called anew for each question, so a test can change its answer or count the
    // questions.
    messages: async () => ({ chunk: history(), state: [] }),
    sendNow: (_room: string, _type: string, transaction: string, content: { readonly body?: unknown }) =>
      send(content.body, transaction),
  } as object);
  // The fresh `ItemIds` knows no transaction yet. A second outbox in the same test thus starts as
  // after a restart, with no more than the room's context has kept.
  const outbox = new Outbox({ ...context, homeserver, synced }, new ItemIds());
  outboxes.push(outbox);
  return outbox;
}

/** Takes every message, and adds its text to those that were sent. */
const takenTo =
  (sent: unknown[]): Send =>
  async (body) => {
    sent.push(body);
    // The event id follows from the text, "one" giving "$sent one", so a test can later bring the
    // same message back through a sync without having noted its id.
    return { event_id: `$sent ${body}` };
  };

/** Writes messages one after another; gives their ids. */
const write = (outbox: Outbox, ...bodies: readonly string[]): readonly string[] =>
  bodies.flatMap((body) => outbox.add({ roomId: room.roomId, type: "m.room.message", content: { body } }));

/** A message that shares a file. */
async function sharing(outbox: Outbox, name: string) {
  const file = await outbox.files.put(Buffer.from(name));
  // A plain file with no picture beside it: `uploadSmall` gives nothing for it, so such a message
  // makes exactly one upload. Its empty `info` names no type, and the homeserver is told
  // "application/octet-stream".
  const content = { msgtype: "m.file", body: name, filename: name, info: {} };
  return { roomId: room.roomId, type: "m.room.message", content, file };
}

test("nothing is sent in the clear while the room is still being made, and may be encrypted yet", async () => {
  // Takes away what `beforeEach` has just set, which puts the room back to the moment between its
  // making and its levels.
  room.context.database.run("DELETE FROM state WHERE type = 'm.room.power_levels'");
  const sent: unknown[] = [];
  write(outboxOver(takenTo(sent)), "hello");
  await settle();
  expect(sent).toEqual([]);
  finishRoom();
  // The levels may be noticed by looking again after a while, so the clock gets one second for it.
  await vi.advanceTimersByTimeAsync(1000);
  await settle();
  expect(sent).toEqual(["hello"]);
});

test("messages written without a network go out, in their order, as soon as it is back", async () => {
  const tried: unknown[] = [];
  let isOnline = false;
  const outbox = outboxOver(async (body) => {
    tried.push(body);
    if (!isOnline) throw new HomeserverError({ kind: "Network", message: "no answer" });
    return { event_id: `$sent ${body}` };
  });
  const { context, roomId } = room;
  write(outbox, "one", "two");
  await settle();
  // "two" was not even tried: it stays behind "one", since overtaking would change the order in
  // the room.
  expect(tried).toEqual(["one"]);

  isOnline = true;
  // No fake time passes between here and the check, so it is this call that ends the wait before
  // the next attempt, and not the timer.
  context.network.back();
  await settle();
  expect(tried).toEqual(["one", "one", "two"]);
  expect(outbox.of(roomId).map(({ state }) => state)).toEqual(["Sent", "Sent"]);
});

// The status alone doesn't decide. The three answers with 403 lead to three kinds: "M_FORBIDDEN"
// to "NotAllowed", no code at all to "Blocked", another code to "Refused".
test.each([
  [{ code: "M_TOO_LARGE", status: 413 }, "TooLong"],
  [{ code: "M_FORBIDDEN", status: 403 }, "NotAllowed"],
  [{ status: 403 }, "Blocked"],
  [{ code: "M_CONSENT_NOT_GIVEN", status: 403 }, "Refused"],
])(
  "a message that meets %o is kept as %s, without holding up the next, until the reader decides",
  async (answer, kind) => {
    const sent: unknown[] = [];
    let isRefused = true;
    const outbox = outboxOver(async (body) => {
      if (isRefused && body === "one") throw new HomeserverError({ kind: "Failed", message: "no", ...answer });
      sent.push(body);
      return { event_id: `$sent ${body}` };
    });
    const [one = ""] = write(outbox, "one", "two");
    await settle();
    expect(outbox.get(one)).toMatchObject({ state: "Failed", failure: { kind, message: "no" } });
    expect(sent).toEqual(["two"]);
    isRefused = false;
    outbox.retry(one);
    await settle();
    // A message that is retried goes out after those that passed it meanwhile; its old place in
    // the order is gone.
    expect(sent).toEqual(["two", "one"]);
    expect(outbox.get(one)?.failure).toBeUndefined();
  },
);

test("a message whose readers' homeserver stays away waits for a week, and then for the writer", async () => {
  const sent: unknown[] = [];
  const outbox = outboxOver(async (body) => {
    if (body === "one") throw new HomeserverError({ kind: "OtherServer", message: "no answer" });
    sent.push(body);
    return { event_id: `$sent ${body}` };
  });
  const [one = ""] = write(outbox, "one", "two");
  // The days add up: after 6 the message still waits, after 6 + 2 = 8 the week is over and it has
  // failed. It names the same reason in both states.
  for (const [days, state] of [
    [6, "Sending"],
    [2, "Failed"],
  ] as const) {
    // This moves the date but fires no timer. The 30 seconds after it let the next attempt come
    // due, which then sees how old the message is.
    vi.setSystemTime(Date.now() + days * 86_400_000);
    await vi.advanceTimersByTimeAsync(30_000);
    await settle();
    expect(outbox.get(one)).toMatchObject({ state, failure: { kind: "OtherServer" } });
  }
  expect(sent).toEqual(["two"]);
});

// The wait doubles from half a second and stays at 15 seconds once it gets there. A homeserver
// that names a time is asked again after that time, on each attempt.
test.each([
  ["soon, and then less and less often", { kind: "Server", status: 500 }, [0.5, 1, 2, 4, 8, 15, 15]],
  ["soon, also without a network", { kind: "Network" }, [0.5, 1, 2, 4, 8, 15, 15]],
  ["when the homeserver asks for it", { kind: "RateLimited", status: 429, retryAfterMs: 40_000 }, [40, 40]],
] as const)("a message is tried again %s", async (_, answer, waits) => {
  const tried: number[] = [];
  const outbox = outboxOver(async () => {
    tried.push(Date.now());
    throw new HomeserverError({ message: "no", ...answer });
  });
  write(outbox, "one");
  // Ends once there is one attempt more than there are waits, 8 for the 7 waits of the first row.
  // Those add up to 45.5 seconds, well inside the 100 seconds that the loop may take.
  for (let tenth = 0; tenth < 1000 && tried.length <= waits.length; tenth += 1) {
    await settle();
    await vi.advanceTimersByTimeAsync(100);
  }
  // Every wait is a little longer or shorter, so that not everybody asks at once.
  const seconds = tried.slice(1).map((time, index) => (time - (tried[index] ?? 0)) / 1000);
  // Compares each wait with the expected one as a share: where 4 seconds are expected, anything
  // between 2 and 6 passes.
  expect(seconds.map((wait, index) => Math.abs(wait / (waits[index] ?? 0) - 1) < 0.5)).toEqual(waits.map(() => true));
});

// The hour in the second row is far longer than the two minutes that the test lets pass, so there
// the message is still in its first wait when it is cancelled.
test.each([
  [{ kind: "Server", status: 500 }, "ServerFault"],
  [{ kind: "RateLimited", status: 429, retryAfterMs: 3_600_000 }, "Busy"],
  [{ kind: "Network" }, "NoAnswer"],
] as const)(
  "a room keeps its order however long its homeserver answers %o, and the message that waits says %s",
  async (answer, kind) => {
    const sent: unknown[] = [];
    let isBroken = true;
    const outbox = outboxOver(async (body) => {
      if (isBroken) throw new HomeserverError({ message: "no", ...answer });
      sent.push(body);
      return { event_id: `$sent ${body}` };
    });
    const ids = write(outbox, "one", "two", "three");
    for (let second = 0; second < 120; second += 1) {
      await vi.advanceTimersByTimeAsync(1000);
      await settle();
    }
    // Only the message at the front carries the reason. Those behind it are held up by the order
    // alone and show no failure of their own.
    expect(ids.map((id) => outbox.get(id)).map((message) => [message?.state, message?.failure?.kind])).toEqual([
      ["Sending", kind],
      ["Sending", undefined],
      ["Sending", undefined],
    ]);

    isBroken = false;
    // Cancelling has to end the running wait too: the next two go out although no time passes,
    // even where the homeserver asked for an hour.
    outbox.cancel(ids[0] ?? "");
    await settle();
    expect(sent).toEqual(["two", "three"]);
  },
);

test("whoever writes faster than the homeserver takes it is told why the next message waits", async () => {
  const refused = new Set<unknown>();
  const outbox = outboxOver(async (body) => {
    // Each text is refused once and taken the second time, so the three messages cost three waits
    // of 5 seconds, inside the 20 seconds of the loop below.
    if (refused.has(body)) return { event_id: `$sent ${body}` };
    refused.add(body);
    throw new HomeserverError({ kind: "RateLimited", status: 429, message: "slowly!", retryAfterMs: 5000 });
  });
  const ids = write(outbox, "one", "two", "three");
  const told: unknown[] = [];
  for (let tenth = 0; tenth < 200; tenth += 1) {
    await vi.advanceTimersByTimeAsync(100);
    await settle();
    // Looks every tenth of a second, since a failure is gone again once the message has been sent;
    // a single look at the end would find none.
    for (const [index, id] of ids.entries()) if (outbox.get(id)?.failure) told.push(index);
  }
  // The first message was refused as well, but shows nothing of it. The reason appears with the
  // second and third.
  expect([...new Set(told)]).toEqual([1, 2]);
});

test("whoever leaves a room waits for all of its messages that get on, however long that takes, and not for others", async () => {
  const outbox = outboxOver(async (body) => {
    // "five" never gets an answer, while the four before it take 20 seconds each, 80 in all.
    if (body === "five") return new Promise(() => undefined);
    await new Promise((resolve) => setTimeout(resolve, 20_000));
    return { event_id: `$sent ${body}` };
  });
  write(outbox, "one", "two", "three", "four", "five");
  let isSettled = false;
  void outbox.roomSettled(room.roomId, 30_000).then(() => {
    isSettled = true;
  });
  // Goes in steps of 5 seconds with a `settle` between them, because the timer of the next message
  // is only set after the one before has been answered.
  const goOn = async (ms: number): Promise<void> => {
    for (let left = ms; left > 0; left -= 5000) {
      await vi.advanceTimersByTimeAsync(5000);
      await settle();
    }
  };
  await goOn(100_000);
  const left = () => outbox.of(room.roomId).filter(({ state }) => state === "Sending").length;
  // The 30 seconds count from the last message that got on, not from the call. After 100 seconds
  // "five" has stood for 20 and is still waited for; after 120 it has stood for 40, and the wait
  // ends.
  expect([left(), isSettled]).toEqual([1, false]);
  await goOn(20_000);
  expect(isSettled).toBe(true);
});

test("a message leaves the outbox when it is back in the room, however that is told, and not while it waits", async () => {
  const answers = new Map<unknown, () => void>();
  const outbox = outboxOver(
    (body) => new Promise((resolve) => answers.set(body, () => resolve({ event_id: `$sent ${body}` }))),
  );
  const { roomId, context } = room;
  const back = async (body: string, unsigned = {}) => {
    room.take({ event: said(body, { event_id: `$sent ${body}`, sender: context.userId, unsigned }) });
    await settle();
  };
  const waiting = () => outbox.of(roomId).map(({ content, state }) => [content.body, state]);
  let told = waiting();
  // `told` changes only when the outbox calls its followers, so the checks below also prove that
  // each change is announced.
  outbox.follow(() => {
    told = waiting();
  });

  write(outbox, "answered first");
  await settle();
  answers.get("answered first")?.();
  await settle();
  expect(told).toEqual([["answered first", "Sent"]]);
  await back("answered first");
  expect(told).toEqual([]);

  write(outbox, "back first");
  await settle();
  await back("back first");
  // The event came without a transaction id, so nothing ties it to the waiting message yet. That
  // takes the event id in the answer, and the row stays until then.
  expect(told).toEqual([["back first", "Sending"]]);
  answers.get("back first")?.();
  await settle();
  expect(told).toEqual([]);

  const [id] = write(outbox, "under its own name");
  await settle();
  // With the transaction id the event is recognised at once, though the answer to its request is
  // still open.
  await back("under its own name", { transaction_id: id });
  expect(told).toEqual([]);

  // What was sent before a gap lies in it. What still waits has yet to go out.
  write(outbox, "before the gap", "after the gap");
  // The request of the earlier message still holds the line, and "before the gap" is sent only
  // after it ends. Without this there would be no answer to give two lines below.
  answers.get("under its own name")?.();
  await settle();
  answers.get("before the gap")?.();
  await settle();
  room.takeBehindGap({ event: said("news") });
  await settle();
  expect(told).toEqual([["after the gap", "Sending"]]);
});

test("after a restart a message goes out again under its own id, unless the homeserver has taken it", async () => {
  const { roomId, context } = room;
  // "unanswered" stays on its way for good, so "back" behind it is never sent by this outbox.
  const before = outboxOver((body) => (body === "taken" ? Promise.resolve({ event_id: "$1" }) : new Promise(() => {})));
  const ids = write(before, "taken", "unanswered", "back");
  await settle();
  // The app is killed while a sync brings one back: the store has it, and the outbox hasn't let go of it.
  before.close();
  room.take({ event: said("back", { sender: context.userId, unsigned: { transaction_id: ids[2] ?? "" } }) });

  const sent: unknown[] = [];
  const after = outboxOver(async (...message) => {
    sent.push(message);
    return { event_id: "$2" };
  });
  // "back" is dropped as soon as the new outbox opens, because the store holds an event with its
  // transaction id.
  expect(after.of(roomId).map(({ content }) => content.body)).toEqual(["taken", "unanswered"]);
  // It looks at the files on the disk first.
  await vi.waitFor(() => expect(sent).toEqual([["unanswered", ids[1]]]));
  await settle();
  expect(after.of(roomId).map(({ transactionId, state }) => [transactionId, state])).toEqual([[ids[1], "Sent"]]);
});

// Two cases in which the outbox has to look into the room's history before it sends again: much
// time has passed, or the sync left a gap in which the message may lie.
test.each([
  ["days ago", 2 * 86_400_000, false],
  ["a moment ago, in a gap of the sync", 1000, true],
])("a message whose answer was lost %s doesn't go out again", async (_, afterMs, isInGap) => {
  const { roomId, context } = room;
  const before = outboxOver(() => new Promise(() => {}));
  const [arrived = ""] = write(before, "arrived", "lost", "lost too");
  await settle();
  before.close();
  vi.setSystemTime(Date.now() + afterMs);
  const sent: unknown[] = [];
  const told = said("arrived", { sender: context.userId, unsigned: { transaction_id: arrived } });
  const synced = Promise.withResolvers<void>();
  const history = vi.fn(() => [told]);
  const after = outboxOver(takenTo(sent), { history, synced: synced.promise });
  if (isInGap) room.takeBehindGap({ event: said("news") });
  // The gap is in place before the sync counts as done, as the outbox waits for `synced` before it
  // decides what to send.
  synced.resolve();
  await vi.waitFor(() => expect(sent).toEqual(["lost", "lost too"]));
  expect(after.of(roomId).map(({ content }) => content.body)).toEqual(["lost", "lost too"]);
  // Three messages were left over, but one question to the homeserver settles them all.
  expect(history, "one look for all of them").toHaveBeenCalledOnce();
});

test("what is written after a start without a network says that it waits, and can be taken back", async () => {
  const { promise: synced, resolve: connect } = Promise.withResolvers<void>();
  const sent: unknown[] = [];
  const { roomId, context } = room;
  // Its sync never ends, so "one" is kept unsent for the next outbox.
  const before = outboxOver(takenTo(sent), { synced: new Promise(() => {}) });
  write(before, "one");
  before.close();

  const outbox = outboxOver(takenTo(sent), { synced });
  write(outbox, "two");
  const failures = () => outbox.of(roomId).map(({ failure }) => failure?.kind);
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(1000);
    expect(failures()).toEqual(["NoAnswer", undefined]);
  });
  const [first = ""] = outbox.of(roomId).map(({ transactionId }) => transactionId);
  // Stands for another part of the app that waits for the network, as the sync does. No fake time
  // passes before it is awaited, so it is the retry that has to wake it.
  const sync = context.network.wait(60_000, context.closing);
  outbox.retry(first);
  await sync;
  expect(failures()).toEqual([undefined, undefined]);
  await vi.advanceTimersByTimeAsync(10_000);
  outbox.cancel(first);
  await vi.advanceTimersByTimeAsync(10_000);
  // The next message is now at the front and takes over saying why nothing goes out.
  expect(failures()).toEqual(["NoAnswer"]);

  connect();
  await settle();
  expect(sent).toEqual(["two"]);
  expect(failures()).toEqual([undefined]);
});

test("a message whose encryption waits for the homeserver says so, and can be taken back", async () => {
  const sent: unknown[] = [];
  const outbox = outboxOver(takenTo(sent));
  const known = Promise.withResolvers<void>();
  vi.spyOn(room.context.encryption, "encrypt").mockImplementation(async (_, type, content) => {
    // Holds each encryption until the test lets it go on, like a question about the readers'
    // devices that gets no answer.
    await known.promise;
    return { type, content };
  });
  const [one = "", two = ""] = write(outbox, "one", "two");
  await settle();
  expect(outbox.get(one)?.failure).toBeUndefined();
  await vi.advanceTimersByTimeAsync(9000);
  expect(outbox.get(one)).toMatchObject({ state: "Sending", failure: { kind: "NoAnswer" } });
  outbox.cancel(one);
  // The encryption of "one" ends only after it was cancelled, and its result must not be sent any
  // more.
  known.resolve();
  await settle();
  expect(sent).toEqual(["two"]);
  expect(outbox.get(two)).toMatchObject({ state: "Sent", failure: undefined });
});

// The limit of 1024 is told only where it explains the refusal: 2048 bytes are over it, 512 are
// not, so there the reader hears of no number. A refusal with 403 isn't about the size at all.
test.each([
  ["M_TOO_LARGE", 413, 2048, { kind: "FileTooLarge", message: "no", limit: 1024 }],
  // A server before it takes less than the homeserver says.
  [undefined, 413, 512, { kind: "FileTooLarge", message: "no" }],
  ["M_FORBIDDEN", 403, 512, { kind: "Refused", message: "no" }],
])(
  "a file that is refused with %s and %i, of %i bytes, says why as far as that is true",
  async (code, status, size, failure) => {
    // Has to come before `outboxOver`, which copies the homeserver's members.
    Object.assign(room.context.homeserver, { mediaConfig: async () => ({ "m.upload.size": 1024 }) });
    const outbox = outboxOver(takenTo([]), {
      upload: async () => {
        throw new HomeserverError({ kind: "Refused", status, message: "no", ...(code && { code }) });
      },
    });
    const message = await sharing(outbox, "boat.mp4");
    // The staged file holds only the 8 bytes of its name; what counts for the limit is the size in
    // `info`.
    const [id = ""] = outbox.add({ ...message, content: { ...message.content, info: { size } } });
    await vi.waitFor(async () => {
      await settle();
      expect(outbox.get(id)).toMatchObject({ state: "Failed" });
    });
    expect(outbox.get(id)?.failure).toEqual(failure);
  },
);

test("a film goes over a bad line once, though the picture that goes with it is lost on its way", async () => {
  const picture = await sharp({ create: { width: 8, height: 6, channels: 3, background: "#c0ffee" } })
    .webp()
    .toBuffer();
  const uploaded: string[] = [];
  const outbox = outboxOver(takenTo([]), {
    upload: async (_, { mimeType }) => {
      // Looks before the type is added to the list, so the first picture is lost and the second
      // one gets through.
      const isLost = mimeType === "image/webp" && !uploaded.includes(mimeType);
      uploaded.push(mimeType);
      if (isLost) throw new HomeserverError({ kind: "Network", message: "no answer" });
      return `mxc://x/${uploaded.length}`;
    },
  });
  const { roomId, context } = room;
  const file = await outbox.files.put(Buffer.from("a film"), picture);
  const content = { msgtype: "m.video", body: "boat.mp4", filename: "boat.mp4", info: { mimetype: "video/mp4" } };
  const [id = ""] = outbox.add({ roomId, type: "m.room.message", content, file });
  await vi.waitFor(async () => {
    // Ends the wait before the next attempt in each round, so no fake time needs to pass.
    context.network.back();
    await settle();
    expect(outbox.get(id)?.state).toBe("Sent");
  });
  // The picture goes first and fails before the film has begun. In the other order the film would
  // be in this list twice.
  expect(uploaded).toEqual(["image/webp", "image/webp", "video/mp4"]);
});

test("a text waits for the file before it, but not for a long upload; the files keep their order", async () => {
  const uploads: { readonly ends: () => void; readonly moves: () => void }[] = [];
  const sent: unknown[] = [];
  const outbox = outboxOver(takenTo(sent), {
    upload: (_, { onProgress }) =>
      new Promise((resolve) => uploads.push({ ends: () => resolve("mxc://a/b"), moves: () => onProgress?.(1) })),
  });
  outbox.add(await sharing(outbox, "film"));
  write(outbox, "see this");
  const [dropped = ""] = outbox.add(await sharing(outbox, "wrong"));
  outbox.add(await sharing(outbox, "map"));
  // One file at a time: the other two wait although nothing is wrong with them.
  await vi.waitFor(() => expect(uploads).toHaveLength(1));
  const moves = async (seconds: number) => {
    for (let second = 0; second < seconds; second += 1) {
      await vi.advanceTimersByTimeAsync(1000);
      uploads[0]?.moves();
    }
    await settle();
  };
  // Seven seconds in motion, and one more after the pause, are not yet enough to let the text
  // pass; the ninth is. The minute in which the upload stood still doesn't count, or the text
  // would have gone before.
  await moves(7);
  // Without a network both would go once it is back, and the text be there first.
  await vi.advanceTimersByTimeAsync(60_000);
  await moves(1);
  expect(sent).toEqual([]);
  await moves(1);
  // Once the text before it has passed the upload, a later one goes straight away and doesn't
  // start a wait of its own.
  write(outbox, "and this");
  await settle();
  expect([sent, uploads.length]).toEqual([["see this", "and this"], 1]);

  // Cancelled before its turn, this file is never uploaded, so the second upload is already that
  // of "map".
  outbox.cancel(dropped);
  uploads[0]?.ends();
  await vi.waitFor(() => expect(uploads).toHaveLength(2));
  uploads[1]?.ends();
  await vi.waitFor(() => expect(sent).toEqual(["see this", "and this", "film", "map"]));
});

test("an upload that stands still says so, and the reader can begin it anew or go on without it", async () => {
  const uploads: AbortSignal[] = [];
  const sent: unknown[] = [];
  const outbox = outboxOver(takenTo(sent), {
    upload: (_, { signal = new AbortController().signal, onProgress }) => {
      uploads.push(signal);
      // 3 of the 6 bytes of "a plan" give a share of 0.5, which shows as the 50 percent below.
      onProgress?.(3);
      return new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
    },
  });
  const { roomId } = room;
  const failure = { kind: "NotAllowed", message: "no" } as const;
  // Added with a failure, the message is kept as failed from the start and is never sent.
  const [refused = ""] = outbox.add({ roomId, type: "m.room.message", content: { body: "refused" }, failure });
  const [id = ""] = outbox.add(await sharing(outbox, "a plan"));
  write(outbox, "text");
  const stands = async (times: number): Promise<void> => {
    await vi.waitFor(() => expect(uploads).toHaveLength(times));
    expect(outbox.get(id)).toMatchObject({ state: "Sending", uploadPercent: 50, failure: undefined });
    await vi.advanceTimersByTimeAsync(30_000);
    expect(outbox.get(id)).toMatchObject({ state: "Sending", failure: { kind: "NoAnswer" } });
  };
  await stands(1);
  outbox.cancel(refused);
  // Cancelling one message must not break off the upload of another.
  expect(uploads.map(({ aborted }) => aborted)).toEqual([false]);
  // Breaks off the upload that stands still and begins a second one; both signals are aborted in
  // the end, this one by the retry and the other by the cancelling.
  outbox.retry(id);
  await stands(2);
  outbox.cancel(id);
  await settle();
  expect([uploads.map(({ aborted }) => aborted), sent]).toEqual([[true, true], ["text"]]);
});

test("an upload that stands still is begun anew by itself, and one that moves on may take hours", async () => {
  const uploads: { readonly ends: () => void; readonly moves: () => void }[] = [];
  const sent: unknown[] = [];
  const outbox = outboxOver(takenTo(sent), {
    upload: (_, { signal, onProgress }) =>
      new Promise((resolve, reject) => {
        uploads.push({ ends: () => resolve("mxc://a/b"), moves: () => onProgress?.(1) });
        const lost = new HomeserverError({ kind: "Network", message: "no answer" });
        // The abort ends in a network error here, which is a reason to try again and not to give
        // the message up.
        signal?.addEventListener("abort", () => reject(lost));
      }),
  });
  outbox.add(await sharing(outbox, "plan.txt"));
  const afterSeconds = async (seconds: number): Promise<number> => {
    await vi.advanceTimersByTimeAsync(seconds * 1000);
    await settle();
    return uploads.length;
  };
  await vi.waitFor(() => expect(uploads).toHaveLength(1));
  // 200 rounds of 59 seconds are more than three hours in a single upload. Each movement comes
  // just before a minute is over and starts the count anew.
  for (let minute = 0; minute < 200; minute += 1) {
    expect(await afterSeconds(59)).toBe(1);
    uploads[0]?.moves();
  }
  // This time nothing moves for over a minute, so the upload is broken off and begun again. The
  // second one is given more time: 110 seconds without any movement don't end it.
  await afterSeconds(62);
  await vi.waitFor(() => expect(uploads).toHaveLength(2));
  // It may be the homeserver that takes so long.
  expect(await afterSeconds(110)).toBe(2);
  uploads[1]?.ends();
  await vi.waitFor(() => expect(sent).toContain("plan.txt"));
});

/** An encrypted room, and what of its messages was encrypted and sent. */
function encryptedRoom() {
  const { context } = room;
  const encryption = { type: "m.room.encryption", event_id: "$encryption", state_key: "", sender: "@ada:test" };
  context.rooms.setState(room.room, { ...encryption, origin_server_ts: 0, content: { algorithm: "m.megolm.v1" } });
  // Passes the content through unchanged, so that `sendNow` still finds the text in it, and the
  // calls can be counted.
  const encrypt = vi
    .spyOn(context.encryption, "encrypt")
    .mockImplementation(async (_room, type, content) => ({ type, content }));
  const sent: unknown[] = [];
  const { network } = context;
  // An answer to this question is a sign of the network being there, and it has to be noted like
  // one, though no sync has come through.
  const versions = async () => {
    network.answered();
    return {};
  };
  return { outbox: outboxOver(takenTo(sent), { versions }), network, encrypt, sent };
}

test("after an outage messages are encrypted once a sync has told who has come to the room meanwhile", async () => {
  const { outbox, network, encrypt, sent } = encryptedRoom();
  network.missed();
  const [first = ""] = write(outbox, "on the train", "in the tunnel");
  await settle();
  // The network is there again, but who joined during the outage is only known after a sync.
  // Encrypting now could leave a newcomer without the key.
  network.answered();
  await vi.advanceTimersByTimeAsync(9000);
  await settle();
  expect(outbox.get(first)?.failure?.kind).toBe("NoAnswer");
  outbox.retry(first);
  await settle();
  // A retry by the reader doesn't skip the wait for the sync.
  expect(encrypt).not.toHaveBeenCalled();
  room.takeMissed();
  await settle();
  expect(sent).toEqual(["on the train", "in the tunnel"]);
});

test("what was encrypted over an outage is encrypted anew", async () => {
  const { outbox, network, encrypt, sent } = encryptedRoom();
  const { promise: handedOut, resolve: handOut } = Promise.withResolvers<void>();
  // Only the first encryption hangs, until `handOut`; the second one uses the mock from
  // `encryptedRoom` again.
  encrypt.mockImplementationOnce((_room, type, content) => handedOut.then(() => ({ type, content })));
  write(outbox, "hello");
  await settle();
  // The outage begins and ends while the encryption is under way, so its result may be made for an
  // outdated list of members and is thrown away.
  network.missed();
  network.answered();
  handOut();
  await settle();
  expect(sent).toEqual([]);
  room.takeMissed();
  await settle();
  expect(encrypt).toHaveBeenCalledTimes(2);
  expect(sent).toEqual(["hello"]);
});

test("a sync that goes on failing after an outage holds messages up once, and not each", async () => {
  const { outbox, network, sent } = encryptedRoom();
  network.missed();
  network.answered();
  write(outbox, "first", "second", "third");
  await vi.advanceTimersByTimeAsync(9000);
  await settle();
  expect(sent).toEqual([]);
  // No sync comes at all in this test. The wait has an end, and after it the second and third
  // follow without one of their own.
  await vi.advanceTimersByTimeAsync(30_000);
  await settle();
  expect(sent).toEqual(["first", "second", "third"]);
});

test("messages go out also where the sync alone finds no network, and only the first one waits for it", async () => {
  const { outbox, network, sent } = encryptedRoom();
  network.missed();
  write(outbox, "first", "second");
  // Forty seconds in which the sync reports a failure again every 5 seconds. These reports must
  // not begin the wait anew, or the messages would never leave.
  for (let time = 0; time < 8; time += 1) {
    await vi.advanceTimersByTimeAsync(5000);
    network.missed();
  }
  await settle();
  expect(sent).toEqual(["first", "second"]);
});

test("a clock that is set back after an outage holds no message up", async () => {
  const { outbox, network, sent } = encryptedRoom();
  network.missed();
  network.answered();
  // By the clock the sync below now comes an hour before the outage, though it happened after it.
  // Which of the two was last must therefore not be judged by the date.
  vi.setSystemTime(Date.now() - 3_600_000);
  room.takeMissed();
  write(outbox, "hello");
  await settle();
  expect(sent).toEqual(["hello"]);
});
