/*
 * Draws a space as a keyboard list: its own rooms first, then each category with a heading that
 * folds. SpaceList holds what is folded, which menu is open and which row was pressed last;
 * ListedRooms draws one place, either the space itself or one category. The same room may stand in
 * several places, so focus keys carry the category in front of the room id, and ListedRooms adds
 * and removes that part. A press travels up through onPressed and onChoose, and openIn comes back
 * down to say which copy counts as open.
 */
import { useCallback, useMemo, useState } from "react";
import { useRovingFocus } from "../../../common/controls/focus/roving-focus.ts";
import { useKeptFocus } from "../../../common/controls/focus/use-kept-focus.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { useAddRoomsRight } from "../../../common/controls/room-menus/room-rights.ts";
import type { Core } from "../../../common/core/core.ts";
import type { OnPage } from "../../../common/core/page-records.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { JoinableRoom, SpaceCategory } from "../../../shared/core-port/rooms.ts";
import type { Inviting } from "../rows/room-row.tsx";
import { type ColumnContext, RoomRows, type RowContext } from "../rows/room-rows.tsx";
import { CategoryHeading } from "./category-heading.tsx";
import { CategoryMenu, type OpenCategoryMenu } from "./category-menu.tsx";
import { JoinableRow } from "./joinable-row.tsx";
import { useJoinableRows } from "./joining.ts";
import { headingKey, itemKeys, keyStart } from "./space-items.ts";

interface SpaceListProps {
  readonly core: Core;
  readonly opener: Pick<RoomOpener, "openMade" | "waitAgain">;
  readonly spaceId: SpaceId;
  readonly context: ColumnContext;
  /**
   * Takes the category that the new channel is meant for. Headings get it just when the reader may
   * add rooms.
   */
  readonly onCreateChannel: (categoryId: SpaceId) => void;
  readonly onInvite: RoomRequests["inviteToRoom"];
}

/** A space's rooms, the channels of it that can be joined, and its categories. Made anew for each space. */
export function SpaceList({ core, opener, spaceId, context, onCreateChannel, onInvite }: SpaceListProps) {
  // Can be undefined, in which case nothing is drawn; the hooks below have to cope with that, as
  // they run before the early return.
  const tree = useStore(core.spaceTree(spaceId));
  // Holds the folded categories, so all of them start open. The state lives in this component and
  // goes with it.
  const [collapsed, setCollapsed] = useState<ReadonlySet<SpaceId>>(() => new Set());
  const [menu, setMenu] = useState<OpenCategoryMenu>();
  // Rooms of folded categories are left out of the keys while their headings stay, so the focus
  // can't move to a row that isn't drawn.
  const roving = useRovingFocus(itemKeys(tree, collapsed));
  const keptFocus = useKeptFocus();
  const mayAddRooms = useAddRoomsRight(core, spaceId, tree);
  const { onJoin, joining } = useJoinableRows(core, opener, spaceId);
  // A set for quick lookups, empty while there is no tree. The memo keeps its identity, and that
  // of inviting below, so that rows aren't handed new props in each render.
  const editable = useMemo(() => new Set(tree?.editable), [tree?.editable]);
  const inviting = useMemo(() => ({ core, onInvite }), [core, onInvite]);
  // The row pressed last in this list. It stays undefined when the room was opened by other means,
  // and then the first place counts.
  const [pressed, setPressed] = useState<PressedRow>();
  if (!tree) return null;

  // A channel that stands in several places is open in one of them: where it was pressed, else in the first.
  const openRoomId = context.chosen?.roomId;
  // The visible places of the open room, from top to bottom, with undefined for the space itself.
  // Folded categories drop out, so a copy that can be seen is preferred.
  const holding = [{ rooms: tree.rooms, spaceId: undefined }, ...tree.categories]
    .filter((place) => place.rooms.some(({ roomId }) => roomId === openRoomId))
    .map((place) => place.spaceId)
    .filter((placeId) => placeId === undefined || !collapsed.has(placeId));
  // The last press counts while its room is still the open one and its place is still visible.
  // With neither a press nor an open room the two ids are equal as undefined, but holding is empty
  // then and the result is false.
  const isPressed = pressed?.roomId === openRoomId && holding.includes(pressed?.categoryId);
  // Say a room stands in the space itself and in category A, and was pressed in A: holding is
  // [undefined, A] and A is chosen. Once A is folded, holding is [undefined] and the space's own
  // row takes over. An empty holding gives undefined too, which marks nothing, as the space's own
  // rooms don't include the open one.
  const openIn = isPressed ? pressed?.categoryId : holding[0];

  const toggle = (categoryId: SpaceId): void => {
    // A copy is needed, since React skips the render when the state is the same set as before.
    const next = new Set(collapsed);
    // delete returns true when the category was folded, which opens it; otherwise it is added and
    // folds.
    if (!next.delete(categoryId)) next.add(categoryId);
    setCollapsed(next);
  };
  // What all places have in common. The name, the listing and the category are added for each.
  const listed = {
    context: { ...context, roving },
    openIn,
    onPressed: setPressed,
    editable,
    inviting,
    onJoin,
    joining,
  };
  return (
    <div ref={keptFocus} role="group" onKeyDown={roving.onKeyDown}>
      {tree.rooms.length + tree.joinable.length > 0 && (
        <ListedRooms {...listed} name={tree.space.displayName} listing={tree} />
      )}
      {tree.categories.map((category) => {
        const { spaceId: categoryId, displayName } = category;
        // Steers both the heading and whether the rooms below it are drawn, in line with the keys
        // that itemKeys leaves out.
        const isOpen = !collapsed.has(categoryId);
        return (
          <section key={categoryId} aria-label={displayName}>
            <CategoryHeading
              categoryId={categoryId}
              name={displayName}
              open={isOpen}
              onToggle={() => toggle(categoryId)}
              onMenu={(point) => setMenu({ category, anchor: { kind: "Point", ...point } })}
              onAdd={mayAddRooms ? onCreateChannel : undefined}
              tabStop={roving.stop === headingKey(categoryId)}
              onFocused={roving.focused}
            />
            {isOpen && <ListedRooms {...listed} name={displayName} categoryId={categoryId} listing={category} />}
          </section>
        );
      })}
      {menu && (
        <CategoryMenu
          key={menu.category.spaceId}
          core={core}
          spaceId={spaceId}
          open={menu}
          onCreateChannel={onCreateChannel}
          onClose={() => setMenu(undefined)}
        />
      )}
    </div>
  );
}

