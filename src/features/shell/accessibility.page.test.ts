/*
 * Walks the built app through its screens, dialogs, menus and notices and audits each state while
 * it is in view. A test scripts a core, opens the page, brings a state about, mostly waits for
 * words that show it has come, and then calls `audit` with a name and, where one part matters, a
 * locator for it. The steps of a test build on each other: answers have to be scripted before the
 * press that needs them, and an overlay is closed before the page behind it is used again.
 */
import { test } from "vitest";
import { auditedPages } from "../../testing/audited-page.ts";
import { conversation, messageLine, room } from "../../testing/records.ts";
import { gardenTree, livelyAccount, people, spaces } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";

const open = auditedPages();
const { mara, jonas, priya, kofi, lea } = people;
/**
 * Given to livelyAccount by the tests that begin at Home; the others begin in a space's channel.
 */
const HOME = { shown: { kind: "Home" } } as const;
/**
 * Wraps rows as a batch with one change that replaces the whole list: reset([a, b]) gives [{ kind:
 * "Reset", values: [a, b] }].
 */
const reset = <Row>(values: readonly Row[]) => [{ kind: "Reset" as const, values }];
/** What opens over a channel, and the presses that lead there. */
const OPENINGS: Readonly<Record<string, readonly string[]>> = {
  "a member's menu": ["menu of Jonas Weber"],
  "the roles they can have": ["menu of Jonas Weber", "Roles"],
  "banning a member?": ["menu of Jonas Weber", "Ban Jonas Weber"],
  "the menu of a member's profile": ["Jonas Weber", "More"],
  "the spaces to invite them to": ["Jonas Weber", "More", "Invite to Space"],
  "the rooms shared with them": ["Jonas Weber", "More", "View Full Profile", "Shared Rooms"],
  "the reader's profiles": ["Mara Lind", "Edit Profile", "Main Profile"],
  "another picture of the reader": ["Mara Lind", "Edit Profile", "Change Avatar"],
  "a new category": ["Rooftop Garden", "Create Category"],
  "a space's settings": ["Rooftop Garden", "Space Settings"],
  "the categories of a channel": ["menu of welcome", "Edit Channel", "Category"],
  "a channel's bans": ["menu of welcome", "Edit Channel", "Bans"],
  "lifting a ban?": ["menu of welcome", "Edit Channel", "Bans", "Unban"],
  "how spoilers are shown": ["Settings", "Appearance", "Show spoiler content"],
  "another recovery key?": ["Settings", "Encryption", "Change recovery key"],
  "a start without the graphics card?": ["Settings", "System", "Enable Hardware Acceleration"],
  "where updates stand": ["Settings", "Updates"],
};
/**
 * Used for the comparison with the reader's own device and for the one with another person.
 */
const emojis = [
  { symbol: "🐶", description: "Dog" },
  { symbol: "🐱", description: "Cat" },
];

