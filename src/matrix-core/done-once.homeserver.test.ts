/*
 * Runs a table of user actions against a real homeserver through a proxy that refuses or swallows
 * the app's writes, ends the app in several ways, and compares what the homeserver holds
 * afterwards. Each row first prepares its place on the homeserver and then hands back functions
 * that act, read the result and let a second device interfere. All rows of a run share one account
 * and one app, so they are set up together, acted on together and read together, matched by their
 * index. The runs happen once before the tests, and each test only looks up its own row in the
 * stored outcomes.
 */
import { cpSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, describe, expect, inject, test, vi } from "vitest";
import { coreFolder } from "../testing/core-run.ts";
import { inBulk, newAccount, type TestAccount } from "../testing/homeserver.ts";
import { openHomeserverProxy } from "../testing/homeserver-proxy.ts";
import { type FollowedRows, followRoom } from "../testing/open-messages.ts";
import { Phone } from "../testing/phone.ts";
import { colourPicture } from "../testing/pictures.ts";
import { until } from "../testing/plain-session.ts";
import type { CoreSession, CoreTimeline } from "./interface.ts";
import type { Content } from "./matrix-event.ts";

/*
 * Whoever does something can close the app at once, or go on from their phone: it happens, once, as they last decided.
 *
 * Each row of the table below is something that the reader can do. It is done while the homeserver asks to wait, and the app
 * ends. The next start has to finish it, and to leave alone what another device has decided about the same meanwhile.
 */

interface Deed {
  /** The house is open. */
  readonly does: (core: CoreSession, house: FollowedRows) => Promise<unknown>;
  /** How the homeserver has it, and how it has it once that is done. */
  readonly told: () => Promise<unknown>;
  /**
   * Compared with toEqual against what told gives, so it may hold matchers such as
   * expect.any(Number).
   */
  readonly done: unknown;
  /** The phone changes something else in the same place, which is to stay. */
  readonly beside?: () => Promise<unknown>;
  /** The phone decides otherwise. Nothing for what can't be decided anew, such as a word that was said. */
  readonly undo?: () => Promise<unknown>;
  /** The reader is kept waiting before their eyes until it is done. So an end of the app may lose it, but only as a whole. */
  readonly waits?: true;
}

/** The reader's phone, and a friend who is in all of their rooms. */
interface Stage {
  readonly phone: Phone;
  readonly ada: TestAccount;
  /** For what leaves the rest of a room alone: most of Synapse's time goes into making rooms. */
  readonly house: string;
  /**
   * A space. Rows that make, move or delete channels do so in here, each with a channel or name of
   * its own.
   */
  readonly club: string;
  /**
   * Made by the reader's account, with ada invited and joined before the id is handed back. Rows
   * that replace a whole piece of state or count unread messages take a room of their own, so as
   * not to disturb each other.
   */
  readonly room: (options?: Parameters<TestAccount["createRoom"]>[0]) => Promise<string>;
}

/**
 * Calling a row prepares the homeserver before the app logs in. Nothing of the deed itself may
 * happen until does is called.
 */
type Row = (stage: Stage) => Promise<Deed>;
type Rows = Readonly<Record<string, Row>>;

const picture = (): Promise<Uint8Array> => colourPicture(32, 32, "#287");

// What is said, and done to messages

const POLL = "org.matrix.msc3381.poll";
const answer = (id: string): object => ({ id, "org.matrix.msc1767.text": id });
/** Two of the same that are sent at once can be one event. */
const asking = (question: string): object => ({
  [`${POLL}.start`]: { question: { "org.matrix.msc1767.text": question }, answers: [answer("1"), answer("2")] },
});

/** What is said once, after a question. */
const saying =
  (text: string, say: (house: FollowedRows, question: string) => Promise<unknown>): Row =>
  async (stage) => {
    // The question is the text with a question mark, such as "hello?" for "hello". It gives a
    // reply something to answer, and the exact comparison below doesn't count it.
    const question = await stage.ada.say(stage.house, `${text}?`);
    return {
      does: (_, house) => say(house, question),
      // Keeps each copy of the text, so a message sent twice gives ["hello", "hello"] and fails
      // against ["hello"].
      told: async () => (await stage.phone.texts(stage.house)).filter((one) => one === text),
      done: [text],
    };
  };

/**
 * Item ids belong to the running timeline, so a row can know only the event id beforehand and has
 * to look the item up as the deed is done. An event that isn't among the rows gives an empty id.
 */
const itemOf = ({ rows }: FollowedRows, eventId: string): string =>
  rows().find((row) => row.eventId === eventId)?.itemId ?? "";

/** What is done to a message. */
const toRow =
  (eventId: string, act: (timeline: CoreTimeline, itemId: string) => Promise<unknown>): Deed["does"] =>
  (_, house) =>
    act(house.timeline, itemOf(house, eventId));

/**
 * With isThere the reaction is put there first and the deed takes it off, so 0 are expected.
 * Without it the deed adds the one that is expected. The same call to react serves for both, as a
 * toggle.
 */
const reacting =
  (isThere: boolean): Row =>
  async (stage) => {
    const { phone, ada, house } = stage;
    const message = await ada.say(house, isThere ? "what a night" : "what a day");
    const add = () => phone.react(house, message, "👍");
    if (isThere) await add();
    return {
      does: toRow(message, (timeline, itemId) => timeline.composer().react(itemId, "👍")),
      told: async () => (await phone.about(house, message, "m.reaction")).length,
      done: isThere ? 0 : 1,
      // Ends on the opposite of the deed: no reaction where the deed adds one, and one reaction
      // where it takes it off. The phone goes through the other state first, so that its decision
      // is a real change on the homeserver.
      async undo() {
        await add();
        await phone.unreact(house, message);
        if (isThere) await add();
      },
    };
  };

/**
 * The answers are what the vote should hold in the end: ["2"] for a changed vote, an empty list
 * for one taken back.
 */
