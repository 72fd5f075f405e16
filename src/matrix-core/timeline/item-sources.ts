import type { Reply } from "../../shared/core-port/messages.ts";
import type { RoomView } from "../events/room-view.ts";
import type { ItemIds } from "../sending/item-ids.ts";
import type { ItemContext } from "./relation-lookup.ts";
import type { RoomMaking } from "./system-change.ts";
import type { UnderWay } from "./under-way.ts";

/** What the rows of a timeline are made from, beside their events. */
export interface ItemSources {
  readonly context: ItemContext;
  /** Whether the reader's rules found a mention of them in a message. */
  readonly isMention: (eventId: string) => boolean;
  readonly view: RoomView;
  readonly ids: ItemIds;
  readonly underWay: Pick<UnderWay, "of">;
  /** An answered message that is not in the store; asks for it. */
  readonly missing: (eventId: string) => Reply["kind"];
  readonly making: RoomMaking | undefined;
  readonly isIgnored: (userId: string) => boolean;
  readonly device: DeviceHistory;
}

/** What this device can know of encrypted messages from before its sign-in. */
interface DeviceHistory {
  readonly signedInAt: number;
  /** Whether it has been let into the key backup, by a verification or the recovery key. */
  readonly hasBackup: () => boolean;
}