test("before anybody is signed in", async () => {
  // `starts` sets what the page finds when it opens; the later `feeds` calls change it while the
  // page is open.
  const core = livelyAccount().starts("account", { kind: "Restoring" });
  const { page, button, form, press, key, until, audit, dialog } = await open(core);
  await until("Restoring the session...");
  await audit("restoring");
  core.feeds("account", { kind: "Unavailable", trouble: "KeyLocked" });
  await until("Your account can't be opened");
  await audit("an account that can't be opened", form);
  await press("Sign in anew");
  await audit("leaving the account?", dialog);
  await key("Escape");
  core.feeds("account", { kind: "SignedOut", notice: "SessionEnded" });
  await button("Sign in").waitFor();
  await audit("signing in", form);
  // `holds` leaves the call unanswered until the test settles it, so the screen in between stays
  // long enough to be audited. It has to be placed before the press that makes the call.
  const asking = core.holds("signInWay");
  await press("Sign in");
  const { answer } = await asking;
  await audit("asking the server", form);
  // Placed before the first call is answered, because the answer "Browser" makes the page go
  // straight on to this second call.
  const waiting = core.holds("signInWithBrowser");
  answer("Browser");
  const browser = await waiting;
  await until("Waiting for the browser");
  await audit("waiting for the browser", form);
  // Both are scripted before the browser's way is refused: the page then returns to its form, and
  // the next press on "Sign in" takes the password's way and fails there.
  core.answers("signInWay", "Password").refuses("signInWithPassword", "WrongPassword");
  browser.refuse("Network");
  await until("The homeserver could not be reached.");
  await press("Sign in");
  await page.getByLabel("User Name").fill("mara");
  await key("Enter");
  await until("Sign-in failed:");
  await audit("a wrong password", form);
  // Another kind of signed-out state: the account is still known by its `userId`, and the page
  // asks to sign in again.
  core.feeds("account", { kind: "SoftLoggedOut", userId: mara.userId, way: "Password" });
  await until("Sign in again");
  await audit("signing in again");
  // The refusal keeps the account in place, so that the failed sign-out can be audited after the
  // question is confirmed.
  core.refuses("signOut", "Store");
  await press("Sign out");
  await audit("signing out?", dialog);
  // Looked up inside the dialog, since the page behind has a button with the same name.
  await dialog.getByRole("button", { name: "Sign out" }).click();
  await until("The sign-out failed.");
  await audit("a failed sign-out", form);
  core.feeds("closing", "BackingUpKeys");
  await until("Backing up your encryption keys");
  await audit("closing");
});

test("while recovery is set up", async () => {
  // The sign-out is refused from the start, because the rest of the test goes on with the same
  // account after trying it.
  const core = livelyAccount().starts("recoveryStep", { kind: "Checking" }).refuses("signOut", "Store");
  const { press, until, audit, dialog, type, key } = await open(core);
  await until("Checking recovery with the homeserver.");
  await press("Sign out");
  await dialog.getByRole("button", { name: "Sign out" }).click();
  await until("The sign-out failed.");
  await audit("recovery is looked for");
  core.refuses("setUpRecovery", "Failed").feeds("recoveryStep", { kind: "SetUp" });
  await until("Set up recovery");
  await audit("setting up recovery");
  // Takes over from the refusal scripted above, so that the step with "One moment..." can be
  // audited first; the same "Failed" is then given by hand.
  const making = core.holds("setUpRecovery");
  await press("Set up recovery");
  const { refuse } = await making;
  await until("One moment...");
  await audit("making a recovery key");
  refuse("Failed");
  await until("Setting up recovery failed.");
  await audit("no recovery key made");
  // The step stays "SetUp" and only the refusal changes, so the same screen is audited with each
  // of three reasons.
  for (const refusal of ["OtherDevice", "ResetIdentity", "RecoveryKey"] as const) {
    core.feeds("recoveryStep", { kind: "SetUp", refusal });
    await audit(`recovery refused: ${refusal}`);
  }
  await press("Enter recovery key");
  await type("EsTc");
  // Held, so the dialog can be audited twice: while the key is being checked, and after it turns
  // out wrong.
  const recovering = core.holds("recover");
  await key("Enter");
  const checked = await recovering;
  await audit("a recovery key is checked", dialog);
  checked.refuse("WrongRecoveryKey");
  await until("That recovery key is not right.");
  await audit("a wrong recovery key", dialog);
  await key("Escape");
  // From here the call succeeds and gives a key, which opens the way to the dialog that shows it.
  core.answers("setUpRecovery", "EsTh a8cs");
  await press("Set up recovery");
  await audit("going on without the key backup", dialog);
  // The button that confirms has the same name as the one on the page, so it is sought in the
  // dialog.
  await dialog.getByRole("button", { name: "Set up recovery" }).click();
  await press("Copy");
  await until("Copied to the clipboard.");
  await audit("a new recovery key", dialog);
});

