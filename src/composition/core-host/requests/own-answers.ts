/*
 * Supplies the answers that the core host directs itself, where calling a core operation of the
 * same name would not do. `ownAnswers` returns one object of functions, each passing its request
 * on to the account, to one of the holders or to a shared look function. The holders keep what is
 * open between requests; nothing is stored here.
 */
import type { CoreSession } from "../../../matrix-core/interface.ts";
import type { PollDuration } from "../../../shared/core-port/composing.ts";
import type { REQUESTS, RequestAnswer, RequestArgs, RequestName } from "../../../shared/core-port/requests.ts";
import { defaultLookSettings, lookMarks } from "../../../shared/look/look-settings.ts";
import { lookSheet } from "../../../shared/look/look-sheet.ts";
import type { SessionHolder } from "../account/session-holder.ts";
import type { IdentityResetHolder } from "../encryption/identity-reset-holder.ts";
import type { StreamHolders } from "../streams/session-streams.ts";

export interface Holders extends StreamHolders {
  readonly resets: IdentityResetHolder;
}

/**
 * An entry may answer directly or by a promise, since its caller returns either from an async
 * function.
 */
type Answered<Name extends RequestName> = RequestAnswer<Name> | Promise<RequestAnswer<Name>>;

/** Code for exactly those requests that the core host does not hand on by name. */
type OwnAnswers = {
  /**
   * Names mapped to `never` drop out, which leaves the requests whose route is exactly "core
   * host". The type follows the table, so a route added there without an entry below does not
   * compile.
   */
  readonly [Name in RequestName as (typeof REQUESTS)[Name] extends "core host" ? Name : never]: (
    ...args: RequestArgs<Name>
  ) => Answered<Name>;
} & {
  /**
   * These take the session ahead of the page's arguments, so the caller must have one before it
   * can call them.
   */
  readonly [Name in RequestName as (typeof REQUESTS)[Name] extends "core host, in session" ? Name : never]: (
    session: CoreSession,
    ...args: RequestArgs<Name>
  ) => Answered<Name>;
};

const HOUR_MS = 3_600_000;
/**
 * The Record type demands an entry for each PollDuration; FourHours gives 4 × 3,600,000 =
 * 14,400,000 ms.
 */
const DURATION_MS: Readonly<Record<PollDuration, number>> = {
  OneHour: HOUR_MS,
  FourHours: 4 * HOUR_MS,
  EightHours: 8 * HOUR_MS,
  TwentyFourHours: 24 * HOUR_MS,
  ThreeDays: 72 * HOUR_MS,
  OneWeek: 168 * HOUR_MS,
};

export function ownAnswers(account: SessionHolder, holders: Holders): OwnAnswers {
  const { timelines, listings, verifications, resets } = holders;
  return {
    signInWay: (homeserver) => account.signInWay(homeserver),
    signInWithBrowser: (homeserver) => account.signInWithBrowser(homeserver),
    signInWithPassword: (homeserver, user, password) => account.signInWithPassword(homeserver, user, password),
    cancelSignIn: () => account.cancelSignIn(),
    resumeWithPassword: (password) => account.resumeWithPassword(password),
    resumeWithBrowser: () => account.resumeWithBrowser(),
    signOut: () => account.signOut(),
    reopenAccount: () => account.reopen(),
    leaveAccount: () => account.leave(),

    lookMarks,
    defaultLookSettings,
    lookSheet,

    startPoll: async (key, { question, answers, allowsMultiple, duration }) =>
      (await timelines.timeline(key)).startPoll(question, answers, allowsMultiple, DURATION_MS[duration]),

    sendMarkdown: async (key, markdown, reply) => (await timelines.composer(key)).send(markdown, reply),
    // Unlike its neighbours this goes through `inTimeline` with the session, and takes the
    // composer from the timeline handed to the callback.
    sendFiles: (key, files, caption, reply) =>
      timelines.inTimeline(account.signedInSession(), key, (timeline) =>
        timeline.composer().sendFiles(files, caption, reply),
      ),
    // The core's names differ here (`retry`, then `cancel`, `edit` and `complete`), so these can't
    // be routed by name.
    retrySend: async (key, itemId) => (await timelines.composer(key)).retry(itemId),
    cancelSend: async (key, itemId) => (await timelines.composer(key)).cancel(itemId),
    editMessage: async (key, itemId, markdown, from) => (await timelines.composer(key)).edit(itemId, markdown, from),
    setTyping: (key, on) => timelines.setTyping(key, on),
    completions: async (key, list, query, spaceId) => (await timelines.composer(key)).complete(list, query, spaceId),

    startIdentityReset: (session) => resets.start(session),
    finishIdentityReset: (password) => resets.finish(password),
    cancelIdentityReset: () => resets.cancel(),
    confirmVerification: () => verifications.confirm(),
    declineVerification: () => verifications.decline(),

    loadMoreThreads: (roomId) => listings.loadMoreThreads(roomId),
    openRoomFiles: (session, roomId) => listings.openFiles(session, roomId),
    // `files` throws when the open listing is of another room, so a late request can't page
    // through the wrong one.
    loadMoreRoomFiles: (roomId) => listings.files(roomId).loadMore(),
    roomFilePicture: (roomId, eventId, width, height) => listings.files(roomId).picture(eventId, width, height),
    closeRoomFiles: (roomId) => listings.closeFiles(roomId),
  };
}
