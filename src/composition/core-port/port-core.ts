/*
 * Builds the object the page works with out of a single MessagePort. One-off calls go out through
 * `directCalls`, while streams come back either as stores or to a follower. The kinds of stream
 * differ in what their end means: a session stream may end plainly, the account and closing
 * streams log any end, and the followers with an `ended` method are told. Stores made per id are
 * kept in maps, and the map of space trees changes with the signed-in user. In the returned object
 * the order counts, since later entries replace spread ones of the same name.
 */
import type { Core, KeptSpaceTree } from "../../common/core/core.ts";
import { withKeptParts } from "../../common/core/kept-parts.ts";
import type { OnPage } from "../../common/core/page-records.ts";
import { PresenceStore } from "../../common/core/presence-store.ts";
import { openReaderSettings } from "../../common/core/settings/reader-settings-stores.ts";
import { signedInUser } from "../../common/core/signed-in-user.ts";
import { ValueStore } from "../../common/core/value-store.ts";
import type { CoreError } from "../../shared/core-error.ts";
import type { Account, ClosingKind } from "../../shared/core-port/account.ts";
import type { VerificationStart } from "../../shared/core-port/encryption.ts";
import type { SpaceId } from "../../shared/core-port/identifiers.ts";
import type { StreamArgs, StreamItem, StreamName } from "../../shared/core-port/streams.ts";
import { Logger } from "../../shared/log.ts";
import { deletionErrorFrom } from "./deletion-error.ts";
import { directCalls } from "./direct-calls.ts";
import { gifRegionOf } from "./gif-region.ts";
import { oneAtATime, openFilesListing, openThreadListing } from "./listings.ts";
import { pageRecord } from "./page-record.ts";
import { PortClient } from "./port-client.ts";
import { endErrorOf, followSession, roomListStore, sessionStore, unreadStore } from "./stream-stores.ts";

const logger = new Logger("composition/core-port/port-core");

/**
 * The page's core over the core port. It lives as long as the page. `standIn` gives what stands in for the page at the next
 * start, to be kept when the app closes. Before that, `endInput` has the page take nothing more from its reader: the core
 * would not hear of it.
 */