const voting =
  (answers: readonly string[], act: (timeline: CoreTimeline, itemId: string) => Promise<unknown>): Row =>
  async (stage) => {
    const { phone, ada, house } = stage;
    // The answers go into the question to keep the two polls apart: ["2"] makes "Not 2?", and the
    // empty list makes "Not ?".
    const poll = await ada.send(house, `${POLL}.start`, asking(`Not ${answers}?`));
    const vote = (): Promise<string> =>
      phone.account.send(house, `${POLL}.response`, {
        [`${POLL}.response`]: { answers: ["1"] },
        "m.relates_to": { rel_type: "m.reference", event_id: poll },
      });
    // The phone votes for "1" first, so that there is a vote to change or to take back. The same
    // function later serves as undo.
    await vote();
    return {
      does: toRow(poll, act),
      // A new vote doesn't replace the event of the old one. Several responses can refer to the
      // poll, and the last in the list is taken as the one that counts.
      told: async () => (await phone.about(house, poll, `${POLL}.response`)).at(-1)?.[`${POLL}.response`],
      done: { answers },
      undo: vote,
    };
  };

const PINS = "m.room.pinned_events";
const pinning =
  (isPinned: boolean): Row =>
  async ({ phone, ada, room }) => {
    // The pins of a room are one list in one state event. The two pin rows would overwrite each
    // other's list in a shared room.
    const house = await room();
    const [message, other] = [await ada.say(house, "the rules"), await ada.say(house, "the prices")];
    const pins = async (): Promise<readonly string[]> => ((await phone.state(house, PINS))?.pinned ?? []) as string[];
    const pin = async (id: string, on: boolean): Promise<string> => {
      // The id is taken out before it is added again, so pinning twice leaves one entry, at the
      // end. The others are kept, since the whole list is written back.
      const others = (await pins()).filter((one) => one !== id);
      return phone.setState(house, PINS, { pinned: on ? [...others, id] : others });
    };
    if (!isPinned) await pin(message, true);
    return {
      does: (core) => (isPinned ? core.pinMessage(house, message) : core.unpinMessage(house, message)),
      // A set, because the order of the pins depends on who wrote last and doesn't matter here.
      told: async () => new Set((await pins()).filter((id) => id === message || id === other)),
      done: new Set(isPinned ? [message, other] : [other]),
      // The app must add to or take from the list as it stands by then. If it wrote back the list
      // it knew at the time of the deed, this pin would be lost.
      beside: () => pin(other, true),
      async undo() {
        // First what the deed wants, then its opposite. For a pin that means on and then off, so
        // the phone's last word differs from the deed although the homeserver may not have heard
        // of the deed yet.
        await pin(message, isPinned);
        await pin(message, !isPinned);
      },
    };
  };

const WORDS: Rows = {
  "a message": saying("hello", ({ timeline }) => timeline.composer().send("hello")),
  "a reply": saying("I do", (house, question) =>
    house.timeline.composer().send("I do", { itemId: itemOf(house, question), mentionsAuthor: true }),
  ),
  "a reply to a notification": async ({ phone, ada, house }) => {
    const question = await ada.say(house, "who else?");
    return {
      does: (core) => core.replyToAlert(house, question, "me too"),
      told: async () => (await phone.texts(house)).filter((one) => one === "me too"),
      done: ["me too"],
    };
  },
  "a file": saying("tree.png", async ({ timeline }) => {
    // The name doubles as the text that is looked for, so "tree.png" has to be the same here and
    // in the call to saying.
    const file = { bytes: await picture(), name: "tree.png", mimeType: "image/png", width: 32, height: 32 };
    return timeline.composer().sendFiles([file], "");
  }),
  "a first word to somebody": async ({ phone }) => {
    // A fresh account, so that no conversation with this person exists yet and the deed has to
    // make one.
    const eve = await newAccount(phone.account.homeserver, "eve");
    return {
      does: (core) => core.sendToPerson(eve.userId, "hello"),
      async told() {
        const rooms = ((await phone.data("m.direct"))?.[eve.userId] ?? []) as readonly string[];
        // One number for each direct room with eve. [1] asks for one room with one encrypted
        // event: a second room would give [1, 1], and a message sent twice [2].
        return Promise.all(rooms.map(async (roomId) => (await phone.events(roomId, "m.room.encrypted")).length));
      },
      done: [1],
    };
  },
  "a room's link to a group": async ({ phone, house }) => {
    const roomId = await phone.account.createRoom();
    // Looks for the room id without its server part: "!abc:talvero.test" is searched for as
    // "!abc".
    const isLink = (text: unknown): boolean => String(text).includes(roomId.replace(/:.*/, ""));
    return {
      does: (core) => core.sendRoomLink(house, roomId),
      told: async () => (await phone.texts(house)).filter(isLink).length,
      done: 1,
    };
  },
  "an edit": async (stage) => {
    const { phone, house } = stage;
    const message = await phone.account.say(house, "at seven");
    return {
      does: toRow(message, (timeline, itemId) => timeline.composer().edit(itemId, "at eight")),
      // Picks the message out of all texts of the house by its beginning. "at seven", "at eight"
      // and "at nine" all match, so an edit that became a message of its own would show as a
      // second entry.
      told: async () => (await phone.texts(house)).filter((text) => /^at /.test(String(text))),
      done: ["at eight"],
      undo: () => phone.edit(house, message, "at nine"),
    };
  },
  "previews taken off": async (stage) => {
    const { phone, house } = stage;
    const message = await phone.account.say(house, "http://127.0.0.1/");
    return {
      does: toRow(message, (timeline, itemId) => timeline.removeLinkPreview(itemId)),
      // Reads the edits that refer to the message. By Matrix convention the plain body of an edit
      // starts with "* ", so the expected one is a single edit that leaves the text as it was.
      told: async () => (await phone.about(house, message, "m.room.message")).map(({ body }) => body),
      done: ["* http://127.0.0.1/"],
      undo: () => phone.edit(house, message, "http://127.0.0.1/other"),
    };
  },
  "a deletion": async (stage) => {
    const message = await stage.phone.account.say(stage.house, "not for you");
    return {
      does: toRow(message, (timeline, itemId) => timeline.deleteMessage(itemId)),
      // Only whether the text can still be read counts. A deletion that goes out twice has the
      // same result.
      told: async () => (await stage.phone.texts(stage.house)).includes("not for you"),
      done: false,
    };
  },
  "a reaction": reacting(false),
  "a reaction taken off": reacting(true),
  "a poll": async ({ phone, house }) => ({
    does: (_, { timeline }) => timeline.startPoll("Who?", ["I", "you"], false, 3_600_000),
    // The other polls in the house ask "Not 2?", "Not ?" and "When?", so "Who?" finds this one
    // alone.
    told: async () =>
      (await phone.events(house, `${POLL}.start`)).filter(({ content }) => JSON.stringify(content).includes("Who?"))
        .length,
    done: 1,
  }),
  "the end of a poll": async (stage) => {
    const poll = await stage.phone.account.send(stage.house, `${POLL}.start`, asking("When?"));
    return {
      does: toRow(poll, (timeline, itemId) => timeline.endPoll(itemId)),
      told: async () => (await stage.phone.about(stage.house, poll, `${POLL}.end`)).length,
      done: 1,
    };
  },
  "a vote": voting(["2"], (timeline, itemId) => timeline.voteInPoll(itemId, ["2"])),
  "a vote taken back": voting([], (timeline, itemId) => timeline.removePollVote(itemId)),
  "a pin": pinning(true),
  "a pin taken off": pinning(false),
};