/** A channel's row in the space itself, or in one category. */
interface PressedRow {
  readonly roomId: RoomId;
  /**
   * Undefined means the space itself, not an unknown place.
   */
  readonly categoryId: SpaceId | undefined;
}

interface ListedRoomsProps {
  readonly name: string;
  /** Absent for the rooms of the space itself. */
  readonly categoryId?: SpaceId;
  readonly listing: Pick<OnPage<SpaceCategory>, "rooms" | "joinable">;
  readonly context: RowContext;
  /** The category in which the open room counts as open. */
  readonly openIn: SpaceId | undefined;
  /**
   * Receives the place along with the room, which onChoose doesn't carry.
   */
  readonly onPressed: (row: PressedRow) => void;
  readonly editable: ReadonlySet<RoomId>;
  readonly inviting: Inviting;
  readonly onJoin: (room: JoinableRoom) => void;
  /** The channels that the reader is joining, with the words for it. */
  readonly joining: ReadonlyMap<RoomId, string>;
}

/** The rooms that stand in the space itself or in one category, the joined ones first. */
function ListedRooms(props: ListedRoomsProps) {
  const { name, categoryId, listing, context, openIn, onPressed, editable, inviting, onJoin, joining } = props;
  const { roving, onChoose } = context;
  const start = keyStart(categoryId);
  // Turns the list's key into a room id for this place. In category c1 a stop of "c1 r1" becomes
  // "r1", while "c2 r1" gives undefined, so the copy in c1 isn't a second tab stop.
  const stop = roving.stop?.startsWith(start) ? roving.stop.slice(start.length) : undefined;
  const noteFocus = roving.focused;
  // The way back: a row reports its bare room id, and the category's part is put in front again
  // before the whole list hears of it. useCallback keeps the function the same for the memoized
  // rows.
  const focused = useCallback((roomId: string) => noteFocus(start + roomId), [noteFocus, start]);
  const choose = useCallback(
    (roomId: RoomId) => {
      // The place is noted along with the choice, so that the copy under the pointer is marked
      // open rather than the first one.
      onPressed({ roomId, categoryId });
      onChoose(roomId);
    },
    [onPressed, onChoose, categoryId],
  );
  // Every other place is told that no room is chosen, which keeps a room with several rows from
  // looking open more than once.
  const chosen = openIn === categoryId ? context.chosen : undefined;
  return (
    <RoomRows
      {...{ name, editable, inviting }}
      context={{ ...context, chosen, onChoose: choose, roving: { stop, focused } }}
      rooms={listing.rooms}
      further={listing.joinable.map((room) => ({
        key: room.roomId,
        // RoomRows supplies place when it draws the row; number and count reach JoinableRow
        // through it, as they aren't set here.
        draw: (place) => (
          <JoinableRow
            {...{ room, onJoin, ...place }}
            underWay={joining.get(room.roomId)}
            tabStop={room.roomId === stop}
            onFocused={focused}
          />
        ),
      }))}
      list="Space"
    />
  );
}
