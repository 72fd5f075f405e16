/*
 * Lays out the strip over a room in two steps: `buttonsOf` decides which buttons the room has,
 * then `headerWidths` shares the measured row among title, topic, buttons and search field. The
 * measures come from `useHeaderRow`, whose refs sit on the row and the title, so a first render
 * without a reading comes before the fitted one. Groups take a way round through `GroupHeader`,
 * which reads the reader's rights and hands them to the same `HeaderBar`.
 */
import type { CSSProperties, ReactNode } from "react";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import type { RoomDrawing } from "../../../common/controls/room-drawing.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { type ReadOf, useRoomCapabilities } from "../../../common/controls/room-menus/room-rights.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { RoomRights } from "../../../shared/core-port/rooms.ts";
import type { ColumnToggle } from "../column/column-state.ts";
import { type HeaderButtonKind, headerWidths } from "./fitting.ts";
import styles from "./header-bar.module.css";
import {
  AddToDm,
  addToDmOf,
  FilesButton,
  HeaderToggle,
  NotificationBell,
  type PanelToggle,
} from "./header-buttons.tsx";
import { RoomTitle } from "./room-title.tsx";
import { useHeaderRow } from "./use-header-row.ts";

/** The controls that other features make for the header. */
export interface HeaderSlots {
  /**
   * If this is empty, no width is set aside for the field, and the topic can have it.
   */
  readonly search: ReactNode;
  /**
   * Called with the room on each render of the bar; what it returns is put in a cell whose width
   * the bar sets.
   */
  readonly threads: (room: RoomSummary) => ReactNode;
  readonly pins: (room: RoomSummary) => ReactNode;
}

interface ChannelHeaderProps {
  readonly core: Core;
  /** None while the lists do not hold the room. */
  readonly room: RoomSummary | undefined;
  readonly drawing?: RoomDrawing;
  readonly slots: HeaderSlots;
  readonly requests: RoomRequests;
  readonly toggle: PanelToggle & { readonly kind: ColumnToggle };
  readonly files: PanelToggle;
}

interface HeaderBarProps extends ChannelHeaderProps {
  /** The reader's rights in a group conversation; none for every other room. */
  readonly groupRights?: ReadOf<RoomRights>;
}

/** The strip over the open room: its title and topic, its buttons and the search. */
export function ChannelHeader(props: ChannelHeaderProps) {
  const { room } = props;
  // Rights are read for groups alone, and a hook can't be called under a condition, so that call
  // has a component of its own. The key mounts it afresh for another group, so no state of the
  // last one carries over.
  return room?.isGroupDm ? <GroupHeader key={room.roomId} {...props} roomId={room.roomId} /> : <HeaderBar {...props} />;
}

function GroupHeader({ roomId, ...props }: ChannelHeaderProps & { readonly roomId: string }) {
  return <HeaderBar {...props} groupRights={useRoomCapabilities(props.core, roomId)} />;
}

interface HeaderButton {
  /**
   * Lets React keep a control's state when a button before it, such as Files, comes or goes and
   * the places shift.
   */
  readonly key: string;
  readonly kind: HeaderButtonKind;
  readonly control: ReactNode;
}

/**
 * Lists the buttons from left to right. The order matters twice: it is the order on screen, and
 * `headerWidths` answers by place in this list.
 */
function buttonsOf({
  core,
  room,
  slots,
  requests,
  toggle,
  files,
  groupRights,
}: HeaderBarProps): readonly HeaderButton[] {
  // Undefined for a channel, and for a group until its rights are read. The button then joins
  // later and the row is shared out again.
  const addKind = room && addToDmOf(room, groupRights);
  // Direct conversations have no bell. The bell is also keyed by the room, so one room's open menu
  // does not stay for the next.
  const ofRoom: readonly (HeaderButton | false | undefined)[] = room
    ? [
        { key: "threads", kind: "Button", control: slots.threads(room) },
        !room.isDm && {
          key: "bell",
          kind: "Button",
          control: <NotificationBell key={room.roomId} core={core} room={room} />,
        },
        { key: "pins", kind: "Button", control: slots.pins(room) },
        addKind && {
          key: "add",
          kind: "Button",
          control: <AddToDm room={room} kind={addKind} requests={requests} />,
        },
        { key: "files", kind: "Files", control: <FilesButton files={files} /> },
      ]
    : [];
  // Outside the room's list, so it is there even while no room is known.
  const standing = { key: "toggle", kind: "Button" as const, control: <HeaderToggle toggle={toggle} /> };
  // Conditions that don't hold leave `false` or `undefined` in the list. They must go before the
  // widths are asked for, or they would count as buttons.
  return [...ofRoom, standing].filter((button): button is HeaderButton => Boolean(button));
}

/** The least width of the topic's line, which its style holds. In less there is no topic. */
const LEAST_TOPIC = 72;

/** What the row has no room to say of a room: its topic, with the name that it belongs to, or the end of its name. */
function unsaidOf({ displayName, topic }: RoomSummary, isNameCut: boolean, topicWidth: number): string | undefined {
  // In a row of 650 whose other parts need 606 the topic gets 44, less than 72, so the title has
  // to tell it. This comes first because the text holds the full name anyway.
  if (topic && topicWidth < LEAST_TOPIC) return `${displayName}\n${topic}`;
  // A title is cut only when the topic's width is already 0, so this name alone is for rooms
  // without a topic.
  return isNameCut ? displayName : undefined;
}

const wide = (width: number): CSSProperties => ({ width: `${width}px` });

function HeaderBar(props: HeaderBarProps) {
  const { room, drawing, slots, requests, groupRights } = props;
  const { reading, row, title } = useHeaderRow();
  const buttons = buttonsOf(props);
  const ownTitle = room ? (reading?.title ?? 0) : 0;
  // Until the row is measured it counts as endless, so no part gives way: buttons start at 40 and
  // the field at 244. A finite guess could take parts out for a moment.
  const widths = headerWidths(reading?.row ?? Number.POSITIVE_INFINITY, {
    title: ownTitle,
    buttons: buttons.map(({ kind }) => kind),
    field: Boolean(room && slots.search),
  });
  // A title of 150 that gets 56 is cut and has its width set. Otherwise no width is set and the
  // text takes its own.
  const isTitleCut = widths.title < ownTitle;
  return (
    <header className={styles.bar}>
      <div ref={row} className={styles.row}>
        {room && (
          <div
            key={`${room.roomId} ${room.displayName}`}
            ref={title}
            style={isTitleCut ? wide(widths.title) : undefined}
            className={styles.title}
          >
            <RoomTitle
              {...{ room, drawing, groupRights, requests }}
              unsaid={unsaidOf(room, isTitleCut, widths.topic)}
            />
          </div>
        )}
        <div className={styles.topicArea}>
          {room?.topic && (
            <div className={styles.topicLine}>
              <span className={styles.divider} />
              <Tooltip text={room.topic} placement="Above">
                <p className={styles.topic}>{room.topic}</p>
              </Tooltip>
            </div>
          )}
        </div>
        {buttons.map(({ key, control }, place) => {
          // None for a button that is taken out, which can happen to Files alone. Its whole cell
          // is left out, so it holds no space.
          const width = widths.buttons[place];
          return (
            width !== undefined && (
              <div key={key} style={wide(width)} className={styles.cell}>
                {control}
              </div>
            )
          );
        })}
        {widths.field !== undefined && (
          <div style={wide(widths.field)} className={styles.field}>
            {slots.search}
          </div>
        )}
      </div>
    </header>
  );
}
