/*
 * Opens the member store for the shown room, passes its list on to be drawn and has the presence
 * of the listed people followed. The store's state is used only where it belongs to the room in
 * the props, and the same checked list feeds both the view and the presence scope.
 */
import { useEffect, useMemo, useRef } from "react";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { useKeptFocus } from "../../common/controls/focus/use-kept-focus.ts";
import type { RoomRequests } from "../../common/controls/room-menus/room-requests.ts";
import { useLatest } from "../../common/controls/use-latest.ts";
import type { Core } from "../../common/core/core.ts";
import type { MemberListStore } from "../../common/core/people/member-list-store.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { InviteToGroupButton } from "./invite-to-group-button.tsx";
import { MemberGroupsView } from "./member-groups-view.tsx";
import styles from "./member-list.module.css";
import type { MemberActions } from "./member-row.tsx";
import { useMemberScope } from "./use-member-scope.ts";

interface MemberListProps {
  readonly core: Core;
  readonly roomId: RoomId;
  readonly store: MemberListStore;
  readonly actions: MemberActions;
  readonly requests: RoomRequests;
}

/** The members of the open room by their roles, with what they are doing. */
export function MemberList({ core, roomId, store, actions, requests }: MemberListProps) {
  // A change of room closes the store for the old room before opening it for the new one.
  useEffect(() => {
    store.open(roomId);
    return () => store.close();
  }, [store, roomId]);
  const state = useStore(store);
  // Effects run after drawing, so the first render in a new room can still find the former room's
  // list in the store.
  const list = state.kind === "Open" && state.roomId === roomId ? state.list : undefined;
  useMemberScope(core, list);
  const keptFocus = useKeptFocus();
  const scroller = useRef<HTMLDivElement>(null);
  const openCard = useLatest(actions.openCard);
  const openMenu = useLatest(actions.openMenu);
  // Rows are memoised and compare `actions` by identity, so a fresh object on each render would
  // draw them all again.
  const steady = useMemo(() => ({ openCard, openMenu }), [openCard, openMenu]);
  return (
    <aside ref={keptFocus} aria-label="Members" className={styles.column}>
      <ScrollArea bar="Thin" ref={scroller}>
        {list && <MemberGroupsView list={list} core={core} actions={steady} scroller={scroller} />}
        {list?.isDirect && <InviteToGroupButton core={core} roomId={roomId} requests={requests} />}
      </ScrollArea>
    </aside>
  );
}
