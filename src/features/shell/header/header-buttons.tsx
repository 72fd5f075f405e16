/*
 * Makes the header's own buttons, with no layout of their own: the header bar puts each into a
 * cell and sets its width. The toggles hold no state; they show the `on` that they are given and
 * report a click. The bell opens a card whose menu reads and changes the room's notification mode,
 * while `addToDmOf` decides whether an add button exists and which request it makes, so it has to
 * be asked before `AddToDm` is drawn.
 */
import { CardToggle } from "../../../common/controls/cards/card-toggle.tsx";
import header from "../../../common/controls/cards/header-button.module.css";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import type { CardOpening } from "../../../common/controls/cards/use-card-opening.ts";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import type { ReadOf } from "../../../common/controls/room-menus/room-rights.ts";
import {
  notificationModeEntries,
  setRoomMode,
  useRoomMode,
} from "../../../common/controls/room-menus/use-room-mode.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { RoomRights } from "../../../shared/core-port/rooms.ts";
import type { ColumnToggle } from "../column/column-state.ts";

interface PressedToggleProps {
  readonly glyph: GlyphName;
  readonly words: string;
  /**
   * Told to assistive technology as the pressed state. It belongs to the caller: a click changes
   * nothing here until a new value comes in.
   */
  readonly on: boolean;
  readonly onToggle: () => void;
  /** Keeps the tooltip away, which would lie over the same words. */
  readonly shut?: boolean;
}

/** A header button that is pressed while what it shows is there. */
function PressedToggle({ glyph, words, on, onToggle, shut }: PressedToggleProps) {
  return (
    <Tooltip text={words} placement="Above" shut={shut}>
      <button type="button" aria-label={words} aria-pressed={on} onClick={onToggle} className={header.button}>
        <span className={header.glyph}>
          <Glyph name={glyph} />
        </span>
      </button>
    </Tooltip>
  );
}

/** Whether a panel beside the room is shown, and what turns it. */
export interface PanelToggle {
  readonly on: boolean;
  readonly onToggle: () => void;
}

/** Turns the room's standing panel. */
export function HeaderToggle({ toggle }: { readonly toggle: PanelToggle & { readonly kind: ColumnToggle } }) {
  // Any kind but the member list is treated as the user profile. The profile's words change with
  // its state, while the member list keeps one name and tells its state by `aria-pressed` alone.
  const { kind, on, onToggle } = toggle;
  if (kind === "MemberList") return <PressedToggle glyph="Users" words="Member list" on={on} onToggle={onToggle} />;
  const words = on ? "Hide User Profile" : "Show User Profile";
  return <PressedToggle glyph="UserCircle" words={words} on={on} onToggle={onToggle} />;
}

export function FilesButton({ files }: { readonly files: PanelToggle }) {
  // The open panel shows the same word, so the tooltip stays shut while it is on. The spread
  // passes `on` and `onToggle`.
  return <PressedToggle glyph="FolderSimple" words="Files" shut={files.on} {...files} />;
}

interface RoomOfCore {
  readonly core: Pick<Core, "roomMode" | "setRoomMode">;
  readonly room: Pick<RoomSummary, "roomId" | "isMuted">;
}

/**
 * Names both the button and the menu that it opens, so the two can't drift apart.
 */
const BELL_WORDS = "Notification Settings";

/**
 * The glyph follows the room's summary, not the mode that the menu reads, so it is right before
 * the menu has ever been opened.
 */
export function NotificationBell({ core, room }: RoomOfCore) {
  return (
    <CardToggle
      glyph={room.isMuted ? "BellSlash" : "Bell"}
      words={BELL_WORDS}
      popup="menu"
      card={(opening) => <BellCard core={core} room={room} opening={opening} />}
    />
  );
}

/** The room's notification menu; each opening reads the mode afresh. */
function BellCard({ core, room: { roomId }, opening }: RoomOfCore & { readonly opening: CardOpening }) {
  // Passed on to `setRoomMode`, so that a failed change can still be told once the menu has
  // closed. The call's promise is dropped on purpose, as nothing here waits for it.
  const toast = useToast();
  const mode = useRoomMode(core, roomId);
  return (
    <Menu
      label={BELL_WORDS}
      width="Menu"
      entries={notificationModeEntries(mode, (picked) => void setRoomMode(core, toast, roomId, picked))}
      anchor={{ kind: "OnLineRightEdge", target: opening.under }}
      opener={opening.opener}
      onClose={opening.close}
    />
  );
}

type AddKind = "AddToDm" | "InviteToGroup";

/** How people are added to the conversation, if it is one and the reader may. */
export function addToDmOf(
  { isDm, isGroupDm }: Pick<RoomSummary, "isDm" | "isGroupDm">,
  groupRights: ReadOf<Pick<RoomRights, "canInvite">>,
): AddKind | undefined {
  // A group counts as a direct conversation too: `isDm` rules out channels first, and `isGroupDm`
  // then parts groups from conversations between two.
  if (!isDm) return undefined;
  if (!isGroupDm) return "AddToDm";
  // Rights that are still being read, or that are missing, count as no right to invite, so the
  // button appears once the answer allows it and does not vanish again after a refusal.
  return groupRights !== "Reading" && groupRights?.canInvite ? "InviteToGroup" : undefined;
}

interface AddToDmProps {
  readonly room: Pick<RoomSummary, "roomId">;
  readonly kind: AddKind;
  readonly requests: Pick<RoomRequests, "addToDm" | "inviteToGroup">;
}

export function AddToDm({ room, kind, requests }: AddToDmProps) {
  // The request is taken off `requests` and called by itself, so neither function may rely on
  // `this`.
  const add = kind === "AddToDm" ? requests.addToDm : requests.inviteToGroup;
  // The same for both kinds; the reader sees no difference between them before the click.
  const words = "Add to DM";
  return (
    <Tooltip text={words} placement="Above">
      <button type="button" aria-label={words} onClick={() => add(room.roomId)} className={header.button}>
        <span className={header.glyph}>
          <Glyph name="UsersPlus" />
        </span>
      </button>
    </Tooltip>
  );
}