// What concerns the reader alone

const reading =
  (read: (core: CoreSession, roomId: string) => Promise<unknown>): Row =>
  async ({ phone, ada, room }) => {
    // Unread counts belong to a room, and other rows talk in the house all the time. The expected
    // 0 can hold only in a room where nothing else is said.
    const roomId = await room();
    const message = await ada.say(roomId, "hello");
    return {
      does: (core) => read(core, roomId),
      told: () => phone.reading(roomId),
      done: [0, message],
      // The phone reads on to a later message. The app's deed is about the earlier one and must
      // not set the reader back to it.
      undo: async () => phone.read(roomId, await ada.say(roomId, "and good night")),
    };
  };

const notifying =
  (does: (core: CoreSession, roomId: string) => Promise<unknown>, done: object, isMuted = false): Row =>
  async ({ phone, room }) => {
    const roomId = await room();
    // A push rule for a room has the room id as its own id, and that has to be encoded because of
    // the "!" and ":" that room ids carry in a path.
    const path = (kind: string): string => `/pushrules/global/${kind}/${encodeURIComponent(roomId)}`;
    const conditions = [{ kind: "event_match", key: "room_id", pattern: roomId }];
    // An override rule without actions silences the room, whatever the rules of lower kinds would
    // do.
    const mute = () => phone.account.call("PUT", path("override"), { conditions, actions: [] });
    // The homeserver refuses to delete a rule that isn't there, which is passed over, since the
    // room is then unmuted already.
    const unmute = () => phone.account.call("DELETE", path("override")).catch(() => undefined);
    if (isMuted) await mute();
    // Any failed request counts as no rule, not only an answer that there is none.
    const has = (kind: string): Promise<boolean> =>
      phone.account.call("GET", path(kind)).then(
        () => true,
        () => false,
      );
    return {
      does: (core) => does(core, roomId),
      told: async () => ({ isMuted: await has("override"), hasOwn: await has("room") }),
      done,
      async undo() {
        // Passes through both states and ends where the deed began: a muted room is unmuted and
        // muted again, another is muted and unmuted.
        for (const step of isMuted ? [unmute, mute] : [mute, unmute]) await step();
      },
    };
  };

const IGNORED = "m.ignored_user_list";
const NUISANCE = "@nuisance:talvero.test";
const ignoring =
  (userId: string, isIgnored: boolean): Row =>
  async ({ phone }) => {
    // Both rows about ignoring share this one list of the account. So told looks only at the two
    // people of its own row.
    const list = async () => ((await phone.data(IGNORED))?.ignored_users ?? {}) as Record<string, object>;
    const write = async (person: string, on: boolean): Promise<void> => {
      // Account data is replaced as a whole, so the list is read anew before each write. The
      // person is taken out of it and put back only if they are to be ignored.
      const { [person]: _, ...others } = await list();
      await phone.setData(IGNORED, { ignored_users: on ? { ...others, [person]: {} } : others });
    };
    const other = `@other-than-${userId.slice(1)}`;
    return {
      does: (core) => (isIgnored ? core.ignore(userId) : core.unignore(userId)),
      told: async () => Object.keys(await list()).filter((person) => person === userId || person === other),
      done: isIgnored ? expect.arrayContaining([userId, other]) : [other],
      beside: () => write(other, true),
      async undo() {
        // There and back again, as with the pins: the last write is the opposite of the deed, and
        // the homeserver has seen a change.
        await write(userId, isIgnored);
        await write(userId, !isIgnored);
      },
    };
  };

const profile =
  (field: string, does: (core: CoreSession) => Promise<unknown>, done: unknown, other: string): Row =>
  async ({ phone }) => ({
    does,
    told: async () => (await phone.profile())?.[field],
    done,
    undo: () => phone.setProfile(field, other),
  });

