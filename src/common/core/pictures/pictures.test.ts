/*
 * Follows pictures and staged files through their lives: asked for, loaded, shared by readers, let
 * go of and asked for again. The object URLs are counted by `HeldUrls`, so a leak shows as a URL
 * still held at the end and a double release as an error. Most tests go through a paired core
 * whose host answers, refuses or holds the requests. That makes it possible to place an answer
 * before or after a sign-in, a change of room or a lost network. The cache tests work with exact
 * numbers, so they depend on the limits set in the stores.
 */
import { setImmediate } from "node:timers/promises";
import { beforeEach, expect, test, vi } from "vitest";
import { pairedCore } from "../../../testing/paired-core.ts";
import type { ObjectUrls } from "../object-urls.ts";
import { StagedFilesStore } from "../timeline/staged-files-store.ts";
import { TimelineStore } from "../timeline/timeline-store.ts";
import { AvatarImages } from "./avatar-images.ts";
import { PictureStore } from "./picture-store.ts";
import { TimelinePictures } from "./timeline-pictures.ts";

/** Object URLs that are counted; revoking one that isn't held is a fault. */
class HeldUrls implements ObjectUrls {
  readonly held = new Set<string>();
  #made = 0;
  create(): string {
    // The number only rises, so a URL made after a revoke is not mistaken for the earlier one.
    this.#made += 1;
    this.held.add(`blob:${this.#made}`);
    return `blob:${this.#made}`;
  }
  revoke(url: string): void {
    // `delete` gives false for a URL that is not held, which catches a second revoke as well as
    // one of a URL that was not made here.
    if (!this.held.delete(url)) throw new Error(`${url} was revoked twice`);
  }
}

const pair = pairedCore();
let urls: HeldUrls;
// A fresh count for each test, so that what one leaves held does not reach the next.
beforeEach(() => {
  urls = new HeldUrls();
});

const BYTES = new Uint8Array([1]);

test("a picture is fetched once until it is forgotten, and a late answer for a forgotten one changes nothing", async () => {
  // Replaced at each request, so calling it settles the latest one.
  let answer = (_: Uint8Array) => {};
  const bytes = vi.fn(() => new Promise<Uint8Array>((resolve) => (answer = resolve)));
  // Stands for the owner's word on whether it still wants what arrives.
  let isHeld = true;
  const store = new PictureStore("request", (wanted) =>
    wanted.load(
      bytes,
      urls,
      () => isHeld,
      () => {},
    ),
  );
  const changed = vi.fn();
  store.subscribe(changed);
  store.subscribe(changed);
  // Both readers call `load`, but the second finds the state "Loading" and asks for nothing.
  expect(bytes).toHaveBeenCalledTimes(1);
  answer(BYTES);
  await vi.waitFor(() => expect(store.snapshot()).toBe("blob:1"));
  store.forget(urls);
  // The store is "Unasked" by now, so this returns before a revoke; `HeldUrls` would throw at a
  // second one.
  store.forget(urls);
  expect([store.state.kind, urls.held.size]).toEqual(["Unasked", 0]);

  // Forgetting made the store askable again, so this reader starts a second request, which is then
  // forgotten on its way.
  store.subscribe(changed);
  store.forget(urls);
  isHeld = false;
  // The loading and the forgetting have told the listeners already; only what the late answer does
  // is to be counted.
  changed.mockClear();
  answer(BYTES);
  // One turn of the microtask queue is enough: the store's callback was queued by the answer,
  // ahead of this continuation.
  await Promise.resolve();
  expect([store.state.kind, urls.held.size, changed.mock.calls.length]).toEqual(["Unasked", 0, 0]);
});

