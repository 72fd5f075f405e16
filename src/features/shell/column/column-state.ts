import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { MessageLine } from "../../../shared/core-port/messages.ts";
import type { SearchQuery } from "../../../shared/core-port/reading.ts";
import { sameTimeline, type TimelineKey } from "../../../shared/timeline-key.ts";
import type { ModViewTarget } from "../../moderation/mod-view-column.tsx";
import type { SearchOrigin } from "../../search/search-origin.ts";

/**
 * What the column beside the open room shows. Two toggles, for the whole workspace, say whether the room's standing
 * panel is wanted. A narrow room has toggles of its own: its standing panel lies over the messages, and only for as long
 * as the reader wants it in that room. A panel that the reader takes for one room stands in its place. Every change is a
 * function from the old record to the new one, and gives back the very record where nothing changes, so that nothing is
 * drawn for it.
 *
 * Another panel is another kind of `TakenPanel`, which `room/room-side.tsx` draws under a `PanelHeading`.
 */
export interface ColumnState {
  readonly toggles: Readonly<Record<RoomWidth, Readonly<Record<ColumnToggle, boolean>>>>;
  readonly taken?: TakenPanel;
  /** What comes back when the thread over it is closed. */
  readonly hiddenPanel?: TakenList;
  /** The hidden panel gave way to a message instead: its own field or button alone brings it back. */
  readonly isAside?: true;
}

/** Whether a room has the width for its messages and a standing panel beside them. */
export type RoomWidth = "Wide" | "Narrow";

/** The standing panel: the partner's profile where nobody else reads along, the member list in every other room. */
export type ColumnToggle = "Profile" | "MemberList";

export interface TakenThread {
  readonly kind: "Thread";
  readonly key: Required<TimelineKey>;
  /** The thread's first message, where the opener had it. */
  readonly root?: MessageLine;
}

export interface TakenSearch {
  readonly kind: "Search";
  /** Where the results stand. A jump to a result takes them along to its room. */
  readonly roomId: RoomId;
  readonly origin: SearchOrigin;
  readonly query: SearchQuery;
}

interface TakenFiles {
  readonly kind: "Files";
  readonly roomId: RoomId;
}

/** What leads to messages, and waits where its reader left it while they look at one. */
type TakenList = TakenSearch | TakenFiles;

export type TakenPanel = TakenThread | TakenList | { readonly kind: "ModView"; readonly target: ModViewTarget };

type ColumnPanel = TakenPanel["kind"] | ColumnToggle;

const NONE_WANTED = { Profile: false, MemberList: false };

export const COLUMN_AT_START: ColumnState = {
  toggles: { Wide: { Profile: true, MemberList: true }, Narrow: NONE_WANTED },
};

function roomOfPanel(panel: TakenPanel): RoomId {
  if (panel.kind === "Thread") return panel.key.roomId;
  return panel.kind === "ModView" ? panel.target.roomId : panel.roomId;
}

type Readers = Pick<RoomSummary, "partnerId" | "memberCount">;

export function columnToggleOf(room: Readers | undefined): ColumnToggle {
  return room?.partnerId === undefined || room.memberCount > 2 ? "MemberList" : "Profile";
}

/** The panel taken in the room, if any. */
export function takenIn({ taken }: ColumnState, roomId: RoomId): TakenPanel | undefined {
  return taken && roomOfPanel(taken) === roomId ? taken : undefined;
}

/** The panel that the column shows beside the room. */
export function columnPanelOf(
  room: Readers | undefined,
  state: ColumnState,
  roomId: RoomId,
  width: RoomWidth,
): ColumnPanel | undefined {
  const toggle = columnToggleOf(room);
  return takenIn(state, roomId)?.kind ?? (state.toggles[width][toggle] ? toggle : undefined);
}

export function toggleShownOn(
  room: Readers | undefined,
  state: ColumnState,
  roomId: RoomId,
  width: RoomWidth,
): boolean {
  return !takenIn(state, roomId) && state.toggles[width][columnToggleOf(room)];
}

export const isList = (panel: TakenPanel | undefined): panel is TakenList =>
  panel?.kind === "Search" || panel?.kind === "Files";

/** Whether the room's files are shown or wait. */
export const holdsFiles = ({ taken, hiddenPanel }: ColumnState, roomId: RoomId): boolean =>
  [taken, hiddenPanel].some((panel) => panel?.kind === "Files" && panel.roomId === roomId);

export function filesShownOn(state: ColumnState, roomId: RoomId): boolean {
  return takenIn(state, roomId)?.kind === "Files";
}

/**
 * Whether a taken panel takes the conversation's place: each does in a narrow room, and a thread also in a wide one
 * where the reader wants it so. Until that setting is known a thread stands beside the conversation.
 */
