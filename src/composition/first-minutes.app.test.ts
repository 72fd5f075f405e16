/*
 * Checks that nothing typed is lost or misplaced while the homeserver is slow. Mara uses the app
 * through a proxy that holds back each answer, while Vera acts directly on the homeserver and
 * later reads what arrived. Three times `write` opens a room, by a new direct message, an unjoined
 * channel and an invitation, and types before and during the opening. At the end the rooms must
 * hold exactly those lines, and the boxes must be empty.
 */
import { setTimeout as sleep } from "node:timers/promises";
import type { Locator } from "playwright-core";
import { expect, inject, it, onTestFinished } from "vitest";
import { openAppRun } from "../testing/app-run.ts";
import { coreFolder } from "../testing/core-run.ts";
import { newAccount } from "../testing/homeserver.ts";
import { openHomeserverProxy } from "../testing/homeserver-proxy.ts";
import { followRoom } from "../testing/open-messages.ts";
import { signIn } from "../testing/sign-in.ts";

const ANSWER_MS = 500;

it("has what a newcomer types at once reach whom it is for, where the homeserver takes half a second for each answer", async () => {
  const homeserver = inject("homeserver");
  const line = await openHomeserverProxy(homeserver);
  onTestFinished(line.close);
  const run = await openAppRun();
  onTestFinished(() => run.close());
  // Only Mara's account is given the address of the proxy, so the delay does not touch Vera.
  const [mara, vera] = await Promise.all([newAccount(line.address, "mara"), newAccount(homeserver, "vera")]);
  await vera.setDisplayName("Vera Holm");
  const folder = coreFolder();
  onTestFinished(() => folder.remove());
  // Vera gets a core of her own besides the plain calls, because the crew room is encrypted and
  // its messages have to be decrypted to be compared.
  const veras = await (await folder.open()).loginWithPassword(homeserver, vera.userName, vera.password);
  await veras.setUpRecovery();
  // Many homeservers put whoever is new into a first room.
  const harbour = await vera.createRoom({ name: "Harbour", space: true, open: true });
  const lobby = await vera.createRoom({ name: "lobby", open: true, within: harbour });
  for (const roomId of [harbour, lobby]) await mara.join(roomId);
  // Made within the space, but Mara does not join it here, so pressing the channel later has to
  // join it first.
  const boats = await vera.createRoom({ name: "boats", open: true, within: harbour });
  const crew = await vera.createRoom({ name: "crew", encrypted: true, invite: [mara] });
  await vera.say(lobby, "Welcome aboard!");

  // Already settled at first, so the answers during sign-in wait for the delay alone.
  let typed: Promise<unknown> = Promise.resolve();
  // `typed` is read anew for each request, and its answer waits until that writing is over and
  // then another 500 ms. `allSettled` lets answers through even if the writing failed, so that a
  // failure does not hang the app.
  line.intercept(() => ({ after: Promise.allSettled([typed]).then(() => sleep(ANSWER_MS)) }));
  const page = await run.start().page();
  await signIn(page, mara);

  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();
  const box = (name: string) => page.getByRole("textbox", { name: `Message ${name}`, exact: true });
  // Sends real key presses to the desktop. They land wherever the focus is at that moment and wait
  // for no box, as a locator would, so text typed too early could get lost.
  const type = (text: string, delayMs = 10) => run.desktop.run("xdotool", "type", "--delay", `${delayMs}`, text);
  const focused = page.locator(":focus");
  /** The open room, the name of the box that has the keyboard, and the lines that stand in it. */
  const written = async () => [
    await page.getByRole("heading", { level: 1 }).innerText(),
    await focused.getAttribute("aria-label"),
    ...(await focused.innerText()).split("\n").filter((text) => text.trim() !== ""),
  ];
  /** Presses something, writes a line before anything is answered, and a second one while the room opens. */
  const write = async (pressed: Locator, name: string, first: string, second: string): Promise<void> => {
    // The answers are held until this has finished, so the first line must appear before the
    // homeserver has answered anything. Its Enter does not send it: the line is expected to stay
    // in the box.
    const writeFirst = async (): Promise<void> => {
      await pressed.click();
      await type(`${first}\n`);
      await page.getByText(first).first().waitFor();
    };
    // Assigned before it is awaited, so that requests caused by the click already find the pending
    // promise.
    typed = writeFirst();
    await typed;
    // At 150 ms a key, a line of 35 characters takes about five seconds, far longer than one
    // answer, so the room opens in the middle of the typing.
    await type(second, 150);
    // The heading has the name without its sign: "#boats" gives "boats" and "Message #boats".
    const place = [name.slice(1), `Message ${name}`];
    await expect.poll(written).toEqual([...place, first, second]);
    await run.desktop.run("xdotool", "key", "Return");
    // Return sends both lines as one message, after which only the heading and the name of the box
    // are left.
    await expect.poll(written).toEqual(place);
  };

  await press("Harbour");
  await page
    .getByRole("list", { name: "Messages in lobby" })
    .getByRole("button", { name: "Vera Holm" })
    .first()
    .click({ button: "right" });
  const message = page.getByRole("menuitem", { name: "Message", exact: true });
  await write(message, "@Vera Holm", "Between us:", "I have never been on a boat before.");
  await press("Harbour");
  // The lobby has to be open again before the next channel is pressed, or the focus could still be
  // in the talk with Vera.
  await box("#lobby").waitFor();
  const channel = page.getByRole("navigation", { name: "Harbour" }).getByRole("button", { name: "boats" });
  await write(channel, "#boats", "Hello everybody!", "Which one of these is the safest?");
  await press("Direct Messages");
  await box("@Vera Holm").waitFor();
  await write(page.getByRole("button", { name: "Accept" }), "#crew", "Ready to sail!", "I bring biscuits for all.");

  const { joined_rooms: rooms } = await mara.call<{ joined_rooms: string[] }>("GET", "/joined_rooms");
  // The app made this room itself, so its id is found as the one joined room that is not among the
  // four known here.
  const talk = rooms.find((roomId) => ![harbour, lobby, boats, crew].includes(roomId)) ?? "";
  await vera.join(talk);
  // The order of the rooms is that of the expected texts below. Each pair of lines must arrive as
  // a single message.
  const read = await Promise.all([lobby, talk, boats, crew].map((roomId) => followRoom(veras, roomId)));
  await expect
    .poll(() => read.map((room) => room.texts()))
    .toEqual([
      ["Welcome aboard!"],
      ["Between us:\nI have never been on a boat before."],
      ["Hello everybody!\nWhich one of these is the safest?"],
      ["Ready to sail!\nI bring biscuits for all."],
    ]);
  for (const [place, name] of [
    ["Direct Messages", "@Vera Holm"],
    ["Harbour", "#boats"],
    ["lobby", "#lobby"],
  ] as const) {
    await press(place);
    await box(name).waitFor();
    // An empty box shows that no draft stayed behind in the wrong room. The name is passed along
    // so that a failure tells which one it was.
    expect((await box(name).innerText()).trim(), name).toBe("");
  }
});
