import { Logger } from "../../shared/log.ts";
import { viewRoom } from "../events/room-view.ts";
import { ItemIds } from "../sending/item-ids.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { itemOf } from "./item-builder.ts";
import type { ItemSources } from "./item-sources.ts";
import { rowsOf } from "./layout.ts";
import { relationLookup } from "./relation-lookup.ts";
import { UnderWay } from "./under-way.ts";

const log = new Logger("matrix-core/timeline/rehearsal");

const SAMPLE: StoredEvent = {
  room: 0,
  segment: 0,
  position: 0,
  event: {
    event_id: "$sample",
    type: "m.room.message",
    sender: "@sample:example.org",
    origin_server_ts: 0,
    content: {
      msgtype: "m.text",
      body: "see https://example.org/path",
      format: "org.matrix.custom.html",
      formatted_body: "<p>see <b>https://example.org/path</b><br>or <a href='https://example.org'>here</a></p>",
    },
  },
  encrypted: false,
  locked: undefined,
  transactionId: undefined,
  relation: undefined,
};
/** The lists of rooms come first. */
const START_MS = 50;
/** More of them gain nothing, and would take the processor from the window that is on its way up. */
const ROWS = 3;

/**
 * Builds the rows of some made-up messages. The first rows of a run take much longer than later ones, and the first room
 * to be opened should not have to wait for that. Gives what ends it.
 */
export function rehearseRows(context: SessionContext): () => void {
  const lookup = relationLookup(context);
  const sources: ItemSources = {
    context: lookup,
    isMention: () => false,
    view: viewRoom(context, 0, ""),
    ids: new ItemIds(),
    underWay: new UnderWay(),
    missing: () => "Unavailable",
    making: undefined,
    isIgnored: () => false,
    device: { signedInAt: 0, hasBackup: () => false },
  };
  const ids = [SAMPLE.event.event_id, ""];
  const build = (): void => {
    const entries = lookup.during(ids, () =>
      Array.from({ length: ROWS }, (_, time) => ({ eventId: `$${time}`, time, item: itemOf(SAMPLE, sources) })),
    );
    rowsOf({ entries, startId: undefined, marker: undefined, readers: new Map() }, new Map());
  };
  const start = setTimeout(() => {
    try {
      build();
    } catch (error) {
      // The store is damaged, or closed again because of that. Whoever needs it deals with it.
      log.debug("the first rows could not be rehearsed", { error });
    }
  }, START_MS);
  return () => clearTimeout(start);
}
