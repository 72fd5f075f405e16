import type { MessageItem, MessageItemKind, PollEndInfo } from "../../shared/core-port/messages.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import { type OwnItem, plainItem, type Surrounding } from "./item-builder.ts";

/** An event of the open timeline in its place. Events that show nothing have no item, yet people read up to them. */
export interface Entry {
  readonly eventId: string;
  readonly time: number;
  /** Its place in the history, which stays as older and newer ones are loaded; none for what is on its way out. */
  readonly position?: number | undefined;
  readonly item: OwnItem | undefined;
  readonly pollEnd?: PollEndInfo | undefined;
  /** The poll that the event ends, known or not. */
  readonly endedPollId?: string | undefined;
}

export interface Layout {
  /** Oldest first. */
  readonly entries: readonly Entry[];
  /** The row that opens a room's history, when the entries reach back to it. */
  readonly startId: string | undefined;
  /** The hidden row that ends the list while the room goes on beyond a gap. */
  readonly gapId?: string | undefined;
  /** The line above the unread messages, and the event that was read last; none while that is not loaded. */
  readonly marker: { readonly itemId: string; readonly after: string | undefined } | undefined;
  /** Who has read up to an event and no further. */
  readonly readers: ReadonlyMap<string, readonly PersonFace[]>;
}

/** Messages that follow one another this closely stand as one group. */
const GROUP_MS = 7 * 60_000;
/** Of somebody who writes on and on, the name stands again over each so many messages, or none would be in view. */
const NAMED_EACH = 12;
/** Pictures that follow one another this closely are drawn as one mosaic. */
const MOSAIC_MS = 60_000;

/** A row names so many of its readers: thousands may have read a large room's last message, and few are drawn. */
const MOST_READERS = 10;

const completed = new WeakMap<OwnItem, MessageItem>();

const BLANK = plainItem("Hidden", "");

interface Row {
  readonly item: OwnItem;
  readonly position?: number | undefined;
  readonly readBy: PersonFace[];
  readonly ends: PollEndInfo[];
}

/**
 * The rows of a timeline. A row that is the same as at the last layout is the same record; the rows that stand for no
 * event are kept in `plainRows` for that.
 */
