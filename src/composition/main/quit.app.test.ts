/*
 * Checks against a real homeserver that what was written just before the app ends still arrives.
 * Both tests sign in, open a room, end the app while something is still on its way, wait for its
 * exit code and only then read from the server. The first ends it by a signal with slowed
 * requests, the second by closing the window while the page is busy.
 */
import { expect, inject, it, onTestFinished } from "vitest";
import { openAppRun } from "../../testing/app-run.ts";
import { newAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { signIn } from "../../testing/sign-in.ts";

it("has others read a message and a status that were written right before the quit, also where both take a second", async () => {
  const run = await openAppRun();
  onTestFinished(() => run.close());
  const network = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(network.close);
  // Only mara's account goes through the proxy. The friend talks to the homeserver directly, so
  // the delays can't touch the reads at the end.
  const [mara, friend] = await Promise.all([newAccount(network.address), newAccount(inject("homeserver"))]);
  const room = await mara.createRoom({ name: "greenhouse", open: true });
  await friend.join(room);
  const app = run.start();
  const page = await app.page();
  await signIn(page, mara);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await button("Rooms").click();
  await button("greenhouse").click();
  const box = page.getByRole("textbox", { name: "Message" });
  await box.click();
  // Typed but not sent yet: the message waits in the box while the status is entered, so that both
  // can be sent right after each other before the quit.
  await page.keyboard.type("See you in May");
  await page.getByRole("region", { name: "User panel" }).getByRole("button").first().click();
  await page.getByRole("menuitem", { name: "Set Custom Status" }).click();
  await page.getByRole("dialog").waitFor();
  // Set only now, so that signing in and opening the room run at full speed. It holds back just
  // the PUT requests for presence and for sending.
  network.intercept((method, path) => (method === "PUT" && /\/(presence|send)\//.test(path) ? "Late" : undefined));
  await page.keyboard.type("On holiday");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await box.press("Enter");
  // The emptied box shows that the page has taken the message over. Without this wait the signal
  // could come before the Enter was handled.
  await expect.poll(() => box.innerText()).not.toContain("May");
  process.kill(app.processId, "SIGTERM");
  await app.exitCode;

  const presence = `/presence/${encodeURIComponent(mara.userId)}/status`;
  expect(await friend.call("GET", presence)).toMatchObject({ status_msg: "On holiday" });
  // Reads backwards from the newest event and takes one, so the message must be the last thing in
  // the room.
  const messages = await friend.call("GET", `/rooms/${encodeURIComponent(room)}/messages?dir=b&limit=1`);
  expect(messages).toMatchObject({ chunk: [{ content: { body: "See you in May" } }] });
});

it("sends a message whose Enter still waits for a busy page as Alt+F4 closes the window", async () => {
  const run = await openAppRun();
  onTestFinished(() => run.close());
  const mara = await newAccount(inject("homeserver"));
  const room = await mara.createRoom({ name: "greenhouse", open: true });
  const app = run.start();
  const page = await app.page();
  await signIn(page, mara);
  await page.getByRole("button", { name: "Rooms", exact: true }).click();
  await page.getByRole("button", { name: "greenhouse", exact: true }).click();
  await page.getByRole("textbox", { name: "Message" }).click();
  await page.keyboard.type("Last words");
  // The loop is put off with setTimeout so that evaluate returns before it begins. Run directly,
  // it would hold evaluate for the whole 500 ms, and the keys would reach a page that is idle
  // again.
  await page.evaluate(() => {
    const beBusy = (): void => {
      const end = performance.now() + 500;
      while (performance.now() < end);
    };
    setTimeout(beBusy);
  });
  // Both keys go through the desktop in one call without a delay, so that the close follows while
  // the Enter is still queued behind the busy loop.
  await run.desktop.run("xdotool", "key", "--delay", "0", "Return", "alt+F4");
  expect(await app.exitCode).toBe(0);
  const messages = await mara.call("GET", `/rooms/${encodeURIComponent(room)}/messages?dir=b&limit=1`);
  expect(messages).toMatchObject({ chunk: [{ content: { body: "Last words" } }] });
});