export function openPortCore(
  port: MessagePort,
  standIn: () => string | undefined = () => undefined,
  endInput = (): void => undefined,
): Core {
  const client = new PortClient(port);
  const calls = directCalls(client);
  const settings = openReaderSettings(calls);
  // Catches its own failure, including one thrown by `standIn` itself, because a rejection here
  // would reject the whole closing step. Nothing is sent when there is nothing to keep.
  const keepStandIn = async (): Promise<void> => {
    try {
      const left = standIn();
      if (left !== undefined) await calls.keepStandIn(left);
    } catch (error) {
      logger.warn("what the window shows could not be kept", { error });
    }
  };
  // This array stays open: `beforeClosing` pushes onto it, and the closing step reads it only when
  // it runs, so writes added later are waited for too.
  const writes = [keepStandIn, settings.writesSettled];
  // Input ends before any write starts, so that nothing new comes in while the last writes are
  // gathered. The writes run side by side, and the first to reject rejects the whole step without
  // waiting for the others.
  client.finishWritesWith(async () => {
    endInput();
    await Promise.all(writes.map((write) => write()));
  });

  /** Follows a stream for a follower that is told of its end. */
  const follow = <Name extends StreamName>(
    stream: Name,
    args: StreamArgs<Name>,
    receive: (item: StreamItem<Name>) => void,
    ended: (error?: CoreError) => void,
  ): (() => void) =>
    client.subscribe(
      stream,
      args,
      (item) => receive(pageRecord(item) as StreamItem<Name>),
      (rejection) => ended(endErrorOf(rejection)),
    );
  /** A stream that lasts as long as the port, so that its end is never expected. */
  const portStore = <Name extends "account" | "closing", Value>(stream: Name, initial: Value) =>
    new ValueStore<StreamItem<Name> | Value>(initial, (receive) =>
      follow(stream, [] as unknown as StreamArgs<Name>, receive, (error) =>
        logger.error(`the ${stream} stream ended`, error && { error }),
      ),
    );
  // Serves both ways into a verification: `followVerification` hands it a start as given, and
  // `verifyPerson` builds one from a user id.
  const followStages: Core["followVerification"] = (start, follower) =>
    follow(
      "verification",
      [start],
      (stage) => follower.stage(stage),
      (error) => follower.ended(error),
    );

  // Reads as "Restoring" until the stream delivers its first account, so a reader of the snapshot
  // has to reckon with that state.
  const account = portStore<"account", Account>("account", { kind: "Restoring" });
  /** A space's tree as it was read last: whoever comes back to the space finds its list there. */
  const spaceTree = (spaceId: SpaceId): ValueStore<OnPage<KeptSpaceTree> | undefined> => {
    // The callback reads `store` itself, so it can run only once the constructor has returned,
    // that is when somebody follows the store.
    const store = new ValueStore<OnPage<KeptSpaceTree> | undefined>(undefined, (receive) => {
      // The tree held so far goes in along with the new one, so what is received is built from
      // both and not from the new tree alone.
      const leave = followSession(client, "spaceTree", [spaceId], (tree) =>
        receive(withKeptParts(store.snapshot(), tree)),
      );
      // Leaves the stream first, so that no fresh tree can arrive after the mark. The last tree
      // then stays in the store with `isOld` set, and a returning reader can tell it from a
      // current one. If no tree ever came, the store stays undefined.
      return () => {
        leave();
        const tree = store.snapshot();
        if (tree) receive({ ...tree, isOld: true });
      };
    });
    return store;
  };
  // These two belong together: the trees in the map are those read for this user, so both are
  // replaced in one step.
  let [reader, spaceTrees] = [signedInUser(account.snapshot()), kept(spaceTree)];

  // Read anew for each call, so a changed browser language counts from the next request on.
  const region = (): string => gifRegionOf(navigator.language);

  return {
    ...calls,
    ...settings,
    account,
    closing: portStore<"closing", ClosingKind | undefined>("closing", undefined),
    // Nothing takes a write out again, so one that is registered twice also runs twice.
    beforeClosing: (write) => writes.push(write),
    roomsByName: roomListStore(client, "roomsByName"),
    directMessages: roomListStore(client, "directMessages"),
    conversations: roomListStore(client, "conversations"),
    roomsByActivity: roomListStore(client, "roomsByActivity"),
    invitations: roomListStore(client, "invitations"),
    rail: sessionStore(client, "rail"),
    // The user is compared when a tree is asked for, not when the account changes. Say Ada's trees
    // are in the map and Ben signs in: the first call after that finds another user, starts an
    // empty map and makes a new store, so Ben is never handed Ada's list from here. Stores handed
    // out earlier stay with whoever holds them.
    spaceTree: (spaceId) => {
      const user = signedInUser(account.snapshot());
      if (user !== reader) [reader, spaceTrees] = [user, kept(spaceTree)];
      return spaceTrees(spaceId);
    },
    ownProfile: sessionStore(client, "ownProfile"),
    ownStatus: sessionStore(client, "ownStatus"),
    presence: new PresenceStore((receive) => followSession(client, "presence", [], receive)),
    encryptionNotice: sessionStore(client, "encryptionNotice"),
    recoveryStatus: sessionStore(client, "recoveryStatus"),
    recoveryStep: sessionStore(client, "recoveryStep"),
    inboxUnread: unreadStore(client),
    unreadTotal: sessionStore(client, "unreadTotal"),
    ignored: sessionStore(client, "ignored"),
    friends: sessionStore(client, "friends"),

    // The follower hears of the end too, with an error unless the stream ended plainly.
    // `aroundEventId` is passed on even when it is undefined.
    followTimeline: (key, follower, aroundEventId) =>
      follow(
        "timeline",
        [key, aroundEventId],
        (batch) => follower.rows(batch),
        (error) => follower.ended(error),
      ),
    // The listener gets items only. When this stream ends it is not told, and an end with a
    // rejection is just logged.
    followTyping: (roomId, listener) => followSession(client, "typing", [roomId], listener),
    followRoomUnread: (roomId, listener) => followSession(client, "roomUnread", [roomId], listener),
    followVerification: followStages,
    verifyPerson: (userId, follower) => followStages({ kind: "Person", userId } satisfies VerificationStart, follower),
    followIncomingRequests: (listener) => followSession(client, "incomingRequests", [], listener),
    followStatusRefusals: (listener) => followSession(client, "statusRefusals", [], listener),
    followMembers: (roomId, follower) =>
      follow(
        "members",
        [roomId],
        (groups) => follower.list(groups),
        (error) => follower.ended(error),
      ),

    roomPins: kept((roomId) => sessionStore(client, "roomPins", roomId)),
    followPinned: (roomId, follower) =>
      follow(
        "pinned",
        [roomId],
        (pinned) => follower.list(pinned),
        (error) => follower.ended(error),
      ),
    openThreadList: oneAtATime((roomId, follower) => openThreadListing(client, calls, roomId, follower)),
    followDeletions: (listener) => followSession(client, "deletions", [], listener),
    newFiles: kept((roomId) => sessionStore(client, "newFiles", roomId)),
    openRoomFiles: oneAtATime((roomId) => openFilesListing(calls, roomId)),

    // Replaces the direct call of the same name, so it has to stand below the spread of `calls`.
    // It goes through `calls` and therefore does not call itself.
    deleteChannel: async (roomId) => {
      try {
        // The `await` is needed: a promise returned as it is would reject outside this `try`, and
        // the error would not be translated.
        await calls.deleteChannel(roomId);
      } catch (error) {
        throw deletionErrorFrom(error);
      }
    },
    // The three gif calls fill in the region here, so callers pass only their text and page.
    gifCategories: () => calls.gifCategories(region()),
    gifTrending: (page) => calls.gifTrending(page, region()),
    gifSearch: (text, page) => calls.gifSearch(text, page, region()),
    accessibilityPreviewIds: { beans: "accessibility-preview-beans", link: "accessibility-preview-link" },
  };
}

/** Makes one store for each id, and gives the same one from then on. */
function kept<Id, Store>(make: (id: Id) => Store): (id: Id) => Store {
  // Entries are never removed, so a store lives as long as the function that `kept` returned. Ids
  // are matched as map keys: equal strings share a store, two equal objects would not.
  const stores = new Map<Id, Store>();
  return (id) => {
    const store = stores.get(id) ?? make(id);
    stores.set(id, store);
    return store;
  };
}
