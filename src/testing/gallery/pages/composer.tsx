/*
 * Runs the real message box against a scripted account. The box's requests go from the core
 * through one end of a message channel to the script at the other end, and its answers come back
 * the same way. The buttons below the box act on the same stores that it is given, as other parts
 * of the page would.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { DialogLayer } from "../../../common/controls/dialogs/dialog-layer.tsx";
import { AvatarsContext } from "../../../common/controls/people/avatar-content.ts";
import { ToastHost } from "../../../common/controls/toasts/toast-host.tsx";
import { PageStores } from "../../../common/core/page-stores.ts";
import { openPortCore } from "../../../composition/core-port/port-core.ts";
import { Composer } from "../../../features/composer/composer.tsx";
import { livelyAccount, people, rooms } from "../../stories.ts";
import { Stand } from "../stand.tsx";
import styles from "./editor.module.css";

/**
 * The channel and the stores are made once, when the module loads, so a new drawing of the page
 * keeps the connection and its state. The script answers "draft" with a text, so the box has a
 * draft to load.
 */
const scripted = livelyAccount().answers("draft", "A draft");
const { port1, port2 } = new MessageChannel();
scripted.connect((message) => port2.postMessage(message));
// Assigning `onmessage` also starts the port. With `addEventListener` it would need a call of
// `start()` before messages arrive.
port2.onmessage = ({ data }) => scripted.receive(data);

const core = openPortCore(port1);
const stores = new PageStores(core);
const room = rooms.seedlings;
const { roomId } = room;
/**
 * The box and the "Open" button use this same key, so the button opens the timeline that the box
 * belongs to.
 */
const key = { roomId };

/** What other parts of the page ask of a room's message box, whose timeline is still to be opened. */
export function Page() {
  return (
    <ToastHost>
      <AvatarsContext value={stores.avatars}>
        <DialogLayer>
          <div className={styles.page}>
            <Composer
              core={core}
              timelineKey={key}
              room={room}
              spaceId={undefined}
              timeline={stores.timeline}
              composing={stores}
              toMessages={() => {}}
              turnPage={() => {}}
              afterLeaving={() => {}}
              opener={stores.opener}
            />
            <Stand title="Asked from elsewhere">
              <Button kind="Secondary" type="button" onClick={() => stores.timeline.open(key)}>
                Open
              </Button>
              <Button kind="Secondary" type="button" onClick={() => stores.mentions.ask({ roomId, ...people.priya })}>
                Mention
              </Button>
              <Button
                kind="Secondary"
                type="button"
                onClick={() =>
                  stores.seeds.ask({ roomId, markdown: "**Seeded**", files: [new File(["x"], "log.txt")] })
                }
              >
                Seed
              </Button>
            </Stand>
          </div>
        </DialogLayer>
      </AvatarsContext>
    </ToastHost>
  );
}