test("faces of one address and size share one request, at twice the size, and another user's sign-in frees all", async () => {
  const { core, host } = pair;
  await pair.signIn(undefined);
  host.answers("avatar", BYTES);
  const avatars = new AvatarImages(core, urls);
  // All these faces get the same store, as its key is made of the size and the address.
  for (let face = 0; face < 500; face += 1) avatars.picture("mxc://a", 32).subscribe(() => {});
  const left = avatars.picture("mxc://b", 32).subscribe(() => {});
  // Nobody is signed in, so `load` is not reached and the pictures stay "Unasked".
  expect(host.sent("avatar")).toEqual([]);
  await pair.signIn("@ada:home");
  await vi.waitFor(() => expect(urls.held.size).toBe(2));
  // The sign-in loads the pictures that are read, one request for each store, and 32 pixels are
  // asked for as 64.
  expect(host.sent("avatar")).toEqual([
    ["mxc://a", 64],
    ["mxc://b", 64],
  ]);
  // Without a reader, this picture is freed at the next sign-in and not loaded for the new user.
  left();
  await pair.signIn("@eve:home");
  // Two requests for the first user and one for the second, since only the first picture is still
  // read.
  await vi.waitFor(() => expect(host.sent("avatar")).toHaveLength(3));
  await vi.waitFor(() => expect([...urls.held]).toEqual([avatars.picture("mxc://a", 32).snapshot()]));
  await pair.signIn(undefined);
  expect(urls.held.size).toBe(0);
  avatars.close();
});

test("of the faces that came by in weeks only those on show and the latest keep their pictures", async () => {
  const { core, host } = pair;
  await pair.signIn("@ada:home");
  host.answers("avatar", BYTES);
  const avatars = new AvatarImages(core, urls);
  const face = (index: number) => avatars.picture(`mxc://face${index}`, 32);
  // This reader stays to the end, which protects the oldest picture from being let go of.
  face(0).subscribe(() => {});
  // Four batches of 250 begin at 1, 251, 501 and 751, which makes 1001 faces with the first.
  for (let first = 1; first < 1000; first += 250) {
    const shown = Array.from({ length: 250 }, (_, index) => face(first + index));
    const leave = shown.map((each) => each.subscribe(() => {}));
    // A picture that is still loading is not let go of, so each batch has to arrive before the
    // next comes.
    await vi.waitFor(() => expect(shown.every(({ state }) => state.kind === "Loaded")).toBe(true));
    for (const one of leave) one();
  }
  expect(urls.held.size).toBe(500);
  // Of the 500 kept, one is face 0, which is read, and the other 499 are the latest, 502 to 1000.
  // Looking at a state asks for nothing, so the check does not disturb the cache.
  expect([0, 1, 501, 502].map((index) => face(index).state.kind)).toEqual(["Loaded", "Unasked", "Unasked", "Loaded"]);
  // The store of a face that was let go of remains, and a new reader has its bytes fetched again.
  face(1).subscribe(() => {});
  await vi.waitFor(() => expect(face(1).state.kind).toBe("Loaded"));
  avatars.close();
  expect(urls.held.size).toBe(0);
});

/**
 * Signs in and joins the pictures to a timeline, whose openings decide which rooms' pictures are
 * kept. The host answers any room with an empty timeline.
 */
async function signedInPictures() {
  const { core, host } = pair;
  await pair.signIn("@ada:home");
  host.answers("timelinePicture", BYTES).starts("timeline", []);
  const timeline = new TimelineStore(core);
  return { timeline, pictures: new TimelinePictures(core, timeline, urls) };
}

test("the pictures of messages are kept for the open room and the five left before it", async () => {
  const { timeline, pictures } = await signedInPictures();
  const rooms = ["!1", "!2", "!3", "!4", "!5", "!6", "!7"];
  for (const roomId of rooms) {
    timeline.open({ roomId });
    for (let reader = 0; reader < 200; reader += 1) {
      // These readers do not leave, so it is the change of room that frees a picture here, not the
      // loss of its readers.
      pictures.picture({ roomId }, "item", 40, 30).subscribe(() => {});
    }
  }
  await vi.waitFor(() => expect(urls.held.size).toBe(6));
  // One request for each room, however many of the 200 readers came.
  expect(pair.host.sent("timelinePicture")).toHaveLength(rooms.length);
  // With "!7" open, the five before it are "!2" to "!6", so only the picture of "!1" is gone.
  expect(rooms.map((roomId) => pictures.picture({ roomId }, "item", 40, 30).snapshot() !== undefined)).toEqual([
    false,
    ...Array(6).fill(true),
  ]);
  timeline.close();
  pictures.close();
  expect(urls.held.size).toBe(0);
});