const STATUS = "io.talvero.status";
const status =
  (field: "choice" | "status", does: (core: CoreSession) => Promise<unknown>, done: unknown): Row =>
  async ({ phone }) => ({
    does,
    told: async () => (await phone.data(STATUS))?.[field],
    done,
    // The two rows share one piece of account data. Its present content is spread in first, so
    // that changing the choice leaves the words alone, and the other way round.
    undo: async () =>
      phone.setData(STATUS, {
        ...(await phone.data(STATUS)),
        ...(field === "choice"
          ? { choice: "Idle", chosen_at: Date.now() }
          : { status: { emoji: "", text: "ashore" }, set_at: Date.now() }),
      }),
  });

const MEMBER = "m.room.member";
const nickname =
  (place: "house" | "club", does: (core: CoreSession, roomId: string) => Promise<unknown>): Row =>
  async ({ phone, [place]: roomId }) => ({
    // The room comes from the stage under the name in place, so one function serves the house and
    // the space.
    does: (core) => does(core, roomId),
    told: async () => (await phone.state(roomId, MEMBER, phone.userId))?.displayname,
    done: "Queen",
    // A member event is replaced as a whole. Without the membership in it, it wouldn't be a valid
    // one.
    undo: () => phone.setState(roomId, MEMBER, { membership: "join", displayname: "King" }, phone.userId),
  });

const SEEN_PINS = "io.talvero.seen_pins";
const CLOSED = "io.talvero.closed_conversation";

const OWN: Rows = {
  "marking a room read": reading((core, roomId) => core.markRead(roomId)),
  "marking rooms read": reading((core, roomId) => core.markAllRead([roomId])),
  "reading the newest message": reading(async (core, roomId) => {
    const chat = await followRoom(core, roomId);
    // Waits until the message is among the rows before reporting it as seen. Leaving earlier would
    // tell nothing about the newest message.
    await chat.reach((rows) => rows.some(({ body }) => body === "hello"));
    chat.seen();
    await chat.timeline.leave();
  }),
  "seeing a room's pins": async ({ phone, ada, room }) => {
    const roomId = await room();
    const message = await ada.say(roomId, "the rules");
    await phone.setState(roomId, PINS, { pinned: [message] });
    return {
      does: (core) => core.seePins(roomId),
      told: () => phone.data(SEEN_PINS, roomId),
      done: { pinned: [message] },
      // The phone has seen one pin more than the app knows of. A late write from the app would
      // take "$newer" out again.
      undo: () => phone.setData(SEEN_PINS, { pinned: ["$newer", message] }, roomId),
    };
  },
  "muting a room": notifying((core, roomId) => core.muteUntil(roomId), { isMuted: true, hasOwn: false }),
  "unmuting a room": notifying((core, roomId) => core.unmute(roomId), { isMuted: false, hasOwn: false }, true),
  "a room's own notifications": notifying((core, roomId) => core.setRoomMode(roomId, "MentionsOnly"), {
    isMuted: false,
    hasOwn: true,
  }),
  "pinning a room": async ({ phone, house }) => {
    const path = `/user/${encodeURIComponent(phone.userId)}/rooms/${encodeURIComponent(house)}/tags`;
    return {
      does: (core) => core.setRoomPinned(house, true),
      // The whole answer is compared, so the tag must be there without an order or any other
      // content.
      told: () => phone.account.call("GET", path),
      done: { tags: { "m.favourite": {} } },
      async undo() {
        await phone.account.call("PUT", `${path}/m.favourite`, {});
        await phone.account.call("DELETE", `${path}/m.favourite`);
      },
    };
  },
  "closing a conversation": async ({ phone, ada, room }) => {
    const roomId = await room({ direct: true });
    // Only this entry in the account's data ties the room to ada as a conversation.
    await phone.setData("m.direct", { [ada.userId]: [roomId] });
    return {
      does: (core) => core.closeDirectMessage(roomId),
      told: () => phone.data(CLOSED, roomId),
      done: { until: expect.any(Number) },
      async undo() {
        // Closed and then emptied, which leaves the conversation open. Account data can be
        // overwritten here but not taken away, so the empty object stands for open.
        await phone.setData(CLOSED, { until: Date.now() }, roomId);
        await phone.setData(CLOSED, {}, roomId);
      },
    };
  },
  "ignoring somebody": ignoring("@loud:talvero.test", true),
  "ignoring somebody no longer": ignoring(NUISANCE, false),
  "the own name": profile("displayname", (core) => core.setDisplayName("Kimberly"), "Kimberly", "Kimmy"),
  "the own picture": profile(
    "avatar_url",
    async (core) => core.setAvatar(await picture(), "image/png"),
    expect.stringMatching(/^mxc:/),
    "mxc://talvero.test/other",
  ),
  "the own name in a room": nickname("house", (core, roomId) => core.setRoomNickname(roomId, "Queen")),
  "the own name in a space": nickname("club", (core, spaceId) =>
    core.setSpaceProfile(spaceId, "Queen", { kind: "Keep" }),
  ),
  "the own picture in a space": async ({ phone, room }) => {
    // A space of its own, since the member event of the club already belongs to the row about the
    // name in a space.
    const spaceId = await room({ space: true });
    const member = () => phone.state(spaceId, MEMBER, phone.userId);
    return {
      does: async (core) =>
        core.setSpaceProfile(spaceId, undefined, { kind: "Set", bytes: await picture(), mimeType: "image/png" }),
      // A new one for everywhere goes into the space too.
      async told() {
        // A picture in the space that equals the one for everywhere counts as none of its own. So
        // the row about the own picture, which runs at the same time, can't pass for this one.
        const [there, everywhere] = [await member(), await phone.profile()].map((one) => one?.avatar_url);
        return there === everywhere ? undefined : there;
      },
      done: expect.stringMatching(/^mxc:/),
      // The rest of the member event is read and kept, so only the picture is decided anew.
      undo: async () =>
        phone.setState(spaceId, MEMBER, { ...(await member()), avatar_url: "mxc://talvero.test/third" }, phone.userId),
    };
  },
  "the own status": status("choice", (core) => core.setStatus("DoNotDisturb"), "DoNotDisturb"),
  "words about oneself": status("status", (core) => core.setCustomStatus({ emoji: "", text: "at sea" }), {
    emoji: "",
    text: "at sea",
  }),
  "a device's name": async ({ phone }) => {
    // The phone's device is renamed, not the one that the app gets by its login. It therefore
    // exists before the app starts and stays after it.
    const path = `/devices/${phone.account.deviceId}`;
    return {
      does: (core) => core.renameDevice(phone.account.deviceId, "Phone"),
      told: async () => (await phone.account.call<Content>("GET", path)).display_name,
      done: "Phone",
      undo: () => phone.account.call("PUT", path, { display_name: "Old phone" }),
    };
  },
};

