/*
 * Checks which of several picks counts, using files whose bytes arrive on command and a set of the
 * preview addresses not yet revoked.
 */
import { expect, test, vi } from "vitest";
import { type ChosenPicture, picturePicking } from "./picture-choice.ts";

/** A file whose bytes come when `arrive` is called. */
function slowFile(name: string) {
  const file = new File(["bytes"], name, { type: "image/png" });
  // Replaced before the function returns, since a promise runs its executor at once; the `arrive`
  // handed out is the one that resolves.
  let arrive = (): void => {};
  const bytes = new Promise<ArrayBuffer>((resolve) => {
    arrive = () => resolve(new ArrayBuffer(5));
  });
  file.arrayBuffer = () => bytes;
  return { file, arrive };
}

const madeUrls = () => {
  const alive = new Set<string>();
  return {
    alive,
    create: (file: Blob) => {
      const url = `blob:${(file as File).name}`;
      alive.add(url);
      return url;
    },
    revoke: (url: string) => void alive.delete(url),
  };
};

test("of two picked files the newer wins, and the late one leaves no address behind", async () => {
  const urls = madeUrls();
  const chosen: ChosenPicture[] = [];
  const picking = picturePicking(urls, async () => true);
  const [first, second] = [slowFile("first"), slowFile("second")];
  picking.pick(first.file, (picture) => chosen.push(picture));
  // Follows in the same turn, so the count is 2 before `fits` has answered for the first file,
  // whose own number is 1: that one stops at the check.
  picking.pick(second.file, (picture) => chosen.push(picture));
  second.arrive();
  await vi.waitFor(() => expect(chosen.map(({ fileName }) => fileName)).toEqual(["second"]));
  first.arrive();
  // A timer fires after the promise steps already queued, so a late picture would have been handed
  // on by now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(chosen).toHaveLength(1);
  expect([...urls.alive]).toEqual(["blob:second"]);
});

test("a picture removed while a file is read stays removed; a file that can't be read changes nothing", async () => {
  const urls = madeUrls();
  const onChosen = vi.fn();
  const picking = picturePicking(urls, async () => true);
  const { file, arrive } = slowFile("late");
  picking.pick(file, onChosen);
  picking.forget();
  arrive();
  const broken = new File([], "broken");
  // The bytes are read before an address is made, so this failure has none to revoke.
  broken.arrayBuffer = () => Promise.reject(new Error("unreadable"));
  picking.pick(broken, onChosen);
  await new Promise((resolve) => setTimeout(resolve));
  expect(onChosen).not.toHaveBeenCalled();
  expect(urls.alive.size).toBe(0);
});
