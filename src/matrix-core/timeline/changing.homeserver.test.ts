/*
 * Checks that edits and reactions which the homeserver puts off with a 429 are neither lost nor
 * sent when they no longer hold. A proxy refuses the requests while a first client acts, and the
 * outcome is read through a separate phone or account call, so that it shows what the homeserver
 * holds and not the client's own view. Where a client is closed, a second one on its folder
 * carries on.
 */
import { expect, inject, onTestFinished, test, vi } from "vitest";
import { newAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { openMessages } from "../../testing/open-messages.ts";
import { Phone } from "../../testing/phone.ts";
import { errandsDone } from "../session/errands.ts";

/**
 * The wait of 20 seconds is there to keep the changes pending while the first client closes.
 */
const LIMITED = { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 20_000 } };

test("the next run finishes what the homeserver asked to wait for, and the last edit counts", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const kim = await newAccount(proxy.address, "kim");
  const room = await kim.createRoom({ name: "club" });
  const reader = openMessages(kim);
  await reader.sync();
  const club = await reader.follow(room);
  await club.timeline.composer().send("at seven");
  await club.reach((rows) => rows.at(-1)?.isLocalEcho === false);
  const { itemId, eventId = "" } = club.find("at seven");
  const phone = new Phone(kim);
  const reactions = () => phone.about(room, eventId, "m.reaction");
  await club.timeline.composer().react(itemId, "👍");
  expect(await reactions()).toHaveLength(1);
  // The limit starts only after the first reaction has arrived, so there is one to take off, which
  // needs a redaction: hence both paths.
  proxy.intercept((_, path) => (/\/(send|redact)\//.test(path) ? LIMITED : undefined));
  // Taken off again.
  club.timeline
    .composer()
    .react(itemId, "👍")
    .catch(() => undefined);
  for (const text of ["at eight", "at nine"])
    club.timeline
      .composer()
      .edit(itemId, text)
      .catch(() => undefined);
  // The row shows the last edit although the homeserver has refused to take it.
  await club.reach((rows) => rows.at(-1)?.body === "at nine");
  await reader.close();
  proxy.intercept(undefined);
  const next = openMessages(kim, reader.context.folder);
  onTestFinished(next.close);
  await next.sync();
  await vi.waitFor(async () => expect([await phone.texts(room), await reactions()]).toEqual([["at nine"], []]));
});

test.each(["closed", "left open"])(
  "an edit that waited says nothing more once its message was deleted on another device, with the app %s",
  async (end) => {
    const proxy = await openHomeserverProxy(inject("homeserver"));
    onTestFinished(() => proxy.close());
    const kim = await newAccount(proxy.address, "kim");
    const room = await kim.createRoom({ name: "club" });
    const message = await kim.say(room, "not for you");
    const reader = openMessages(kim);
    await reader.sync();
    const club = await reader.follow(room);
    const body = { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 2000 };
    proxy.intercept((_, path) => (path.includes("/send/") ? { status: 429, body } : undefined));
    // Counting from here keeps earlier sends from passing for the edit's first try.
    const before = proxy.requests.length;
    club.timeline
      .composer()
      .edit(club.find("not for you").itemId, "nor this")
      .catch(() => undefined);
    // One that is on its way as the app closes can't be called back.
    await vi.waitFor(() => expect(proxy.requests.slice(before).some((one) => one.includes("/send/"))).toBe(true));
    if (end === "closed") {
      await reader.close();
      proxy.intercept(undefined);
    }
    // Sent by a plain call, so the client learns of the deletion only from the homeserver.
    await kim.call("PUT", `/rooms/${encodeURIComponent(room)}/redact/${encodeURIComponent(message)}/1`, {});
    // The next sync tells of the last fifty events alone.
    if (end === "closed") await kim.chatter(room, 60);
    else await club.reach((rows) => rows.every((row) => row.body !== "nor this"));
    // Left open, the limit holds until the client has seen the deletion, so the edit can't slip
    // out before it.
    proxy.intercept(undefined);
    const next = end === "closed" ? openMessages(kim, reader.context.folder) : reader;
    onTestFinished(next.close);
    if (end === "closed") await next.sync();
    // An empty result proves something only once the waiting edit has been dealt with.
    await errandsDone(next.context.own, 20_000);
    expect(await new Phone(kim).about(room, message, "m.room.message")).toEqual([]);
  },
);
