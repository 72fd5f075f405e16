/*
 * Fills a homeserver with four accounts, their rooms and their talk, then has two of them sign in
 * through the core. What is not encrypted is written first by plain test accounts, so it already
 * lies on the server when the core's sessions open. Those sessions then set up recovery, take an
 * invitation and write the encrypted conversation. Both are closed before the accounts are handed
 * back.
 */
import { join } from "node:path";
import type { CoreModule, CoreSession } from "../../src/matrix-core/interface.ts";
import { rowsIn } from "../../src/testing/batch-rows.ts";
import { newAccount, type TestAccount } from "../../src/testing/homeserver.ts";

const TALK = [
  "Good morning! Did anybody see the fog over the harbour?",
  "I did. Could hardly find my own bicycle.",
  "The ferry stood still for an hour, so I read half a book.",
  "Which one?",
  "A guide to lighthouses. You would like it, it is mostly maps.",
  "Bring it on Thursday?",
  "Gladly. Who else comes?",
  "Cleo and I, and Dana if the train runs.",
  "It runs again from noon, they say.",
  "Then I bake something.",
];

/**
 * The wait in writeInSecret ends at exactly as many sent messages as there are lines here.
 */
const SECRETS = ["Psst.", "The surprise for **Cleo** is on *Saturday*.", "Not a word to anyone!"];

/**
 * A small world to look at: Ada's space with channels, conversations and talk, one conversation encrypted. Ada is signed
 * in, with recovery set up, on the core that lies in the folder "ada", Ben on that in "ben".
 */
export async function makeLively(
  homeserver: string,
  core: CoreModule,
  folder: string,
): Promise<{ readonly ada: TestAccount; readonly ben: TestAccount }> {
  const [ada, ben, cleo, dana] = (await Promise.all(
    ["ada", "ben", "cleo", "dana"].map((name) => newAccount(homeserver, name)),
  )) as [TestAccount, TestAccount, TestAccount, TestAccount];
  await Promise.all([
    ada.setDisplayName("Ada"),
    ben.setDisplayName("Ben"),
    cleo.setDisplayName("Cleo"),
    dana.setDisplayName("Dana"),
  ]);
  const everybody = [ben, cleo, dana];
  const space = await ada.createRoom({ name: "Harbour Club", space: true, open: true });
  const category = await ada.createRoom({ name: "Boats", space: true, open: true, within: space });
  await Promise.all(everybody.map((person) => person.join(space)));
  const channels = await Promise.all(
    [
      { name: "general", topic: "Whatever the tide brings in", within: space },
      { name: "thursdays", topic: "Dinner, seven o'clock", within: space },
      { name: "repairs", topic: "Ropes, sails and engines", within: category },
      { name: "routes", topic: "", within: category },
      { name: "Reading circle", topic: "One book a month" },
    ].map((channel) => ada.createRoom({ ...channel, open: true })),
  );
  await Promise.all(channels.flatMap((channel) => everybody.map((person) => person.join(channel))));
  const people = [ada, ...everybody];
  const talk = async (room: string, rounds: number): Promise<void> => {
    for (let index = 0; index < rounds * TALK.length; index += 1) {
      // The factor makes the speakers change unevenly: indexes 0 to 4 give 0, 1, 3, 5 and 6, which
      // modulo four people are Ada, Ben, Dana, Ben and Cleo.
      const speaker = people[Math.floor(index * 1.7) % people.length] as TestAccount;
      const id = await speaker.say(room, TALK[index % TALK.length] as string);
      // One message in seven gets a reaction, beginning at index 3: in 20 messages these are 3 and
      // 17 from Ben and 10 from Ada.
      if (index % 7 === 3) {
        const content = { "m.relates_to": { rel_type: "m.annotation", event_id: id, key: "👍" } };
        await (index % 2 ? ben : ada).send(room, "m.reaction", content);
      }
    }
  };
  // The channels fill side by side, but inside one each message awaits the one before, so the talk
  // stays in order. The first gets 20 rounds of ten lines, 200 messages, the others 20 each.
  await Promise.all(channels.map((channel, index) => talk(channel, index === 0 ? 20 : 2)));

  const letters = await cleo.createRoom({ direct: true, invite: [ada] });
  const words = ["Ada?", "Are you there?", "I found your scarf.", "It is the blue one."];
  await cleo.chatter(letters, words.length, (number) => words[number - 1] as string);
  // Nobody accepts this one here, so Ada still has an invitation waiting when all is done.
  await dana.createRoom({ name: "Night watch", invite: [ada] });

  const [her, his] = await Promise.all([
    signIn(core, join(folder, "ada"), ada),
    signIn(core, join(folder, "ben"), ben),
  ]);
  await Promise.all(
    [her, his].map(async ({ session }) => {
      await session.setUpRecovery();
      await session.recoveryKeySaved();
    }),
  );
  await accept(her.session, letters);
  await writeInSecret(his.session, her.session);
  await Promise.all([her.close(), his.close()]);
  return { ada, ben };
}

async function signIn(core: CoreModule, data: string, person: TestAccount) {
  const app = await core.open(data, join(data, "logs"), "Talvero");
  const session = await app.loginWithPassword(person.homeserver, person.userName, person.password);
  const close = async (): Promise<void> => {
    await session.close();
    await app.close();
  };
  return { session, close };
}

/** Accepts an invitation once it has come. */
async function accept(session: CoreSession, roomId: string): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  // Should the room show up in several changes, resolving again does nothing. Nothing else ends
  // the wait, so the account must be invited to this very room.
  const invitations = session.followRoomList("invitations", (changes) => {
    if (rowsIn(changes).some((room) => room.roomId === roomId)) resolve();
  });
  await promise;
  invitations.close();
  await session.acceptInvitation(roomId);
}

/** Ben's encrypted conversation with Ada, written as his own app would. */
async function writeInSecret(ben: CoreSession, ada: CoreSession): Promise<void> {
  const room = await ben.openDirectMessage(ada.userId());
  await accept(ada, room);
  const timeline = await ben.openTimeline(room);
  // The rows are followed before the first text goes out, since a promise runs its function at
  // once. Should a row be reported again, the set still counts its item id a single time, and the
  // wait ends at three.
  const isSent = new Promise<void>((resolve) => {
    const sent = new Set<string>();
    timeline.followRows((changes) => {
      for (const item of rowsIn(changes)) {
        if (item.isOwn && item.sendState === "Sent" && item.kind === "Message") sent.add(item.itemId);
      }
      if (sent.size === SECRETS.length) resolve();
    });
  });
  for (const text of SECRETS) await timeline.composer().send(text);
  await isSent;
  await timeline.close();
}
