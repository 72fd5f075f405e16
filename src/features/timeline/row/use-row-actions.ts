/*
 * Binds what a reader can do with a message to one timeline: the actions close over its key, the
 * core and the toasts, so a row passes little more than an item or event id. `useRowActions` keeps
 * one record per timeline and set of dependencies, and has the quick reactions read whenever a new
 * record comes. Changes to the timeline and reads of long text go through `run`, which turns a
 * rejection into a log line and a toast. Copying, saving and opening links go to shared helpers
 * that get the same system and toast. Only `longText` hands back a promise; nobody can wait for
 * the others.
 */
import { useEffect, useMemo } from "react";
import { saveFile } from "../../../common/controls/files/file-handling.ts";
import { openLink } from "../../../common/controls/links/open-link.ts";
import { copyOrSay } from "../../../common/controls/menus/clipboard-copy.ts";
import type { FollowLink } from "../../../common/controls/room-menus/room-requests.ts";
import { type ShowToast, useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { System } from "../../../common/core/system.ts";
import type { EventId, ItemId } from "../../../shared/core-port/identifiers.ts";
import type { LongText } from "../../../shared/core-port/messages.ts";
import { type LogFields, Logger } from "../../../shared/log.ts";
import { type TimelineKey, timelineKeyOf } from "../../../shared/timeline-key.ts";
import { QuickReactions } from "./quick-reactions.ts";

const logger = new Logger("features/timeline/row/use-row-actions");

/** What can be asked for the rows of one timeline. Each starts at once and tells the reader when it fails. */
export interface RowActions {
  readonly retrySend: (itemId: ItemId) => void;
  readonly cancelSend: (itemId: ItemId) => void;
  readonly quickReactions: QuickReactions;
  /** Adds the reader's reaction, or takes it away. */
  readonly react: (itemId: ItemId, reaction: string) => void;
  readonly deleteMessage: (itemId: ItemId) => void;
  /** The first portions of a message's text; nothing when they can't be had. */
  readonly longText: (itemId: ItemId, portions: number) => Promise<LongText | undefined>;
  /** Copies all of a message's text. */
  readonly copyText: (itemId: ItemId) => void;
  readonly copyLink: (eventId: EventId) => void;
  readonly copyId: (eventId: EventId) => void;
  readonly saveFile: (itemId: ItemId, name: string) => void;
  readonly openLink: (address: string) => void;
  /** Has the window fill the whole screen, or takes that back. */
  readonly setFullScreen: (on: boolean) => void;
}

export function useRowActions(core: Core, key: TimelineKey, system: System, followLink: FollowLink): RowActions {
  const toast = useToast();
  const { roomId, threadRootId } = key;
  // Depends on the two parts of the key and builds the key again from them, so a caller that
  // passes a fresh but equal key object still gets the same actions.
  const actions = useMemo(
    () => rowActions(core, timelineKeyOf(roomId, threadRootId), system, toast, followLink),
    [core, roomId, threadRootId, system, toast, followLink],
  );
  // Each record has its own `QuickReactions`, so a new record must be read for again.
  useEffect(() => actions.quickReactions.read(), [actions]);
  return actions;
}

export function rowActions(
  core: Core,
  key: TimelineKey,
  system: System,
  toast: ShowToast,
  followLink: FollowLink,
): RowActions {
  const { roomId } = key;
  const quickReactions = new QuickReactions(core, roomId);

  // Resolves with undefined when the action rejects, so callers that drop the promise with `void`
  // leave no unhandled rejection behind. A caller can't tell a failure from an action that
  // answered undefined.
  const run = async <Answer>(
    action: () => Promise<Answer>,
    failure: { readonly log: string; readonly fields: LogFields; readonly toast?: string },
  ): Promise<Answer | undefined> => {
    try {
      // The `await` matters: returned bare, the promise would reject outside this `try`, and
      // neither the log nor the toast would come.
      return await action();
    } catch (error) {
      logger.warn(failure.log, { ...failure.fields, error });
      if (failure.toast) toast({ kind: "Failure", text: failure.toast });
      return undefined;
    }
  };

  // Takes a text that is at hand, or a function that fetches it. Failures are told by `copyOrSay`
  // with the given sentence and don't pass through `run`.
  const copy = (text: string | (() => Promise<string>), failure: string): void =>
    void copyOrSay(system, toast, text, failure);

  return {
    quickReactions,
    retrySend: (itemId) =>
      void run(() => core.retrySend(key, itemId), {
        log: "a failed message could not be sent again",
        fields: { ...key, itemId },
        toast: "The message could not be sent again.",
      }),
    cancelSend: (itemId) =>
      void run(() => core.cancelSend(key, itemId), {
        log: "a failed message could not be removed",
        fields: { ...key, itemId },
        toast: "The message could not be removed.",
      }),
    react: (itemId, reaction) =>
      void run(
        async () => {
          // The quick reactions are read again only when the core answers with true. An answer of
          // false leaves them as they are, and so does a rejection, which goes on to `run`.
          if (await core.react(key, itemId, reaction)) quickReactions.read();
        },
        {
          log: "a reaction could not be changed",
          fields: { ...key, itemId },
          toast: "The reaction could not be changed.",
        },
      ),
    deleteMessage: (itemId) =>
      void run(() => core.deleteMessage(key, itemId), {
        log: "a message could not be deleted",
        fields: { ...key, itemId },
        toast: "The message could not be deleted.",
      }),
    longText: (itemId, portions) =>
      run(() => core.longText(key, itemId, portions), {
        log: "more of a long message could not be read",
        fields: { ...key, itemId },
        toast: "The rest of the message could not be loaded.",
      }),
    copyText: (itemId) => copy(() => core.wholeText(key, itemId), "The message's text could not be copied."),
    // Uses the room alone, without the thread root: the link names an event of the room, whichever
    // timeline shows it.
    copyLink: (eventId) => copy(() => core.messageLink(roomId, eventId), "The message's link could not be copied."),
    copyId: (eventId) => copy(eventId, "The message's ID could not be copied."),
    saveFile: (itemId, name) => void saveFile(system, toast, { kind: "TimelineRow", key, itemId }, name),
    openLink: (address) => void openLink(system, toast, followLink, roomId, address),
    setFullScreen: (on) => system.setFullScreen(on),
  };
}