export function fillsContent(taken: TakenPanel | undefined, splitView: boolean | undefined, width: RoomWidth): boolean {
  return taken !== undefined && (width === "Narrow" || (taken.kind === "Thread" && splitView === false));
}

/** The search whose results the column shows or keeps. */
export function heldSearch({ taken, hiddenPanel }: ColumnState): TakenSearch | undefined {
  return [taken, hiddenPanel].find((panel) => panel?.kind === "Search");
}

export function holdsResults(state: ColumnState): boolean {
  return heldSearch(state) !== undefined;
}

/** The open room and the column, at one moment. */
export interface ColumnMoment {
  readonly roomId: RoomId | undefined;
  readonly column: ColumnState;
}

/** Whether the header's search field has lost what it stood for: its results are gone, or the room is another. */
export function emptiesFieldBetween(before: ColumnMoment, after: ColumnMoment): boolean {
  return !holdsResults(after.column) && (holdsResults(before.column) || before.roomId !== after.roomId);
}

/** Pressed over a taken panel, a toggle brings the standing panel back; else it turns it on and off. */
export function turnedToggle(state: ColumnState, toggle: ColumnToggle, roomId: RoomId, width: RoomWidth): ColumnState {
  const isTaken = takenIn(state, roomId) !== undefined;
  const before = state.toggles[width];
  const toggles = { ...state.toggles, [width]: { ...before, [toggle]: isTaken || !before[toggle] } };
  return isTaken ? { toggles } : { ...state, toggles };
}

export function turnedFiles(state: ColumnState, roomId: RoomId): ColumnState {
  if (filesShownOn(state, roomId)) return withoutPanel(state, "Files");
  return { toggles: state.toggles, taken: { kind: "Files", roomId } };
}

/**
 * Results and files of the thread's room are kept behind it: they may have led there. A thread that is open already is taken
 * anew: whoever asks for it again wants to go on there.
 */
export function withThread(state: ColumnState, key: Required<TimelineKey>, root?: MessageLine): ColumnState {
  const { toggles, taken } = state;
  if (taken?.kind === "Thread" && sameTimeline(taken.key, key)) return { ...state, taken: { ...taken } };
  const behind = isList(taken) ? { hiddenPanel: taken } : state;
  return {
    ...(behind.hiddenPanel?.roomId === key.roomId && behind),
    toggles,
    taken: { kind: "Thread", key, ...(root && { root }) },
  };
}

export function withSearch({ toggles }: ColumnState, origin: SearchOrigin, query: SearchQuery): ColumnState {
  return { toggles, taken: { kind: "Search", roomId: origin.room.roomId, origin, query } };
}

export function withModView({ toggles }: ColumnState, target: ModViewTarget): ColumnState {
  return { toggles, taken: { kind: "ModView", target } };
}

/** Lets a panel give way to the conversation that it covers. Results and files are kept for those who come back. */
export function withPanelAside(state: ColumnState): ColumnState {
  const { toggles, taken } = state;
  if (!taken) return { ...state, toggles: { ...toggles, Narrow: NONE_WANTED } };
  const hiddenPanel = isList(taken) ? taken : state.hiddenPanel;
  return hiddenPanel ? { toggles, hiddenPanel, isAside: true } : { toggles };
}

/** Brings back the results that gave way to a message to which they led. */
export function withResultsBack(state: ColumnState): ColumnState {
  const { toggles, taken, hiddenPanel } = state;
  return taken || hiddenPanel?.kind !== "Search" ? state : { toggles, taken: hiddenPanel };
}

/** Closes the panel if it is there, or kept behind a thread. */
export function withoutPanel(state: ColumnState, kind: TakenPanel["kind"]): ColumnState {
  const { toggles, taken, hiddenPanel, isAside } = state;
  if (taken?.kind !== kind) return hiddenPanel?.kind === kind ? { toggles, ...(taken && { taken }) } : state;
  if (!hiddenPanel) return { toggles };
  return isAside ? { toggles, hiddenPanel, isAside } : { toggles, taken: hiddenPanel };
}

/** How another room came to be shown: by a jump to one of the search results, or in any other way. */
type RoomChangeWay = "ResultJump" | "Other";

/** The column once the room is shown. What was taken for another room goes, but results follow a jump into them. */
export function inRoom(state: ColumnState, roomId: RoomId | undefined, way: RoomChangeWay): ColumnState {
  const { taken, hiddenPanel } = state;
  const held = taken ?? hiddenPanel;
  const toggles = { ...state.toggles, Narrow: NONE_WANTED };
  const liesOver = Object.values(state.toggles.Narrow).includes(true);
  if (!held || roomOfPanel(held) === roomId) return liesOver ? { ...state, toggles } : state;
  if (way === "ResultJump" && taken?.kind === "Search" && roomId !== undefined) {
    return { toggles, taken: { ...taken, roomId } };
  }
  return { toggles };
}