test("the notices and what they lead to", async () => {
  const core = livelyAccount(HOME).starts("encryptionNotice", { verification: { kind: "Unverified" } });
  const copy = { revision: 1, version: "0.1.0", activity: "Idle" } as const;
  // `openInBrowser` answers false for the sake of the last step, where the account page can't be
  // opened. The update state begins with a copy outside the Applications folder, which brings up
  // its notice.
  const bridge = new StubBridge()
    .answers("openInBrowser", false)
    .answers("currentUpdateState", { ...copy, copy: "OutsideApplications" });
  const { page, press, until, audit, dialog, notices, type, key, button } = await open(core, { bridge });
  await until("Talvero is not in your Applications folder");
  await audit("a copy that can't update itself", notices);
  // Revision 2 replaces the 1 given at the start. `copy` has to become "Installed" as well,
  // because the restart isn't offered for a waiting version otherwise.
  await bridge.tells("onUpdateState", { ...copy, revision: 2, copy: "Installed", waitingVersion: "0.2.0" });
  await button("Update Ready!").waitFor();
  await audit("an update that waits", page.getByRole("banner").first());
  const account = { kind: "SignedIn", userId: mara.userId } as const;
  for (const sync of ["Idle", "Offline", "Error"] as const) {
    core.starts("account", { ...account, sync });
    await audit(`sync: ${sync}`, notices);
  }
  // The wait ends a minute from now, so that it doesn't run out while the notice is audited.
  core.starts("account", { ...account, sync: "Running", waitsUntilMs: Date.now() + 60_000 });
  await until("The homeserver asks to wait.");
  await audit("a wait", notices);
  // Goes back to a running sync without a wait before the verification is begun.
  core.starts("account", { ...account, sync: "Running" });
  await press("Verify with another device");
  await until("Request sent.");
  await audit("verification asked for", notices);
  core.feeds("verification", { kind: "Comparing", emojis });
  // Makes the press on "They match" fail, so the emoji are audited together with the message about
  // it.
  core.refuses("confirmVerification", "Network");
  await press("They match");
  await until("The answer could not be sent.");
  await audit("emoji to compare", notices);
  core.feeds("verification", { kind: "Cancelled", reason: "by them" });
  // Ends the stream after its last state has been fed; in the other order there would be nothing
  // left to feed it to.
  core.ends("verification");
  await until("Verification cancelled.");

  // Spreading `jonas` fills in who asks. With `isOwnDevice` false the request is another person's,
  // and after "Accept" it goes on in a dialog instead of in the notices.
  const request = { flowId: "flow", ...jonas, isOwnDevice: false };
  core.starts("encryptionNotice", { verification: { kind: "Request", request } });
  await until("Jonas Weber wants to verify.");
  await audit("somebody asks to verify", notices);
  await press("Accept");
  await audit("a person is verified", dialog);
  // Clears the request from the notices, so what follows is seen in the dialog alone.
  core.starts("encryptionNotice", {});
  core.feeds("verification", { kind: "Comparing", emojis });
  await audit("a person's emoji", dialog);
  core.feeds("verification", { kind: "DoneThisDeviceUnverified" });
  core.ends("verification");
  await until("The emoji matched");
  await audit("a person is verified", dialog);
  await press("Close");

  core.starts("encryptionNotice", { recovery: "EnterKey" });
  await audit("a locked history", notices);
  // Scripts the whole reset in advance: "Password" leads to the password field, and the refusal at
  // the finish leaves the dialog open with its message.
  core
    .starts("encryptionNotice", { recovery: "ResetIdentity" })
    .answers("startIdentityReset", { kind: "Password" })
    .answers("cancelIdentityReset", undefined)
    .refuses("finishIdentityReset", "WrongPassword");
  await button("Reset identity").click();
  await audit("resetting an identity?", dialog);
  await key("Enter");
  await until("Confirm with your password");
  await type("secret");
  await key("Enter");
  await until("That password is not right.");
  await audit("a reset with a password", dialog);
  await key("Escape");
  // The second reset takes the other way, through the account page, and stops because the bridge
  // says the browser didn't open.
  core.answers("startIdentityReset", { kind: "AccountPage", url: "https://account.example/" });
  await button("Reset identity").click();
  await key("Enter");
  await until("The account page could not be opened.");
  await audit("a reset in the browser", dialog);
});

