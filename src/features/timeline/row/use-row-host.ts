/*
 * Builds the one `RowHost` record with which the rows of a list are drawn. The hooks run in the
 * order in which they need each other: the actions first, then the pictures and link cards with
 * the action that opens links, then previews with those pictures, then the questions about
 * deleting and pinning with those previews. Acting on a message comes last and joins them with
 * editing and polls. The day, the spoiler reveals and the open edit are returned beside the host,
 * so they are not themselves a reason to build it anew.
 */
import { useMemo, useState } from "react";
import { completionSource } from "../../../common/controls/editor/completion-source.ts";
import { previewsOf } from "../../../common/controls/messages/message-preview.tsx";
import { type SpoilerReveals, useSpoilerReveals } from "../../../common/controls/messages/spoiler-reveals.ts";
import { usePinQuestions } from "../../../common/controls/messages/use-pin-questions.ts";
import type { SenderActions } from "../../../common/controls/people/profile-host.ts";
import type { PictureSource } from "../../../common/controls/pictures/picture-source.ts";
import { nameColouringIn } from "../../../common/controls/room-drawing.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { PageStores } from "../../../common/core/page-stores.ts";
import type { System } from "../../../common/core/system.ts";
import type { EditingState } from "../../../common/core/timeline/edit-store.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { type TimelineKey, timelineKindOf } from "../../../shared/timeline-key.ts";
import type { RoomOffering } from "../acting/message-offers.ts";
import { useDeleteQuestion } from "../acting/use-delete-question.ts";
import { useMessageActing } from "../acting/use-message-acting.ts";
import { useMessageEditing } from "../editing/use-message-editing.ts";
import type { LinksHost } from "../link-card/links-host.ts";
import { PointedRow } from "../list/pointed-row.ts";
import type { ReaderPlace } from "../list/use-reader-place.ts";
import type { PlaybackStore } from "../players/playback-store.ts";
import { usePollHost } from "../polls/use-poll-host.ts";
import type { MessageLook } from "../timeline-reads.ts";
import type { TimelineExits } from "../use-timeline-exits.ts";
import { useToday } from "../use-today.ts";
import type { RowHost } from "./row-host.ts";
import { RowMarkStore } from "./row-marks.ts";
import { useRowActions } from "./use-row-actions.ts";

/** What the rows of a list need from outside it. */
export interface RowHostInputs {
  readonly core: Core;
  readonly timelineKey: TimelineKey;
  /**
   * Undefined when no summary is at hand. `useRowHost` takes nothing but the colouring of names
   * from it.
   */
  readonly room: RoomSummary | undefined;
  /** The space in which the room is shown. */
  readonly spaceId: SpaceId | undefined;
  readonly stores: PageStores;
  /**
   * Gives the present moment in milliseconds since the epoch; `useToday` puts it into a `Date`.
   */
  readonly clock: () => number;
  readonly playback: PlaybackStore;
  readonly system: System;
  readonly senders: SenderActions;
  readonly look: MessageLook;
  readonly offering: RoomOffering;
  readonly exits: TimelineExits;
}

/** What rows are drawn with: what all of them share, and what draws only some of them anew. */
interface HostedRows {
  readonly host: RowHost;
  /**
   * Midnight of the present day in local time, in milliseconds. It changes with the day and not
   * with every tick, so rows that take it aren't drawn anew all the time.
   */
  readonly today: number;
  readonly reveals: SpoilerReveals;
  /** The edit that is open in this list. */
  readonly edit: EditingState | undefined;
}

