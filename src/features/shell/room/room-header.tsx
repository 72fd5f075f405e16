/*
 * Joins the open room's header to the state of the column beside it. RoomHeader derives whether
 * each toggle is on from that column state and sends presses back to its operations, so the header
 * keeps no copy that could disagree with the column. headerSlotsOf builds the search, thread and
 * pin controls that ChannelHeader places.
 */
import { PinButton } from "../../pins/pin-button.tsx";
import { SearchField } from "../../search/field/search-field.tsx";
import { searchOriginOf } from "../../search/search-origin.ts";
import { ThreadsButton } from "../../threads/threads-button.tsx";
import { columnToggleOf, filesShownOn, holdsResults, type RoomWidth, toggleShownOn } from "../column/column-state.ts";
import { ChannelHeader, type HeaderSlots } from "../header/header-bar.tsx";
import type { ShownRoomProps } from "./shown-room-props.ts";

/** The open room's header, joined to the column beside the room. */
export function RoomHeader({ width, ...props }: ShownRoomProps & { readonly width: RoomWidth }) {
  const { core, room, roomId, drawing, requests, columns } = props;
  const { column, operations } = columns;
  // One kind serves both the drawn toggle and the panel it turns, so the two cannot differ.
  const kind = columnToggleOf(room);
  return (
    <ChannelHeader
      {...{ core, room, drawing, requests }}
      toggle={{
        kind,
        on: toggleShownOn(room, column, roomId, width),
        onToggle: () => operations.turn(kind, roomId, width),
      }}
      files={{ on: filesShownOn(column, roomId), onToggle: () => operations.turnFiles(roomId) }}
      slots={headerSlotsOf(props)}
    />
  );
}

function headerSlotsOf(props: ShownRoomProps): HeaderSlots {
  const { core, room, place, drawing, columns, search, clock, opener, system, requests } = props;
  // The search field is left out while the room's summary is unknown, since a search origin needs
  // it.
  const { openSearch, openThread, closePanel, bringResultsBack } = columns.operations;
  return {
    search: room && (
      <SearchField
        {...{ core, room, drawing, search }}
        resultsOpen={holdsResults(columns.column)}
        onSearch={(query) => openSearch(searchOriginOf(place, room), query)}
        onCloseResults={() => closePanel("Search")}
        onPress={bringResultsBack}
      />
    ),
    // Keyed by room, so the button starts afresh in another room instead of carrying its state
    // over.
    threads: ({ roomId }) => <ThreadsButton key={roomId} {...{ core, roomId, openThread }} />,
    pins: (shown) => (
      <PinButton
        key={shown.roomId}
        room={shown}
        {...{ core, clock, opener, system }}
        followLink={requests.followLink}
      />
    ),
  };
}
