/*
 * Runs the real member list against a scripted host in the same page. The host and the core hold
 * the two ends of a message channel, so requests and answers pass between them as messages. All of
 * this is wired once at load, before the page is drawn, and a handle on the window lets a test
 * count avatar requests and bring members online.
 */
import { DialogLayer } from "../../../common/controls/dialogs/dialog-layer.tsx";
import { AvatarsContext } from "../../../common/controls/people/avatar-content.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import { ToastHost } from "../../../common/controls/toasts/toast-host.tsx";
import { PageStores } from "../../../common/core/page-stores.ts";
import { openPortCore } from "../../../composition/core-port/port-core.ts";
import { MemberList } from "../../../features/members/member-list.tsx";
import { member } from "../../records.ts";
import { livelyAccount, rooms } from "../../stories.ts";
import styles from "./member-list.module.css";

/** A room's member list with as many members as the address asks for (`&members=5000`), each with a picture of their own. */
const count = Number(new URLSearchParams(window.location.search).get("members") ?? 40);
/**
 * The default of 40 holds only where the address has no such parameter. One without a value counts
 * as 0, and one that is no number gives an empty list too. The index makes each picture address
 * different.
 */
const members = Array.from({ length: count }, (_, index) =>
  member(`Person ${index}`, { avatarUrl: `mxc://talvero.test/${index}` }),
);

const { port1, port2 } = new MessageChannel();
/**
 * Starting data and answers are set before the host is connected below. Avatars are answered with
 * no bytes: the requests can be counted, but there is no picture in them.
 */
const host = livelyAccount()
  .starts("members", { isDirect: false, groups: [{ role: "Member", members }] })
  .answers("avatar", () => new Uint8Array());
// Assigning `onmessage` also starts the port. With addEventListener it would need a call to
// start() before messages came through.
port1.onmessage = ({ data }) => host.receive(data);
host.connect((sent) => port1.postMessage(sent));
const core = openPortCore(port2);
const stores = new PageStores(core);

/**
 * The first counts all avatar requests since load and does not reset. The second looks the member
 * up by index, and past the end of the list it sends an empty user id.
 */
const list = {
  askedAvatars: () => host.sent("avatar").length,
  /** Another member comes online. */
  comesOnline: (index: number) => host.feeds("presence", { userId: members[index]?.userId ?? "", state: "Online" }),
};
declare global {
  interface Window {
    members: typeof list;
  }
}
window.members = list;

/**
 * Stands outside Page so that the list gets the same object on each draw.
 */
const ACTIONS = { openCard: () => {}, openMenu: () => {} };

export function Page() {
  return (
    <ToastHost>
      <AvatarsContext value={stores.avatars}>
        <DialogLayer>
          <div className={styles.frame}>
            <MemberList
              core={core}
              roomId={rooms.seedlings.roomId}
              store={stores.memberList}
              actions={ACTIONS}
              requests={{} as RoomRequests}
            />
          </div>
        </DialogLayer>
      </AvatarsContext>
    </ToastHost>
  );
}