// What concerns others in a room

type Step = "kick" | "ban" | "unban" | "invite";
/**
 * Shared by all runs, which go on at the same time in this module.
 */
let guests = 0;
/** What is done to a guest: how they came to stand, and what the phone does about them meanwhile. */
const moderating =
  (
    before: readonly Step[],
    does: (core: CoreSession, roomId: string, userId: string) => Promise<unknown>,
    done: string,
    undo: readonly Step[],
  ): Row =>
  async ({ phone, house }) => {
    // No await stands between counting and reading the number, so two rows can't get the same
    // guest even though they are prepared together.
    guests += 1;
    const guest = `@guest-${guests}:talvero.test`;
    const go = async (steps: readonly Step[]): Promise<void> => {
      // Strictly in turn, because each step needs the one before: an unban makes sense only once
      // the ban is in place.
      for (const step of steps) await phone.moderate(step, house, guest);
    };
    await go(before);
    return {
      does: (core) => does(core, house, guest),
      told: () => phone.membership(house, guest),
      done,
      // Ends where the guest stood before, or as good as that: a ban is followed by an unban,
      // which leaves them at "leave" rather than with their old invitation.
      undo: () => go(undo),
    };
  };

/** What a piece of the house's state says. */
const stating =
  (
    type: string,
    does: (core: CoreSession, roomId: string) => Promise<unknown>,
    done: Content,
    undone: Content,
    beside?: Content,
  ): Row =>
  async ({ phone, house }) => {
    // State is replaced as a whole, so the part is laid over what is there. A change of { redact:
    // 60 } leaves the invite level and the users as they were.
    const change = async (part: Content): Promise<string> =>
      phone.setState(house, type, { ...(await phone.state(house, type)), ...part });
    return {
      does: (core) => does(core, house),
      // Gives the whole content, of which done names only some keys. That lets two rows change the
      // power levels of the house side by side. Where beside is given, its keys must have survived
      // the app's write as well.
      told: () => phone.state(house, type),
      done: expect.objectContaining({ ...done, ...beside }),
      ...(beside && { beside: () => change(beside) }),
      undo: () => change(undone),
    };
  };

const LEVELS = "m.room.power_levels";
/**
 * No account is made for this person and they needn't be in a room, since power levels can name
 * anybody.
 */
const MODERATOR = "@moderator:talvero.test";

const PEOPLE: Rows = {
  "an invitation": moderating([], (core, ...who) => core.invite(...who), "invite", ["invite", "kick"]),
  "an invitation after a farewell": moderating(["invite", "kick"], (core, ...who) => core.invite(...who), "invite", [
    "invite",
    "kick",
  ]),
  "an invitation taken back": moderating(["invite"], (core, ...who) => core.revokeInvitation(...who), "leave", [
    "kick",
    "invite",
  ]),
  "an addition to a conversation": moderating(
    [],
    (core, roomId, userId) => core.addToGroup(roomId, [userId]),
    "invite",
    ["invite", "kick"],
  ),
  "somebody put out": moderating(["invite"], (core, ...who) => core.kick(...who), "leave", ["kick", "invite"]),
  "a ban": moderating(["invite"], (core, ...who) => core.ban(...who), "ban", ["ban", "unban"]),
  "the end of a ban": moderating(["ban"], (core, ...who) => core.unban(...who), "leave", ["unban", "ban"]),
  "a person's role": stating(
    LEVELS,
    (core, roomId) => core.setPersonRole(roomId, MODERATOR, "Moderator"),
    { users: expect.objectContaining({ [MODERATOR]: 50 }) },
    { users_default: 1 },
    { redact: 60 },
  ),
  "a person's first role": async ({ phone, room }) => {
    // In a room of its own, where nobody has given this person a level yet. The house already has
    // another row about the same person.
    const roomId = await room();
    const levels = async () => (await phone.state(roomId, LEVELS)) as { readonly users: Record<string, number> };
    const give = async (level: number): Promise<void> => {
      // Both layers are spread: the other levels, and within users the other people. Leaving out
      // users would take the reader's own power away.
      const { users, ...others } = await levels();
      await phone.setState(roomId, LEVELS, { ...others, users: { ...users, [MODERATOR]: level } });
    };
    return {
      does: (core) => core.setPersonRole(roomId, MODERATOR, "Moderator"),
      told: async () => (await levels()).users[MODERATOR],
      done: 50,
      async undo() {
        // Giving and taking back leaves an entry of 0, not a missing one. The app has to leave
        // that 0 alone, although for rights it equals having none.
        await give(50);
        await give(0);
      },
    };
  },
  "what a role may do": stating(
    LEVELS,
    (core, roomId) => core.setActionRole(roomId, "CreateInvite", "Moderator"),
    { invite: 50 },
    { invite: 10 },
    { redact: 60 },
  ),
};

// Rooms and spaces

const settings = (type: string, change: object, done: Content, undone: Content): Row =>
  stating(
    type,
    (core, roomId) => core.updateRoomSettings(roomId, { picture: { kind: "Keep" }, ...change }),
    done,
    undone,
  );