export function rowsOf(
  { entries, startId, gapId, marker, readers }: Layout,
  plainRows: Map<string, OwnItem>,
): readonly MessageItem[] {
  const rows: Row[] = [];
  const days = new Set<string>();
  let day = "";
  let markerDue = false;
  /** What belongs to an event that shows nothing goes to the message before it, or to the first one. */
  let message: Row | undefined;
  let early: Row | undefined;
  /** Who came or went since anything else happened. Of somebody who does so again and again the last line counts. */
  const passing = new Map<string | undefined, Row>();
  const passed = new Set<Row>();
  const addPlain = (kind: MessageItemKind, itemId: string, time?: number): void => {
    const known = plainRows.get(itemId);
    // In another time zone a day begins with another message.
    const isOfDay = known?.timestampMs === undefined || new Date(known.timestampMs).toDateString() === day;
    const item = known && isOfDay ? known : plainItem(kind, itemId, time);
    plainRows.set(itemId, item);
    rows.push({ item, readBy: [], ends: [] });
    passing.clear();
  };

  if (startId !== undefined) addPlain("TimelineStart", startId);
  for (const { eventId, time, position, item, pollEnd } of entries) {
    if (item) {
      const entryDay = new Date(time).toDateString();
      if (entryDay !== day) {
        day = entryDay;
        // The clocks of other servers may lead back to a day that was there before.
        addPlain("DateDivider", days.has(day) ? `day ${day} ${eventId}` : `day ${day}`, time);
        days.add(day);
      }
      if (markerDue && marker) addPlain("ReadMarker", marker.itemId);
      markerDue = false;
      const isSaid = isSameDeletion(rows.at(-1)?.item, item);
      const row: Row = { item, position, readBy: [], ends: [] };
      if (!isSaid) rows.push(row);
      if (item.system?.kind === "Joined" || item.system?.kind === "Left") {
        const earlier = passing.get(item.senderId);
        if (earlier) passed.add(earlier);
        passing.set(item.senderId, row);
      } else {
        passing.clear();
      }
      if (item.kind !== "System" && !isSaid) {
        row.readBy.push(...(early?.readBy ?? []));
        row.ends.push(...(early?.ends ?? []));
        early = undefined;
        message = row;
      }
    }
    const readBy = readers.get(eventId) ?? [];
    if (readBy.length > 0 || pollEnd) {
      if (!message) early ??= { item: BLANK, readBy: [], ends: [] };
      const place = message ?? early;
      place?.readBy.push(...readBy);
      if (pollEnd) place?.ends.push(pollEnd);
    }
    if (eventId === marker?.after) markerDue = true;
  }
  if (gapId !== undefined) addPlain("Hidden", gapId);

  let before: Row | undefined;
  /** How many messages of one person lie above without anything between them. */
  let run = 0;
  const shown = passed.size === 0 ? rows : rows.filter((row) => !passed.has(row));
  return shown.map((row) => {
    const { item, readBy, ends } = row;
    // The end of a poll stands between the two.
    const goesOn = before !== undefined && before.ends.length === 0 && isOneGroup(before.item, item);
    run = goesOn ? run + 1 : 0;
    // What is on its way out has no place yet, in which it would be named.
    const isNamedAgain = run >= NAMED_EACH && row.position !== undefined && blockOf(row) !== blockOf(before ?? row);
    const continuesGroup = goesOn && !isNamedAgain;
    const joinsMosaic = continuesGroup && ends.length === 0 && before !== undefined && isOneMosaic(before.item, item);
    before = row;
    const further = readBy.length - MOST_READERS;
    return complete(item, {
      continuesGroup,
      joinsMosaic,
      readBy: readBy.slice(0, MOST_READERS),
      ...(further > 0 && { furtherReaders: further }),
      pollEndLines: ends,
    });
  });
}

/** Whether the row above says already that somebody's messages are gone: a flood that was deleted is told in one line. */
const isSameDeletion = (above: OwnItem | undefined, item: OwnItem): boolean =>
  above?.kind === "Redacted" &&
  item.kind === "Redacted" &&
  above.senderId === item.senderId &&
  above.thread === undefined &&
  item.thread === undefined;

const blockOf = ({ position = 0 }: Row): number => Math.floor(position / NAMED_EACH);

function isOneGroup(before: OwnItem, item: OwnItem): boolean {
  return (
    item.senderId !== undefined &&
    before.senderId === item.senderId &&
    before.kind !== "System" &&
    item.kind !== "System" &&
    item.reply === undefined &&
    // The mark stands beside the sender's name.
    before.isInTheClear === item.isInTheClear &&
    (item.timestampMs ?? 0) - (before.timestampMs ?? 0) < GROUP_MS
  );
}

function isOneMosaic(before: OwnItem, item: OwnItem): boolean {
  return (
    before.media?.kind === "Image" &&
    item.media?.kind === "Image" &&
    // What has more to say than its picture does so in a row of its own.
    item.body === "" &&
    item.thread === undefined &&
    item.sendFailure === undefined &&
    before.sendFailure === undefined &&
    (item.timestampMs ?? 0) - (before.timestampMs ?? 0) < MOSAIC_MS
  );
}

function complete(item: OwnItem, surrounding: Pick<MessageItem, Surrounding>): MessageItem {
  const last = completed.get(item);
  if (
    last &&
    last.continuesGroup === surrounding.continuesGroup &&
    last.joinsMosaic === surrounding.joinsMosaic &&
    sameList(last.readBy, surrounding.readBy) &&
    last.furtherReaders === surrounding.furtherReaders &&
    sameList(last.pollEndLines, surrounding.pollEndLines)
  ) {
    return last;
  }
  const row = { ...item, ...surrounding };
  completed.set(item, row);
  return row;
}

function sameList<Value>(one: readonly Value[], other: readonly Value[]): boolean {
  return one.length === other.length && one.every((value, index) => value === other[index]);
}