test("friends, invitations and conversations", async () => {
  // Covers the whole walk: one invitation to decline, people to pick from, a search that finds
  // nobody, and refusals for a new group and a direct message, whose failures are audited too.
  const core = livelyAccount(HOME)
    .starts("invitations", reset([room("Chess night", { inviter: "Yuki Tanaka" })]))
    .keeps("roomsPlacement", "HomeSection")
    .answers("sharedRooms", [])
    .answers(
      "peopleToAdd",
      [jonas, priya, lea].map((one) => ({ kind: "Person" as const, ...one })),
    )
    .answers("searchPeople", [])
    .refuses("createGroup", "Network")
    .refuses("openDirectMessage", "Network", "no connection");
  const { page, press, until, audit, dialog, menu, key, type, choose } = await open(core);
  // Once Lea is offline, the list of friends online is empty.
  core.feeds("presence", { userId: lea.userId, state: "Offline" });
  await until("No one is online right now.");
  await audit("no friend online");
  // One idle and one online friend, so that the list shows more than one kind of presence.
  core.feeds("presence", { userId: priya.userId, state: "Idle" });
  core.feeds("presence", { userId: kofi.userId, state: "Online" });
  await press("All");
  await page.getByRole("region", { name: "Friends" }).getByRole("button", { name: /Priya/ }).hover();
  await audit("friends");
  await page.getByRole("region", { name: "Friends" }).getByRole("button", { name: "Message" }).first().click();
  await until("The conversation could not be opened");
  // There can be several status regions on the page; the toast is the last one.
  await audit("a toast", page.getByRole("status").last());
  await press("Decline");
  await audit("declining an invitation?", dialog);
  await key("Escape");

  const list = page.getByRole("list", { name: "Direct Messages" });
  await list.getByRole("button", { name: "Jonas Weber" }).click({ button: "right" });
  // Resting on the entry opens its submenu, so two menus are there at once: the first is the
  // conversation's and the last is the submenu.
  await page.getByRole("menuitem", { name: "Mute @Jonas Weber" }).hover();
  await audit("a conversation's menu", menu.first());
  await audit("its submenu", menu.last());
  await choose("Ignore");
  await audit("ignoring somebody?", dialog);
  await key("Escape");
  await list.getByRole("button", { name: "Weekend hike" }).click({ button: "right" });
  await choose("Invites");
  await audit("adding to a group", dialog);
  await key("Escape");
  // Choosing an entry closed the menu, so it is opened anew for the next choice.
  await list.getByRole("button", { name: "Weekend hike" }).click({ button: "right" });
  await choose("Leave Group");
  await audit("leaving a group?", dialog);
  await key("Escape");

  await list.getByRole("button", { name: "Jonas Weber" }).click();
  await until("And could you bring the key to the shed?");
  await audit("a conversation");

  await press("Create Message");
  await dialog.getByRole("checkbox").first().waitFor();
  await audit("a new message", dialog);
  await type("nobody");
  // Waits for the search call itself, since the audit should come only after the core has been
  // asked.
  await core.asked("searchPeople");
  await audit("nobody found", dialog);
  // Empties the search first, so that the people from `peopleToAdd` are listed again and two of
  // them can be ticked.
  await dialog.getByRole("textbox", { name: "Search" }).fill("");
  for (const { displayName } of [jonas, priya]) await dialog.getByRole("checkbox", { name: displayName }).click();
  await dialog.getByRole("button", { name: "Create Group Message" }).click();
  await until("The group could not be created.");
  await audit("a new group", dialog);
  await press("Change Icon");
  await audit("a group's picture", menu);
});