/** How the reader stands in some rooms, as a friend sees it. */
const standing = (
  { phone, ada }: Stage,
  places: readonly string[],
  does: Deed["does"],
  done: "join" | "leave",
  undo: readonly ("join" | "leave")[],
): Deed => ({
  does,
  // Asked as ada, who stays in the rooms, because somebody who is only invited can't read the
  // state of a room. A place counts alone, so a space that is left while its channel isn't gives
  // ["leave", "join"].
  told: () => Promise.all(places.map((roomId) => new Phone(ada).membership(roomId, phone.userId))),
  done: places.map(() => done),
  async undo() {
    // A step is done in all places before the next begins, in the order of places, so the space
    // comes before its channel.
    for (const step of undo) {
      for (const roomId of places) {
        // A room that isn't open takes the reader back only by invitation. A refusal is passed
        // over, as they may be in the room or invited already.
        if (step === "join") await ada.invite(roomId, phone.account).catch(() => undefined);
        // Step names a method of the account, join or leave. Here too a refusal may just mean that
        // the reader already stands like that. What holds in the end is read afterwards by told.
        await phone.account[step](roomId).catch(() => undefined);
      }
    }
  },
});

const CHILD = "m.space.child";

const ROOMS: Rows = {
  "a private channel": stating(
    "m.room.join_rules",
    (core, roomId) => core.setRoomPrivate(roomId, true),
    { join_rule: "invite" },
    { join_rule: "knock" },
  ),
  "a room's name": settings("m.room.name", { name: "cellar" }, { name: "cellar" }, { name: "loft" }),
  "a room's topic": settings("m.room.topic", { topic: "wine" }, { topic: "wine" }, { topic: "hay" }),
  "a room's picture": settings(
    "m.room.avatar",
    { picture: { kind: "Set", bytes: await picture(), mimeType: "image/png" } },
    { url: expect.stringMatching(/^mxc:/) },
    { url: "mxc://talvero.test/other" },
  ),
  "an invitation accepted": async (stage) => {
    const roomId = await stage.ada.createRoom({ invite: [stage.phone.account] });
    return standing(stage, [roomId], (core) => core.acceptInvitation(roomId), "join", ["leave"]);
  },
  "an invitation declined": async (stage) => {
    const roomId = await stage.ada.createRoom({ invite: [stage.phone.account] });
    return standing(stage, [roomId], (core) => core.declineInvitation(roomId), "leave", ["join"]);
  },
  "an invitation to a space declined": async (stage) => {
    const invite = [stage.phone.account];
    const spaceId = await stage.ada.createRoom({ space: true, invite });
    // The reader is invited to the channel as well, so declining the space has to deal with two
    // invitations.
    const channelId = await stage.ada.createRoom({ within: spaceId, invite });
    return standing(stage, [spaceId, channelId], (core) => core.declineInvitation(spaceId), "leave", ["join"]);
  },
  // The reader's new name goes into each room that they are in as they change it. An open one would have them back by that.
  "a room left": async (stage) => {
    const roomId = await stage.room();
    return standing(stage, [roomId], (core) => core.leaveRoom(roomId), "leave", ["leave", "join"]);
  },
  "a space left": async (stage) => {
    const spaceId = await stage.room({ space: true });
    const channelId = await stage.room({ within: spaceId });
    return standing(stage, [spaceId, channelId], (core) => core.leaveSpace(spaceId), "leave", ["leave", "join"]);
  },
  "a channel deleted": async ({ phone, ada, club, room }) => {
    const channelId = await room({ within: club });
    return {
      does: (core) => core.deleteChannel(channelId),
      // State can't be removed in Matrix, only emptied, so {} means that the space no longer lists
      // the channel. Both people must be out of it too.
      told: async () => [
        await phone.state(club, CHILD, channelId),
        await phone.membership(channelId, ada.userId),
        await phone.membership(channelId),
      ],
      done: [{}, "leave", "leave"],
    };
  },
  "a channel moved": async ({ phone, club, room }) => {
    const categoryId = await room({ space: true, within: club });
    const channelId = await room({ within: club });
    return {
      does: (core) => core.moveChannel(channelId, club, categoryId),
      // One entry for the old place and one for the new. A move that was done by half would show
      // the channel in both or in neither.
      told: () => Promise.all([club, categoryId].map((place) => phone.state(place, CHILD, channelId))),
      done: [{}, { via: [expect.any(String)] }],
      async undo() {
        // Put into the category and taken out again, while its entry in the club isn't touched.
        // The phone's last word is that the channel stays where it was.
        await phone.account.list(channelId, categoryId);
        await phone.setState(categoryId, CHILD, {}, channelId);
      },
    };
  },
};

const making =
  (name: string, make: (core: CoreSession, spaceId: string) => Promise<unknown>): Row =>
  async ({ phone, club }) => ({
    does: (core) => make(core, club),
    // Counts the rooms of that name, so each row needs a name that no other room has. A repeated
    // request would give 2, which is wrong even for a deed that may get lost.
    told: () => phone.roomsNamed(name),
    done: 1,
    waits: true,
  });

const MAKING: Rows = {
  "a new room": making("attic", (core) => core.createRoom("attic", "")),
  "a new space": making("Choir", (core) => core.createSpace("Choir", "")),
  "a new channel": making("chess", (core, spaceId) => core.createChannel(spaceId, "chess", "SpaceMembers")),
  "a new category": making("Games", (core, spaceId) => core.createCategory(spaceId, "Games")),
  "a new group": making("Trip", (core) => core.createGroup([MODERATOR, NUISANCE], "Trip")),
  "a channel joined": async (stage) => {
    // Open, so that the reader can join without having been invited.
    const roomId = await stage.ada.createRoom({ open: true });
    const does: Deed["does"] = (core) => core.joinSpaceRoom(roomId, ["talvero.test"]);
    return { ...standing(stage, [roomId], does, "join", ["join", "leave"]), waits: true };
  },
  "a room joined": async (stage) => {
    const roomId = await stage.ada.createRoom({ open: true });
    return { ...standing(stage, [roomId], (core) => core.joinRoom(roomId), "join", ["join", "leave"]), waits: true };
  },
};