test("a picture that was refused because its room was just being left comes at the next visit", async () => {
  const { timeline, pictures } = await signedInPictures();
  pair.host.refuses("timelinePicture", "Failed");
  const picture = pictures.picture({ roomId: "!1" }, "item", 40, 30);
  timeline.open({ roomId: "!1" });
  const leave = picture.subscribe(() => {});
  // The room is left before the refusal has come back, so the failure belongs to a room that is no
  // longer open.
  timeline.open({ roomId: "!2" });
  await vi.waitFor(() => expect(picture.state.kind).toBe("Failed"));
  leave();
  // A refusal caused by leaving is expected and is not to be logged as a warning.
  expect(pair.logged.filter(({ level }) => level === "warn")).toEqual([]);
  pair.host.answers("timelinePicture", BYTES);
  timeline.open({ roomId: "!1" });
  // `load` does nothing for a store that is "Failed", so this succeeds only if the failure was
  // forgotten in between.
  picture.subscribe(() => {});
  await vi.waitFor(() => expect(picture.state.kind).toBe("Loaded"));
  timeline.close();
  pictures.close();
});

test("a room that stays open for days keeps the pictures that its rows show, and few of the others", async () => {
  const { timeline, pictures } = await signedInPictures();
  timeline.open({ roomId: "!1" });
  const picture = (index: number) => pictures.picture({ roomId: "!1" }, `item ${index}`, 40, 30);
  picture(0).subscribe(() => {});
  // Batches of 100 from 1, 101, 201 and 301 make 401 pictures in one room, with the one that stays
  // on show.
  for (let first = 1; first < 400; first += 100) {
    const shown = Array.from({ length: 100 }, (_, index) => picture(first + index));
    const leave = shown.map((each) => each.subscribe(() => {}));
    await vi.waitFor(() => expect(shown.every(({ state }) => state.kind === "Loaded")).toBe(true));
    for (const one of leave) one();
  }
  expect(urls.held.size).toBe(200);
  // Of the 200 kept, one is item 0, which is read, and 199 are the latest, 202 to 400; 201 is the
  // last to go.
  expect([0, 1, 201, 202].map((index) => picture(index).state.kind)).toEqual([
    "Loaded",
    "Unasked",
    "Unasked",
    "Loaded",
  ]);
  picture(1).subscribe(() => {});
  await vi.waitFor(() => expect(picture(1).state.kind).toBe("Loaded"));
  timeline.close();
  pictures.close();
  expect(urls.held.size).toBe(0);
});

test("pictures that a lost network kept away come once the homeserver answers again, also where they fail later", async () => {
  const { core, host } = pair;
  await pair.signIn("@ada:home");
  const sync = (...states: readonly ("Offline" | "Running")[]): void => {
    for (const state of states) host.feeds("account", { kind: "SignedIn", userId: "@ada:home", sync: state });
  };
  // Both kinds of picture fail at first, so that the return of the network has something to
  // repair.
  host.refuses("avatar", "Network").refuses("timelinePicture", "Network");
  const timeline = new TimelineStore(core);
  const stores = [new AvatarImages(core, urls), new TimelinePictures(core, timeline, urls)] as const;
  const shown = [stores[0].picture("mxc://a", 32), stores[1].picture({ roomId: "!1" }, "item", 40, 30)];
  for (const picture of shown) picture.subscribe(() => {});
  await vi.waitFor(() => expect(shown.map(({ state }) => state.kind)).toEqual(["Failed", "Failed"]));
  host.answers("avatar", BYTES);
  // The next request for the message's picture gets no answer yet, which leaves it "Loading"
  // through another loss of the network.
  const late = host.holds("timelinePicture");
  sync("Offline", "Running");
  const { refuse } = await late;
  // At this second return the picture is not asked for twice; a new try is only noted for the case
  // that the pending request fails.
  sync("Offline", "Running");
  await vi.waitFor(() => expect(shown.map(({ state }) => state.kind)).toEqual(["Loaded", "Loading"]));
  host.answers("timelinePicture", BYTES);
  // The old request fails only now, after the network is back, and that failure itself has to
  // start the new try.
  refuse("Network");
  await vi.waitFor(() => expect(shown.map(({ state }) => state.kind)).toEqual(["Loaded", "Loaded"]));
  for (const store of stores) store.close();
});