/** Makes everything that the reader can do with the rows of one list. */
export function useRowHost(inputs: RowHostInputs, rows: readonly MessageItem[], place: ReaderPlace): HostedRows {
  const { core, timelineKey, spaceId, stores, clock, playback, system, senders, look, offering, exits } = inputs;
  const { scrolling, jump } = place;
  const today = useToday(clock);
  const reveals = useSpoilerReveals(look.revealsSpoilers);
  // State without a setter: the store is made once and stays the same as long as the list stands.
  // `PointedRow` on the next line must get this same store, as the host gives both to the rows.
  const [marks] = useState(() => new RowMarkStore());
  const [pointed] = useState(() => new PointedRow(marks));
  const actions = useRowActions(core, timelineKey, system, exits.followLink);
  const { pictures, links } = useRowPictures(core, timelineKey, stores, actions.openLink);

  // Called on every render without a memo, so the hooks below can't count on this function staying
  // the same. `nowMs` gets the start of the day, not the exact moment.
  const previewOf = previewsOf({ nowMs: today, reveals, system, pictures });
  const confirmDelete = useDeleteQuestion(actions, previewOf);
  const pinning = usePinQuestions(core, timelineKey.roomId, previewOf);
  const polls = usePollHost(core, timelineKey, clock, rows);
  const editing = useMessageEditing({
    edits: stores.edits,
    timelineKey,
    rows,
    list: place.list,
    scrolling,
    confirmDelete,
    toComposer: exits.toComposer,
  });
  const acting = useMessageActing({
    actions,
    marks,
    room: offering,
    // The reply is stored before the focus moves, so it is already there when the message box is
    // reached. `toComposer` gets no text here and is asked for the focus alone.
    reply: ({ itemId, senderName, isOwn }) => {
      stores.replies.set({ ...timelineKey, itemId, senderName, own: isOwn });
      exits.toComposer();
    },
    edit: editing.actions.start,
    // A thread is named by the event at its root, so an item that has no event id opens nothing.
    createThread: ({ eventId }) => {
      if (eventId !== undefined) exits.openThread(eventId);
    },
    endPoll: polls.end,
    ...pinning,
    confirmDelete,
  });

  // Worked out before the memo, so that the host depends on the colouring and not on the whole
  // room: a new summary with the same colouring leaves the host as it was.
  const colouring = nameColouringIn(inputs.room);
  // Taken apart because `useMessageLook` returns a new record on every render. With `look` itself
  // among the dependencies, the memo below would never hold.
  const { display, parts } = look;
  // `TimelineRow` is memoized and gets the host as a prop, so a new host draws the rows anew.
  // Whatever the function reads has to be in the list of dependencies, or rows go on with an old
  // value; whatever is in the list should keep its identity between renders, or the memo is lost.
  const host = useMemo(
    (): RowHost => ({
      timeline: timelineKindOf(timelineKey),
      display,
      parts,
      colouring,
      pictures,
      players: { playback, timelineKey },
      links,
      polls,
      senders,
      actions,
      acting,
      editing: { ...editing.actions, core, complete: completionSource(core, timelineKey, spaceId) },
      marks,
      pointed,
      jump,
      readOn: scrolling.readOn,
      exits,
    }),
    [
      timelineKey,
      display,
      parts,
      colouring,
      pictures,
      playback,
      links,
      polls,
      senders,
      actions,
      acting,
      editing.actions,
      core,
      spaceId,
      marks,
      pointed,
      jump,
      scrolling,
      exits,
    ],
  );
  return { host, today, reveals, edit: editing.open };
}

/** The pictures of a timeline's messages, and what its link cards need, with the pictures of the linked pages. */
function useRowPictures(
  core: Core,
  timelineKey: TimelineKey,
  { timelinePictures }: PageStores,
  open: LinksHost["open"],
): { readonly pictures: PictureSource; readonly links: LinksHost } {
  // One memo for both records, as they share their dependencies. `open` has to be stable, which it
  // is while the row actions stay the same.
  return useMemo(
    () => ({
      pictures: (itemId, width, height) => timelinePictures.picture(timelineKey, itemId, width, height),
      links: {
        core,
        timelineKey,
        // Link pictures are asked for by item and link, since a message can hold several links.
        // The size comes as a record here and as two numbers for the message's own pictures.
        pictureOf: (itemId, link, { width, height }) =>
          timelinePictures.linkPicture(timelineKey, itemId, link, width, height),
        open,
      },
    }),
    [core, timelineKey, timelinePictures, open],
  );
}
