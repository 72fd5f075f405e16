import { useState } from "react";
import { DialogLayer } from "../../../common/controls/dialogs/dialog-layer.tsx";
import { ToastHost } from "../../../common/controls/toasts/toast-host.tsx";
import { PageStores } from "../../../common/core/page-stores.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { openPortCore } from "../../../composition/core-port/port-core.ts";
import { Composer } from "../../../features/composer/composer.tsx";
import { timelineKeyOf } from "../../../shared/timeline-key.ts";
import { message } from "../../records.ts";
import { livelyAccount, people, rooms } from "../../stories.ts";
import styles from "./composer.module.css";

const core = livelyAccount();
const { port1, port2 } = new MessageChannel();
core.connect((told) => port2.postMessage(told));
port2.onmessage = ({ data }) => core.receive(data);
const pageCore = openPortCore(port1);
const stores = new PageStores(pageCore);
const room = rooms.seedlings;
const key = timelineKeyOf(room.roomId);
const opened: string[] = [];

/** What a test of the box works with. The timeline opens when the test says so. */
export const boxStage = { core, stores, key, opened, answered: message(people.priya, "The peppers are sulking.") };
Object.assign(window, { boxStage });

function Box() {
  const [told, setTold] = useState<readonly string[]>([]);
  const tell = (what: string): void => setTold((before) => [...before, what]);
  const edit = useStore(stores.edits);
  return (
    <div className={styles.column}>
      <div className={styles.messages}>
        <output aria-label="Told">{told.join(" ")}</output>
        <output aria-label="Edit">{edit.kind}</output>
      </div>
      <Composer
        core={pageCore}
        timelineKey={key}
        room={room}
        drawing="ByRoom"
        spaceId={undefined}
        timeline={stores.timeline}
        composing={stores}
        avatars={stores.avatars}
        toMessages={() => tell("messages")}
        afterLeaving={(roomId) => tell(`left:${roomId}`)}
        opener={stores.opener}
      />
    </div>
  );
}

/** The message box of a made-up account's room, over a scripted core. */
export function Page() {
  return (
    <ToastHost>
      <DialogLayer>
        <Box />
      </DialogLayer>
    </ToastHost>
  );
}