test("a space's places, lists and menus", async () => {
  const core = livelyAccount().starts("account", { kind: "SignedIn", userId: mara.userId, sync: "Running" });
  const { page, press, audit, dialog, menu, key, choose, button, until } = await open(core);
  // The last navigation region is the list of channels and categories; the ones before it are
  // passed over.
  const list = page.getByRole("navigation").last();
  await button("Night Radio").hover();
  await page.getByRole("tooltip").waitFor();
  await audit("a tooltip", page.getByRole("tooltip"));
  await button("Night Radio").click({ button: "right" });
  await audit("a space's menu", menu);
  await choose("Leave Space");
  await audit("leaving a space?", dialog);
  await key("Escape");
  // Goes through the heading, because the space's name alone also stands for the space elsewhere
  // on the page.
  await page.getByRole("heading", { name: "Rooftop Garden" }).getByRole("button").click();
  await audit("the menu under a space's name", menu);
  await key("Escape");
  await list.getByRole("button", { name: "Growing" }).click({ button: "right" });
  await audit("a category's menu", menu);
  await key("Escape");
  await list.getByRole("button", { name: "seedlings" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Notifications" }).hover();
  await audit("a channel's menu", menu.first());
  await audit("its submenu", menu.last());
  await choose("Leave");
  await audit("leaving a channel?", dialog);
  await key("Escape");
  // A plain click folds the category, where the right click above opened its menu.
  await list.getByRole("button", { name: "Growing" }).click();
  await audit("a folded category", list);
  await page.getByRole("button", { name: "Notification Settings" }).click();
  await audit("a room's notifications", menu);
  await key("Escape");
  await press("Rooms");
  await audit("the rooms in no space", list);
  // Scripted before the space is opened. It keeps the garden's other fields but has no rooms and
  // no categories, which gives the text for an empty space.
  core.starts("spaceTree", { ...gardenTree, space: spaces.books, rooms: [], categories: [] });
  await press("Slow Readers");
  await until("There are no channels here you can open yet.");
  await audit("an empty space");
});

test("what opens over a channel", async () => {
  // The member's role and one role to choose, enough for the list of roles to have an entry.
  const core = livelyAccount().answers("personPermissions", {
    ...{ role: { role: "Member" }, allowed: [] },
    choices: [{ role: "Moderator", lowers: false }],
  });
  const { page, pressOnTop, key, until, audit } = await open(core);
  await until("Members –");
  // What the presses open may be a dialog, a menu or a list box. `last` picks the one that comes
  // latest in the page, which is what the final press opened.
  const opened = page.locator("[role=dialog], [role=menu], [role=listbox]");
  // Each entry starts from the bare channel and presses its words in order: "lifting a ban?" goes
  // through the channel's menu, "Edit Channel" and "Bans" before it presses "Unban".
  for (const [what, presses] of Object.entries(OPENINGS)) {
    for (const words of presses) await pressOnTop(words);
    await audit(what, opened.last());
    // Layers lie on top of each other, so one Escape may not be enough. The loop goes on until
    // none is left, or the next entry would begin inside the last one.
    while (await opened.count()) await key("Escape");
  }
});

test("what the reader joins, makes and invites to", async () => {
  const choir = { ...room("Town choir", { memberCount: 23, topic: "Altos wanted" }), joinedCount: 23 };
  // The directory answers by page: the first call, without `since`, gives one room and the mark
  // "more", and a call that passes the mark on throws. So the list and its failure are audited
  // together. The refusals further down let a join and a new channel get as far as their last
  // step.
  const core = livelyAccount()
    .answers("searchDirectory", (_, since) => {
      if (since !== undefined) throw new Error("no connection");
      return { rooms: [{ ...choir, name: "Town choir", isJoined: true }], next: "more" };
    })
    .answers("checkRoomAddress", undefined)
    .answers("previewRoom", choir)
    .refuses("joinRoom", "Forbidden")
    .refuses("createChannel", "Forbidden")
    .answers("inviteCandidates", [{ kind: "Person", ...jonas }])
    .answers("roomLink", "https://matrix.to/#/#garden:talvero.test");
  const { page, press, until, audit, dialog, key, type } = await open(core);
  await press("Explore Discoverable Servers");
  await until("The directory could not be read");
  await audit("exploring");
  // Replaces the scripted function with an empty result before the search is typed.
  core.answers("searchDirectory", { rooms: [] });
  await page.getByRole("textbox", { name: "Search servers" }).fill("nobody");
  await until("No servers match.");
  await audit("nothing to explore");
  await press("Join or create a space");
  await audit("making a space", dialog);
  await dialog.getByRole("tab", { name: "Join" }).click();
  await type("#choir:talvero.test");
  // Enter sends the address, which the core accepts and previews; only the "Join" button after it
  // runs into the refusal.
  await key("Enter");
  await dialog.getByRole("button", { name: "Join" }).click();
  await until("You need an invitation");
  await audit("a room that can't be joined", dialog);
  await key("Escape");
  await press("Rooftop Garden");
  await press("Create Channel");
  await type("tools");
  await key("Enter");
  await until("The homeserver refused to create it: refused by the test.");
  await audit("a new channel", dialog);
  await key("Escape");
  await press("Invite People");
  await until("Jonas Weber");
  await audit("inviting", dialog);
});

test("what finds rooms and people", async () => {
  // Shared by the room in the quick switcher and by the mention in the inbox, where it is read as
  // "Rooftop Garden › Growing".
  const place = { spaceId: spaces.garden.spaceId, spaceName: "Rooftop Garden", categoryName: "Growing" };
  // A room, a person and a space, so that each of these kinds of entry is drawn. The fallback is
  // there because reading an index may give undefined.
  const core = livelyAccount(HOME)
    .answers("previousChannels", [
      { kind: "Room", room: gardenTree.rooms[0] ?? room("welcome"), place },
      { kind: "Person", person: jonas },
      { kind: "Space", space: spaces.books },
    ])
    .answers("switchResults", { scope: "People", term: "nobody", entries: [] })
    .answers("searchPeople", []);
  const { page, press, until, audit, dialog, key, type } = await open(core);
  await press("Find or start a conversation");
  await until("Slow Readers");
  await audit("the quick switcher", dialog);
  await type("@nobody");
  await until("No results found");
  await audit("nothing found", dialog);
  await press("Learn more");
  await audit("its help", dialog.last());
  // Two presses for two layers: the first closes the help, the second the switcher below it.
  await key("Escape");
  await key("Escape");
  await key("Control+/");
  await until("Keyboard Combos");
  await audit("the keyboard combos", dialog);
  await key("Escape");

  const message = messageLine(jonas, "Mara, are you there?");
  // One unread room has a latest message and the other has none, so both forms of a row are
  // audited.
  core
    .starts("inboxUnread", [
      { kind: "Reset", values: [{ room: conversation(jonas), latest: message }, { room: room("general") }] },
    ])
    .answers("inboxMentions", {
      mentions: [{ room: room("general"), eventId: "$mention", place, message }],
      nextFrom: "next",
    });
  await press("Inbox");
  await until("Mara, are you there?");
  await audit("unread rooms", dialog);
  // Empties the list while the inbox stays open.
  core.starts("inboxUnread", [{ kind: "Clear" }]);
  await until("You're all caught up!");
  await audit("nothing unread", dialog);
  await page.getByRole("tab", { name: "Mentions" }).click();
  await until("Rooftop Garden › Growing");
  await audit("mentions", dialog);
});

test("a search for messages", async () => {
  // The same filter in two forms: `filters` is what the search takes, `chips` is what the field
  // shows.
  const filters = { from: [], mentions: [], has: ["Link" as const], authorTypes: [] };
  const chips = [{ kind: "Content" as const, content: "Link" as const }];
  const hit = { eventId: "$tea", message: messageLine(jonas, "Tea?"), runs: [{ text: "Tea", isMatch: true }] };
  // The parser is scripted as a function: "tea has:link" loses the filter and one space before it,
  // which leaves "tea". It gives the link filter for whatever is typed.
  const core = livelyAccount()
    .answers("parseSearchWords", (_, text) => ({ words: text.replace(/ ?has:link/, ""), filters, chips }))
    .answers("searchMessages", { rooms: [{ room: room("general"), count: 1, hits: [hit] }] });
  const { page, press, until, audit, dialog, menu, key, type } = await open(core);
  const field = page.getByRole("textbox", { name: "Search #seedlings" });
  await field.click();
  await audit("filters to type", page.getByRole("group", { name: "Filters" }));
  // Typing the start of a filter changes the suggestions from the group "Filters" to the group
  // "From".
  await type("from:");
  await audit("people to search for", page.getByRole("group", { name: "From" }));
  // `fill` replaces the "from:" typed before, where `type` is used above to enter it.
  await field.fill("tea has:link");
  await key("Enter");
  await until("1 Result");
  // The results are audited while the focus is on a button inside one of them.
  await page.getByRole("button", { name: "Jump" }).focus();
  await audit("results");
  await press("Sort");
  await audit("the order of the results", menu);
  await key("Escape");
  await press("Filters");
  await press("Add date");
  await press("Apply Filters");
  await audit("the dialogue of filters", dialog);
  await key("Escape");
  core.answers("searchMessages", { rooms: [] });
  // Pressed on the field itself, because the focus has been in the menu and the dialog since the
  // last search.
  await field.press("Enter");
  await until("banana is here for you.");
  await audit("nothing found", page.getByRole("region", { name: "Search results" }));
});

test("the reader's settings", async () => {
  // Used twice below: once with the id "HERE" as the device in use, once unchanged as another one.
  const device = { id: "PHONE", name: "Phone", isVerified: false, isThisDevice: false, lastSeenMs: 1 };
  // Writing a setting is refused from the start, which doesn't matter until the switch is pressed.
  // Signing a device out asks for a password and then refuses it.
  const core = livelyAccount()
    .starts("ignored", [kofi.userId])
    .refuses("personCard", "Network")
    .refuses("setSetting", "Store")
    .answers("devices", [{ ...device, id: "HERE", isThisDevice: true }, device])
    .answers("deviceSignOutRoute", { kind: "Password" })
    .refuses("signOutDevice", "WrongPassword")
    .starts("recoveryStatus", "Incomplete")
    .starts("encryptionNotice", { verification: { kind: "Unverified" } });
  const { page, press, until, audit, dialog, key, type } = await open(core);
  await press("Settings");
  await until("Account Status");
  await audit("the account", dialog);
  // "Notifications" has to stay last: the switch pressed after the loop is looked up by its role
  // alone, and Playwright refuses to click when more than one element matches.
  for (const section of [
    "Encryption",
    "Devices",
    "Appearance",
    "System",
    "Accessibility",
    "Changelog",
    "Notifications",
  ]) {
    await press(section);
    await audit(section, dialog);
  }
  await page.getByRole("switch").click();
  await until("The setting could not be kept.");
  await page.getByRole("textbox", { name: "Search settings" }).fill("theme");
  await audit("a search, and a setting that is not kept", dialog);
  // Clears the search before the next section is chosen from the list.
  await page.getByRole("textbox", { name: "Search settings" }).fill("");
  await press("Devices");
  await press("Rename");
  // This dialog opens on top of the settings, which are a dialog too, so the last one is meant.
  await audit("naming a device", dialog.last());
  await key("Escape");
  await press("Sign out");
  // The password field comes only after the core has said which way the sign-out goes, so it is
  // waited for before typing.
  await page.getByLabel("Password").waitFor();
  await type("secret");
  await key("Enter");
  await until("That password is not right.");
  await audit("signing a device out", dialog.last());
});
