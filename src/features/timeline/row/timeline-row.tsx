import { memo } from "react";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import { FOLDED_ATTRIBUTE } from "../list/row-geometry.ts";
import { DateDivider, NewDivider } from "./dividers.tsx";
import { MessageRow, type MessageRowProps } from "./message-row.tsx";
import { SystemLine } from "./system-line.tsx";
import { WelcomeBlock } from "./welcome-block.tsx";

interface TimelineRowProps extends MessageRowProps {
  /** Given to the row that begins a room's timeline. */
  readonly room: RoomSummary | undefined;
}

/** Draws one item of a timeline, always as exactly one list item: rows are found by their place in the list. */
export const TimelineRow = memo(function TimelineRow({ room, ...row }: TimelineRowProps) {
  const { item, host, today } = row;
  switch (item.kind) {
    case "Message":
    case "Redacted":
    case "Other":
    case "UnableToDecrypt":
      return <MessageRow {...row} />;
    case "System":
      if (!item.system) break;
      return (
        <SystemLine
          item={item}
          change={item.system}
          colouring={host.colouring}
          today={today}
          openRoom={host.exits.openRoom}
          openNewRoom={host.exits.openNewRoom}
        />
      );
    case "TimelineStart":
      if (!room) break;
      return <WelcomeBlock room={room} />;
    case "DateDivider":
      if (item.timestampMs === undefined) break;
      return <DateDivider dayMs={item.timestampMs} />;
    case "ReadMarker":
      return <NewDivider />;
  }
  return <EmptyRow />;
});

/** Keeps the place of a row that shows nothing, or that another row before it draws. */
export function EmptyRow({ folded = false }: { readonly folded?: boolean }) {
  return <li hidden {...(folded && { [FOLDED_ATTRIBUTE]: "" })} />;
}
