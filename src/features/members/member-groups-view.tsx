/*
 * Turns the groups of a member list into headed sections in which only some rows are drawn.
 * Scrolling and the keyboard both work on one flat order of people that runs through the groups,
 * and this is translated into places within each group as the sections are built. Presence and the
 * reader's own status are read here once and reach the rows as a finished dot and line of text.
 */
import { type RefObject, useId, useMemo, useRef } from "react";
import { countedHeading } from "../../common/controls/counted-heading.ts";
import { useRovingFocus } from "../../common/controls/focus/roving-focus.ts";
import { customStatusText } from "../../common/controls/people/own-status.ts";
import { personCustomStatus, personDot } from "../../common/controls/people/presence-dots.ts";
import { nameColouringIn } from "../../common/controls/room-drawing.ts";
import { drawnRows, useRowsInView } from "../../common/controls/use-rows-in-view.ts";
import type { Core } from "../../common/core/core.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { MemberGroups, Role } from "../../shared/core-port/people.ts";
import styles from "./member-list.module.css";
import { type MemberActions, MemberRow } from "./member-row.tsx";

/**
 * The plural stands for a count of one as well, as in "Admins – 1".
 */
const ROLE_WORDS: Readonly<Record<Role, string>> = {
  Admin: "Admins",
  Moderator: "Moderators",
  Member: "Members",
};

interface MemberGroupsViewProps {
  readonly list: MemberGroups;
  readonly core: Pick<Core, "presence" | "ownStatus">;
  readonly actions: MemberActions;
  /** The element that scrolls the list. */
  readonly scroller: RefObject<HTMLElement | null>;
}

/**
 * The groups of a member list under their headings. A heading is as high as a row, so that the list is a column of equal
 * rows, of which only those near the view are drawn.
 */
export function MemberGroupsView({ list, core, actions, scroller }: MemberGroupsViewProps) {
  const { isDirect, groups } = list;
  const people = useStore(core.presence);
  const own = useStore(core.ownStatus);
  // The order here must be that of the drawn rows, since arrow keys and the tab stop go by it.
  const everybody = useMemo(() => groups.flatMap(({ members }) => members.map(({ userId }) => userId)), [groups]);
  const id = useId();
  const column = useRef<HTMLDivElement>(null);
  // One heading per group is counted as a row: groups of 1, 1 and 4 members give 9.
  const count = groups.length + everybody.length;
  // Turns pixels into rows by the column's share: 80 of 360 pixels in a column of 9 rows is row 2.
  // An empty list passes no measure, as it has no rows to divide by.
  const near = useRowsInView(
    scroller,
    column,
    count > 0 ? ({ offsetHeight }, pixels) => (pixels / offsetHeight) * count : undefined,
  );
  const roving = useRovingFocus(everybody, "Neighbour");
  // A place among all the people, headings not counted, or -1 when the stop is nobody in the list.
  const stop = everybody.indexOf(roving.stop ?? "");
  const colouring = nameColouringIn({ isDm: isDirect });

  const drawn = groups.map(({ role, members }, place) => {
    const before = groups.slice(0, place).reduce((sum, group) => sum + group.members.length, 0);
    // Rows of the column above this group's first member: the earlier members, the earlier
    // headings and its own heading. For the third of groups of 1, 1 and 4 that is 2 + 2 + 1 = 5.
    const above = before + place + 1;
    // Both the view and the stop are moved into the group's own counting. With 5 rows above, a
    // view from 3 to 8 becomes -2 to 3, so the bounds may lie outside the group. The stop goes
    // along so that its row can be drawn away from the view too.
    const rows = drawnRows(members.length, { from: near.from - above, to: near.to - above }, stop - before);
    return (
      <section key={role}>
        <h2 id={`${id}${role}`} className={styles.heading}>
          {countedHeading(ROLE_WORDS[role], members.length)}
        </h2>
        <ul
          aria-labelledby={`${id}${role}`}
          style={{ height: `calc(${members.length} * var(--height-member-row))` }}
          className={styles.rows}
        >
          {rows.map((index) => {
            const member = members[index];
            const custom = member && personCustomStatus(member, people, own);
            return (
              member && (
                <MemberRow
                  key={member.userId}
                  {...{ member, index, colouring, actions }}
                  count={members.length}
                  dot={personDot(member, people, own)}
                  line={custom && customStatusText(custom)}
                  tabStop={before + index === stop}
                  onFocused={roving.focused}
                />
              )
            );
          })}
        </ul>
      </section>
    );
  });
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the rows in it.
    <div ref={column} onKeyDown={roving.onKeyDown} className={styles.groups}>
      {drawn}
    </div>
  );
}