/**
 * The index in this list ties everything in a run together: deeds, before, decided, answers and
 * after. A name that stood in two of the tables would keep only the later row.
 */
const ROWS = Object.entries({ ...WORDS, ...OWN, ...PEOPLE, ...ROOMS, ...MAKING });

type Run = readonly [
  end: "closed" | "killed" | "killed unheard" | "left open",
  meanwhile: "goes on" | "decides otherwise",
  /** The rows that don't hold. Whoever mends one takes it off. */
  faults?: readonly string[],
];
/** In the last ones the homeserver has taken each first request, and its answers are still on their way. */
const RUNS: readonly Run[] = [
  ["closed", "goes on"],
  ["killed", "goes on"],
  // What is left of a reaction that came and went in a gap of the sync names neither its message nor its emoji.
  ["killed", "decides otherwise", ["a reaction"]],
  ["killed unheard", "goes on"],
  ["killed unheard", "decides otherwise"],
  ["left open", "goes on"],
  ["left open", "decides otherwise"],
];

/**
 * Not everything that isn't a GET changes something: searching is a POST as well. Logging in and
 * the exchange of keys are let through, or the app couldn't start at all.
 */
const isWrite = (method: string, path: string): boolean =>
  method !== "GET" && !/\/(keys|login|sync|search|publicRooms)\b/.test(path);
/**
 * Answers as Matrix does to too many requests. The app learns that nothing was done and how long
 * it should wait. Requests that don't write get no answer from here.
 */
const askingToWait = (ms: number) => (method: string, path: string) =>
  isWrite(method, path) ? { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: ms } } : undefined;
/** A new name stays out of it: Synapse tells all rooms, for long, and lets the reader back into those they leave meanwhile. */
const unheard = (method: string, path: string) =>
  path.endsWith("/sync") || path.includes("/profile/") ? "Held" : isWrite(method, path) ? "Unanswered" : undefined;

/**
 * Has to follow the start of the core and precede all that relies on its data. Without a core the
 * state stays empty, and the condition can't be met.
 */
async function running(core: CoreSession | undefined): Promise<void> {
  let state = "";
  core?.followSync((next) => {
    state = next;
  });
  await until(
    () => state,
    (now) => now === "Running",
  );
}

/** Waits until a number has stood still for some time. */
async function still(count: () => number, forMs: number): Promise<void> {
  // Starts from -1, which no count can be, so there is at least one pause. If the number goes from
  // 3 to 5 during the first pause and then stays, the second pause ends the wait.
  for (let before = -1; before !== count(); await sleep(forMs)) before = count();
}

interface Outcome {
  readonly name: string;
  /** What the reader was told before the app ended, if they were told anything. */
  readonly answer: unknown;
  /** How the homeserver has it in the end, and how it should. */
  readonly after: unknown;
  readonly wanted: unknown;
}

