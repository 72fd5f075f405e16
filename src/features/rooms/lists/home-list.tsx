/*
 * Draws the Home column from top to bottom: the Friends row, the invitations, the direct
 * conversations and, under some placements, the rooms. useHomeLists supplies the rows, and one
 * roving focus spans the Friends row and both room lists, so that the arrow keys treat them as a
 * single list. The keydown handler sits on the outer group, where it gets the keys of whatever row
 * has the focus. Invitations stay outside that roving focus.
 */
import { RowButton } from "../../../common/controls/buttons/row-button.tsx";
import { type RovingItemProps, useRovingFocus } from "../../../common/controls/focus/roving-focus.ts";
import { useKeptFocus } from "../../../common/controls/focus/use-kept-focus.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import { roomDrawingIn } from "../../../common/controls/room-drawing.ts";
import type { Core } from "../../../common/core/core.ts";
import { HOME } from "../../../common/core/places/places.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { type ColumnContext, RoomRows } from "../rows/room-rows.tsx";
import { HeadingPlus } from "./heading-plus.tsx";
import styles from "./home-list.module.css";
import { useHomeLists } from "./home-lists.ts";
import { InvitationsSection } from "./invitations-section.tsx";
import { SectionHeading } from "./section-heading.tsx";

/**
 * Stands among room ids in the roving focus, so it must differ from each of them.
 */
const FRIENDS_ROW_KEY = "friends";

interface HomeListProps {
  readonly core: Core;
  readonly context: ColumnContext;
  readonly opener: Pick<RoomOpener, "openMade" | "waitAgain">;
  readonly friendsSelected: boolean;
  readonly onFriends: () => void;
  readonly onNewMessage: () => void;
}

/** The reader's friends, invitations and conversations, and the rooms in no space where they are shown here. */
export function HomeList({ core, context, opener, friendsSelected, onFriends, onNewMessage }: HomeListProps) {
  const { lists, direct, rooms } = useHomeLists(core);
  // The keys must follow the order on the screen, because moving the focus goes by this list.
  // Direct rooms a and b with one other room c give friends, a, b, c. Where the placement has no
  // homeRooms, rooms is the empty NO_ROOMS list, so no key stands for a section that isn't drawn.
  const roving = useRovingFocus([FRIENDS_ROW_KEY, ...[direct, rooms].flat().map(({ roomId }) => roomId)]);
  const keptFocus = useKeptFocus();
  // Both RoomRows get the same roving object, which lets the focus pass from the last conversation
  // to the first room.
  const rowContext = { ...context, roving };
  return (
    <div ref={keptFocus} role="group" onKeyDown={roving.onKeyDown}>
      <FriendsRow selected={friendsSelected} onClick={onFriends} roving={roving.itemProps(FRIENDS_ROW_KEY)} />
      <InvitationsSection core={core} opener={opener} />
      <SectionHeading words="Direct Messages">
        <HeadingPlus label="Create Message" pointerOnly={false} onClick={onNewMessage} />
      </SectionHeading>
      <RoomRows
        name="Direct Messages"
        rooms={direct}
        list="Home"
        context={rowContext}
        drawn={roomDrawingIn(HOME, lists)}
      />
      {lists.homeRooms !== undefined && (
        <>
          <SectionHeading words="Rooms" />
          <RoomRows name="Rooms" rooms={rooms} list="Home" context={rowContext} />
        </>
      )}
    </div>
  );
}

interface FriendsRowProps {
  readonly selected: boolean;
  readonly onClick: () => void;
  readonly roving: RovingItemProps;
}

function FriendsRow({ selected, onClick, roving }: FriendsRowProps) {
  return (
    <div className={styles.friends}>
      <RowButton selected={selected} onClick={onClick} roving={roving} className={styles.row}>
        <Glyph name="PersonWaving" className={styles.glyph} />
        Friends
      </RowButton>
    </div>
  );
}
