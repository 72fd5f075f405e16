/*
 * Walks one new reader through the app beside a friend who acts through direct calls. The friend
 * first prepares two rooms: one listed in the directory, the other reachable by an alias and by a
 * link posted in the first. The reader then finds and joins the listed room, joins the second by
 * its address, and founds a space with a channel to which the friend is invited. Each stage builds
 * on the rooms and the open page that the one before left behind.
 */
import { expect, it } from "vitest";
import { maraAndFriend } from "../../testing/mara-and-friend.ts";

it("leads a new reader into public rooms, and to a space of their own with a friend in it", async () => {
  const { friend, open } = await maraAndFriend("Wilhelmina Okafor");
  const server = friend.userId.replace(/^[^:]*:/, "");
  const harbour = await friend.createRoom({ name: `Harbour of ${friend.userName}`, open: true });
  // The search further down reads the public directory, so the room has to be listed there first.
  await friend.call("PUT", `/directory/list/room/${encodeURIComponent(harbour)}`, { visibility: "public" });
  const ropes = await friend.createRoom({ name: "Ropes", open: true });
  const address = `#ropes-of-${friend.userName}:${server}`;
  await friend.call("PUT", `/directory/room/${encodeURIComponent(address)}`, { room_id: ropes });

  const link = `https://matrix.to/#/${encodeURIComponent(ropes)}?via=${server}`;
  await friend.say(harbour, link);

  const page = await open();
  const dialog = page.getByRole("dialog");
  await page.getByRole("button", { name: "Explore Discoverable Servers" }).click();
  // The friend's user name is part of the room's name, so it serves as the search term.
  await page.getByRole("textbox", { name: "Search servers" }).fill(friend.userName);
  await page.getByRole("button", { name: `Harbour of ${friend.userName}` }).click();
  await dialog.getByText("1 member").waitFor();
  await dialog.getByRole("button", { name: "Join" }).click();
  await page.getByRole("heading", { level: 1, name: "Harbour" }).waitFor();
  await dialog.waitFor({ state: "detached" });
  // Until the messages are there, Enter sends nothing.
  await page.getByText("Welcome to #Harbour").waitFor();
  await page.keyboard.type("Ahoy!");
  await page.keyboard.press("Enter");
  await page.getByRole("listitem").filter({ hasText: "Ahoy!" }).waitFor();

  await page.getByRole("link", { name: link }).click();
  await dialog.getByText("Ropes", { exact: true }).waitFor();
  // The link only showed the room, and closing leaves it unjoined. That is why the next part can
  // still join it by its address.
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Join or create a space" }).click();
  await dialog.getByRole("tab", { name: "Join" }).click();
  // The alias has to be encoded: its "#" becomes "%23" and so stays apart from the "#" that opens
  // the link's own fragment.
  await page.keyboard.type(`https://matrix.to/#/${encodeURIComponent(address)}`);
  await page.keyboard.press("Enter");
  await dialog.getByText("Ropes", { exact: true }).waitFor();
  await dialog.getByRole("button", { name: "Join" }).click();
  await page.getByRole("heading", { level: 1, name: "Ropes" }).waitFor();
  await page.getByRole("button", { name: "Harbour" }).click();
  // The same link as before, but the room is joined by now, so it opens without the dialogue.
  await page.getByRole("link", { name: link }).click();
  await page.getByRole("heading", { level: 1, name: "Ropes" }).waitFor();

  await page.getByRole("button", { name: "Join or create a space" }).click();
  await page.keyboard.type("Sailing School");
  await page.keyboard.press("Enter");
  const column = page.getByRole("navigation", { name: "Sailing School" });
  await column.getByRole("button", { name: "Sailing School" }).click();
  await page.getByRole("menuitem", { name: "Create Channel" }).click();
  await page.keyboard.type("knots");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { level: 1, name: "knots" }).waitFor();

  await column.getByRole("button", { name: "Invite People" }).first().click();
  await dialog.getByText("Recipients will land in #knots").waitFor();
  await page.keyboard.type(friend.userId);
  const row = dialog.getByRole("listitem", { name: "Wilhelmina Okafor" });
  await row.getByRole("button", { name: "Invite" }).click();
  await row.getByRole("button", { name: "Sent" }).waitFor();
  const invitations = async () => {
    // Without a since token the sync answers with the present state, so each poll counts all open
    // invitations and not just new ones. A missing invite part counts as none.
    const { rooms } = await friend.call<{ rooms: { invite?: object } }>("GET", "/sync?timeout=0");
    return Object.keys(rooms.invite ?? {}).length;
  };
  // To the channel, and to the space in which it lies.
  await expect.poll(invitations).toBe(2);
});
