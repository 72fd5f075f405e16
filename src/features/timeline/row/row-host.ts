import type { CompletionSource } from "../../../common/controls/editor/completion-source.ts";
import type { MessageParts } from "../../../common/controls/messages/message-parts.ts";
import type { SenderActions } from "../../../common/controls/people/profile-host.ts";
import type { PictureSource } from "../../../common/controls/pictures/picture-source.ts";
import type { NameColouring } from "../../../common/controls/room-drawing.ts";
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { MessageDisplay } from "../../../shared/core-port/settings.ts";
import type { TimelineKind } from "../../../shared/timeline-key.ts";
import type { MessageActing } from "../acting/use-message-acting.ts";
import type { EditBoxCore } from "../editing/edit-box.tsx";
import type { LinksHost } from "../link-card/links-host.ts";
import type { PointedRow } from "../list/pointed-row.ts";
import type { RowPlayers } from "../players/playback-store.ts";
import type { PollHost } from "../polls/use-poll-host.ts";
import type { TimelineExits } from "../use-timeline-exits.ts";
import type { RowMarkStore } from "./row-marks.ts";
import type { RowActions } from "./use-row-actions.ts";

/** What the box needs in which a message is edited. */
interface EditHost {
  readonly save: (item: MessageItem, markdown: string) => void;
  readonly cancel: () => void;
  readonly keep: (opened: number, markdown: string) => void;
  readonly core: EditBoxCore;
  readonly complete: CompletionSource;
}

/**
 * What all rows of a list share. Another record draws every row anew: what concerns one row at a time, such as the
 * keyboard's focus, is in the marks, of which each row reads its own.
 */
export interface RowHost {
  readonly timeline: TimelineKind;
  readonly display: MessageDisplay;
  readonly parts: MessageParts;
  readonly colouring: NameColouring;
  readonly pictures: PictureSource;
  readonly players: RowPlayers;
  readonly links: LinksHost;
  readonly polls: PollHost;
  readonly senders: SenderActions;
  readonly actions: RowActions;
  readonly acting: MessageActing;
  readonly editing: EditHost;
  readonly marks: RowMarkStore;
  readonly pointed: PointedRow;
  readonly jump: (eventId: EventId) => void;
  /** To be called before a row grows below what its reader is at: the list stays there, also at its end. */
  readonly readOn: () => void;
  readonly exits: TimelineExits;
}
