/*
 * Reads from the core's stores how messages look and what a room lets them offer, and draws the
 * caller anew when a store changes. `useMessageLook` gathers parts, display and the spoiler rule;
 * `useRoomOffering` joins the pins with the right to change them. Parts and offering are memoized,
 * but the look is a new record at each call, so depend on its fields and not on the record.
 */
import { useMemo } from "react";
import { type MessageParts, partsOf } from "../../common/controls/messages/message-parts.ts";
import { mayChangePins, type ReadOf } from "../../common/controls/room-menus/room-rights.ts";
import type { Core } from "../../common/core/core.ts";
import { useSettingFlag } from "../../common/core/settings/use-setting.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { RoomRights } from "../../shared/core-port/rooms.ts";
import type { MessageDisplay, SpoilerDisplay } from "../../shared/core-port/settings.ts";
import type { TimelineKind } from "../../shared/timeline-key.ts";
import type { RoomOffering } from "./acting/message-offers.ts";

/** What the room lets its messages offer. */
export function useRoomOffering(
  core: Core,
  roomId: RoomId,
  timeline: TimelineKind,
  rights: ReadOf<RoomRights>,
): RoomOffering {
  // Undefined while the store has no value. That is passed on as it is, not as an empty list.
  const pinned = useStore(core.roomPins(roomId))?.pinned;
  const canPin = mayChangePins(rights);
  return useMemo(() => ({ timeline, pinned, canPin }), [timeline, pinned, canPin]);
}

/** How the reader wants messages to look. */
export interface MessageLook {
  readonly parts: MessageParts;
  readonly display: MessageDisplay;
  /** Every spoiler is seen at once. */
  readonly revealsSpoilers: boolean;
}

export function useMessageLook(core: Core, rights: ReadOf<RoomRights>): MessageLook {
  const parts = useMessageParts(core);
  const display = useMessageDisplay(core);
  const revealsSpoilers = spoilersStartRevealed(useStore(core.setting("spoilerDisplay")), rights);
  return { parts, display, revealsSpoilers };
}

/** Which parts the reader wants of every message. */
function useMessageParts(core: Core): MessageParts {
  const linkMedia = useSettingFlag(core, "LinkMedia");
  const uploadedMedia = useSettingFlag(core, "UploadedMedia");
  const embeds = useSettingFlag(core, "Embeds");
  const reactions = useSettingFlag(core, "Reactions");
  const readReceipts = useSettingFlag(core, "ReadReceipts");
  const gifsWhenFocused = useSettingFlag(core, "GifsWhenFocused");
  // Keeps the same record until one of the six flags changes; the memo of the row host relies on
  // that.
  return useMemo(
    () => partsOf({ linkMedia, uploadedMedia, embeds, reactions, readReceipts, gifsWhenFocused }),
    [linkMedia, uploadedMedia, embeds, reactions, readReceipts, gifsWhenFocused],
  );
}

/**
 * Falls back to "Default" as long as the setting has no value.
 */
export function useMessageDisplay(core: Core): MessageDisplay {
  return useStore(core.setting("lookSettings"))?.messageDisplay ?? "Default";
}

/** Whether the reader sees every spoiler of a room at once. */
export function spoilersStartRevealed(display: SpoilerDisplay | undefined, rights: ReadOf<RoomRights>): boolean {
  // Rights that are still "Reading" or undefined count as not moderating, so under "Moderated"
  // spoilers stay covered until the rights are known. "Always" doesn't look at the rights, and an
  // undefined setting reveals nothing.
  return display === "Always" || (display === "Moderated" && rights !== "Reading" && rights?.moderates === true);
}