/** Does everything in one run of the app, and looks at all of it once the next start has come to rest. */
async function outcomesOf([end, meanwhile, faults = []]: Run): Promise<readonly Outcome[]> {
  const homeserver = inject("homeserver");
  const [kim, ada, proxy] = await Promise.all([
    newAccount(homeserver, "kim"),
    newAccount(homeserver, "ada"),
    openHomeserverProxy(homeserver),
  ]);
  const phone = new Phone(kim);
  // The copy is used only where the app is killed. It holds the folder as it was at that moment.
  const [folder, copy] = [coreFolder(), coreFolder()];
  try {
    // Must come before the rows are set up: the row that ends the ignoring needs somebody who is
    // ignored.
    await phone.setData(IGNORED, { ignored_users: { [NUISANCE]: {} } });
    const room: Stage["room"] = async (options) => {
      const roomId = await kim.createRoom({ ...options, invite: [ada] });
      await ada.join(roomId);
      return roomId;
    };
    // These two are finished before any row runs, as nearly all rows work in one of them.
    const stage = { phone, ada, room, house: await room({ open: true }), club: await room({ space: true }) };
    // All rows prepare their places before the app exists, so its first sync brings it everything
    // the deeds need.
    const deeds = await inBulk(ROWS.length, async (index) => (ROWS[index] as (typeof ROWS)[number])[1](stage));
    const tell = (): Promise<unknown[]> => inBulk(deeds.length, async (index) => deeds[index]?.told());
    // Needed later for the rows that may get lost: for them, the state from here is as good as
    // done.
    const before = await tell();

    const app = await folder.open();
    // Only the app goes through the proxy. The phone and ada use the homeserver directly, so they
    // can still write while the app is refused.
    const core = await app.loginWithPassword(proxy.address, kim.userName, kim.password);
    await running(core);
    const open = await followRoom(core, stage.house);
    // Loads further back until the call says that it is at the end. Otherwise itemOf wouldn't find
    // messages that the rows left early in the house.
    while (!(await open.timeline.paginateBackwards(100)));
    // Syncs are left out because they go on for as long as the app runs, and the number would
    // never stand still.
    const asked = (): number => proxy.requests.filter((one) => !one.endsWith("/sync")).length;
    // The requests of the start itself must be through before writes are refused, or the deeds
    // would compete with them.
    await still(asked, 500);
    const isUnheard = end === "killed unheard";
    const isOpen = end === "left open";
    // An app that stays open has to try again within this run, so it is asked to wait for 5
    // seconds. The others get 20 seconds, so that they end while they are still waiting.
    proxy.intercept(isUnheard ? unheard : askingToWait(isOpen ? 5000 : 20_000));
    if (isUnheard) {
      // What goes on there already would tell.
      proxy.disconnect();
      proxy.connect();
    }
    const answers: unknown[] = [];
    // Started without waiting for one another, as most of them may not end while the homeserver
    // refuses.
    for (const [index, { does }] of deeds.entries()) {
      const answer = (text: string) => (): void => {
        answers[index] = text;
      };
      // A rejection is recorded too, and so nothing is left unhandled. A deed without any answer
      // leaves a gap in the array.
      does(core, open).then(answer("done"), answer("failed"));
    }
    if (isUnheard) await sleep(3000);
    // Object.keys counts only the places that are filled: with an answer for the second deed alone
    // it gives 1, though the length is 2. The wait thus ends once neither requests nor answers
    // come any more.
    await still(() => asked() + Object.keys(answers).length, 1500);
    // Copied, because what the end of the app does to calls that are still open must not count as
    // an answer.
    const told = [...answers];
    // After a kill the next start uses the copy, so whatever the orderly close below writes to the
    // first folder doesn't reach it. After a close it uses the folder itself, and handOver comes
    // before the close.
    if (!isOpen) {
      // What lies on the disk now is what a kill leaves.
      if (end !== "closed") cpSync(folder.path, copy.path, { recursive: true });
      else await core.handOver();
      // From here on writes are refused in the unheard runs too, so the app that is ending can't
      // change the homeserver any further.
      proxy.intercept(askingToWait(20_000));
      app.endCalls();
      await app.close();
    }

    const isUndone = meanwhile === "decides otherwise";
    // One after another, because several rows read the same state and write it back whole, such as
    // the power levels of the house. At the same time, one would undo what the other wrote.
    for (const { undo, beside } of deeds) await (isUndone ? undo : beside)?.();
    // The next sync tells of the last fifty events alone.
    if (isUndone && !isOpen) await ada.chatter(stage.house, 60);
    // Read before the next start, so it is what the phone left behind and not what the app makes
    // of it.
    const decided = await tell();
    if (!isOpen) {
      // The new app is still refused its writes until its sync is running. So what it has left to
      // do meets the phone's decisions first.
      proxy.intercept(askingToWait(500));
      await running(await (await (end === "closed" ? folder : copy).open()).restore());
    }
    // Nothing is refused any more. The app that was left open sends its deeds from here on, after
    // the phone has decided.
    proxy.intercept(undefined);
    // One after another goes out then.
    await still(asked, isOpen ? 20_000 : 5000);
    const wanted = deeds.map(({ done, undo, waits }, index) => {
      // A row with an undo must stay as the phone left it. One without can't be decided anew, so
      // its deed has to have happened all the same.
      if (isUndone && undo) return decided[index];
      // For a new room this accepts 0 as well as 1: either nothing is left of it or it is there
      // once.
      return waits ? expect.toBeOneOf([before[index], done]) : done;
    });
    let after: readonly unknown[] = [];
    // Rows that are known not to hold are left out of the waiting, which would otherwise last
    // until the timeout each time.
    const isToHold = (_: unknown, index: number): boolean => !faults.includes(ROWS[index]?.[0] ?? "");
    // The homeserver itself may be long at work on some of it, such as a name that it tells all rooms.
    const settled = async (): Promise<void> => {
      after = await tell();
      // Both lists are filtered by the same indexes, so they stay aligned.
      expect(after.filter(isToHold)).toEqual(wanted.filter(isToHold));
    };
    // Running out of time isn't an error here. The last state that was read goes into the
    // outcomes, and each row is judged by its own test.
    await vi.waitFor(settled, { interval: 2000, timeout: 90_000 }).catch(() => undefined);
    return ROWS.map(([name], index) => ({ name, answer: told[index], after: after[index], wanted: wanted[index] }));
  } finally {
    await Promise.all([folder.remove(), copy.remove()]);
    await proxy.close();
  }
}

const check = ({ answer, after, wanted }: Outcome): void => {
  // No answer at all is fine, since the app may have ended first. But the reader must not have
  // been told of a failure for something that is done later.
  expect(answer).not.toBe("failed");
  expect(after).toEqual(wanted);
};
/**
 * Uses the same check as the tests, so a run is repeated exactly when one of its tests would
 * otherwise turn out wrong.
 */
const isRight = (outcome: Outcome): boolean => {
  try {
    check(outcome);
    return true;
  } catch {
    return false;
  }
};

/**
 * Keyed by the entry of RUNS itself, not by its content. Both the filling and the looking up
 * therefore have to go through that same list.
 */
const outcomes = new Map<Run, readonly Outcome[]>();
beforeAll(async () => {
  // The runs can go on side by side because each has its own accounts, folders and proxy.
  await Promise.all(
    RUNS.map(async (run) => {
      const [, , faults = []] = run;
      const first = await outcomesOf(run);
      // A row among the faults is expected to be wrong, and mustn't cause a second try.
      const wrong = first.filter((outcome) => !isRight(outcome) && !faults.includes(outcome.name));
      // As other tests get a second try on a busy machine, so does a whole run.
      if (wrong.length > 0) console.warn("at the second try:", run.slice(0, 2).join(), JSON.stringify(wrong));
      // The second try replaces the first as a whole and stands, whatever it gives.
      outcomes.set(run, wrong.length > 0 ? await outcomesOf(run) : first);
    }),
  );
}, 1_200_000);

// The tests are declared before beforeAll has run, so outcomes may be read only inside a test's
// body.
for (const run of RUNS) {
  const [end, meanwhile, faults = []] = run;
  describe(`the app is ${end}, and the phone ${meanwhile}`, () => {
    for (const [name] of ROWS) {
      // Such a test passes only while the row is wrong. Once the row holds, the test fails, until
      // its name is taken out of the faults.
      const testOf = faults.includes(name) ? test.fails : test;
      testOf(name, () => {
        const outcome = outcomes.get(run)?.find((one) => one.name === name);
        if (!outcome) throw new Error("the run has no such row");
        check(outcome);
      });
    }
  });
}