test("a closing app waits for the files that the reader has sent: they may still be read", async () => {
  const closing: (() => Promise<void>)[] = [];
  // Gathers what the store wants done before the app closes, so that the test can play the closing
  // itself.
  const beforeClosing = (write: () => Promise<void>): void => void closing.push(write);
  const staged = new StagedFilesStore({ account: pair.core.account, beforeClosing }, urls);
  const reading = Promise.withResolvers<void>();
  const steps: string[] = [];
  void staged.sendOnce({ roomId: "!a" }, () => reading.promise.then(() => void steps.push("sent")));
  const closed = Promise.all(closing.map((write) => write())).then(() => steps.push("closed"));
  // A full turn of the event loop: a closing that did not wait would have put "closed" first by
  // now.
  await setImmediate();
  reading.resolve();
  await closed;
  expect(steps).toEqual(["sent", "closed"]);
});

test("waiting files keep their order and ids, and each preview is freed once", async () => {
  const { core } = pair;
  await pair.signIn("@ada:home");
  const staged = new StagedFilesStore(core, urls);
  const key = { roomId: "!a" };
  const entry = (name: string) => ({
    name,
    reading: Promise.resolve({ file: { bytes: BYTES, name, mimeType: "" }, picture: new Blob() }),
  });
  staged.stage(key, [entry("one")]);
  staged.stage(key, [entry("two"), entry("three")]);
  staged.stage({ ...key, threadRootId: "$t" }, [entry("four")]);
  // The second removal finds no such file, and must neither fail nor take another.
  staged.remove(key, 2);
  staged.remove(key, 2);
  // Refusals are given by id, so the one for 3 reaches "three" although it is now second in the
  // list.
  staged.refuse(key, new Map([[3, { kind: "NotSent" }]]));
  expect(staged.tilesOf(key).map(({ id, name, refusal }) => [id, name, refusal?.kind])).toEqual([
    [1, "one", undefined],
    [3, "three", "NotSent"],
  ]);
  // Previews of "one", "three" and the thread's "four"; that of the removed "two" is not among
  // them.
  await vi.waitFor(() => expect(urls.held.size).toBe(3));
  const [untouched] = staged.tilesOf(key);
  // An empty map takes the refusal away from "three" and leaves the tile of "one" the same object,
  // so its view has no reason to change.
  staged.refuse(key, new Map());
  expect(staged.tilesOf(key)[0]).toBe(untouched);
  // The field has to be absent, not merely undefined.
  expect(Object.keys(staged.tilesOf(key)[1] ?? {})).not.toContain("refusal");
  staged.remove(key, 1);
  // Two of three URLs remain, and the tile now first, "three", still has its own.
  expect([urls.held.size, urls.held.has(staged.tilesOf(key)[0]?.preview ?? "")]).toEqual([2, true]);
  // Files staged by one user do not pass to the next: the tiles and their URLs go together.
  await pair.signIn("@eve:home");
  await vi.waitFor(() => expect([urls.held.size, staged.snapshot().size]).toEqual([0, 0]));
  staged.close();
});
