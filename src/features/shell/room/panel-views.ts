import type { ColumnPanel } from "../column/column-state.ts";
import { isStandIn } from "../stand-ins.ts";

const VIEWS: Readonly<Record<ColumnPanel, string>> = {
  MemberList: "members/member-list",
  Profile: "profiles/card/profile-column",
  ModView: "moderation/mod-view-column",
  Thread: "threads/thread-panel",
  Search: "search/results/results-panel",
  Files: "room-files/files-panel",
};

/** Whether there is something to show for the panel; one without its view takes no room. */
export const hasView = (panel: ColumnPanel): boolean => !isStandIn(VIEWS[panel]);
