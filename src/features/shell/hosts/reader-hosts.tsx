/*
 * Draws the dialogues for key combinations, for switching places and for the settings, each only
 * while its open flag is set. The flags live with the caller, and each host asks for closing
 * through the function it was given. Every host also passes its flag and that function to
 * useGivingWay, together with the notifications. The switcher and the settings go further: they
 * close themselves and then lead the reader on to a room, a space, a person or the profile.
 */
import { placesSwitchedTo, useGivingWay } from "../../../common/controls/dialogs/use-giving-way.ts";
import { lateView } from "../../../common/controls/late-view.tsx";
import { openDirectMessage } from "../../../common/controls/person-menus/open-direct-message.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { OpeningRequests } from "../../../common/core/opening-requests.ts";
import type { OnPage } from "../../../common/core/page-records.ts";
import type { BoxSeed, PageStores } from "../../../common/core/page-stores.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { stillIdle } from "../../../common/core/reader-input.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { RoomSummary, SwitchEntry } from "../../../shared/core-port/rooms.ts";
import type { SettingsDialogProps } from "../../settings/settings-dialog.tsx";
import { AccessibilityPreview } from "../../timeline/accessibility-preview.tsx";
import { openReport } from "./report-opening.ts";

const SettingsDialog = lateView(async () => (await import("../../settings/settings-dialog.tsx")).SettingsDialog);
const KeyboardCombosDialog = lateView(
  async () => (await import("../../quick-switcher/keyboard-combos-dialog.tsx")).KeyboardCombosDialog,
);
const QuickSwitcherDialog = lateView(
  async () => (await import("../../quick-switcher/quick-switcher-dialog.tsx")).QuickSwitcherDialog,
);

interface OpenDialog {
  readonly open: boolean;
  readonly close: () => void;
}

type Notifications = Pick<PageBridge, "onOpenRoom">;

interface CombosHostProps {
  readonly combos: OpenDialog;
  readonly platform: DesktopPlatform;
  readonly notifications: Notifications;
}

export function CombosHost({ combos, platform, notifications }: CombosHostProps) {
  // Called while the dialogue is closed too, because React needs the same hooks in the same order
  // on every render. The flag tells the hook which case it is.
  useGivingWay(notifications, combos.open, combos.close);
  return combos.open && <KeyboardCombosDialog platform={platform} onClose={combos.close} />;
}

/** The one conversation with a person that is in the lists, unless they have left it. */
function conversationWith(core: Core, userId: UserId): OnPage<RoomSummary> | undefined {
  const [only, ...others] = core.directMessages.snapshot().filter(({ partnerId }) => partnerId === userId);
  // One match with a memberCount of 2 is returned. No match, two matches, or one match with a
  // memberCount of 1 give undefined, and goTo then turns to openDirectMessage.
  return others.length === 0 && only && only.memberCount > 1 ? only : undefined;
}

interface SwitcherHostProps {
  readonly shown: {
    readonly core: Core;
    readonly chosenPlace: ChosenPlaceStore;
    readonly opener: RoomOpener;
  };
  readonly switcher: OpenDialog;
  readonly notifications: Notifications;
}

export function SwitcherHost({ shown, switcher, notifications }: SwitcherHostProps) {
  const { core, chosenPlace, opener } = shown;
  useGivingWay(notifications, switcher.open, switcher.close);
  const toast = useToast();
  // Has to stand above the early return below, as every hook here does; otherwise opening the
  // switcher would change the number of hooks and React would throw.
  const openRoomId = useStore(chosenPlace)?.roomId;
  if (!switcher.open) return null;
  const goTo = async (entry: OnPage<SwitchEntry>): Promise<unknown> => {
    if (entry.kind === "Space") return chosenPlace.choosePlace({ kind: "Space", spaceId: entry.space.spaceId });
    // The entry's space goes along when it has a place; without one the opener gets undefined.
    if (entry.kind === "Room") return opener.open(entry.room.roomId, undefined, entry.place?.spaceId);
    const { userId } = entry.person;
    const known = conversationWith(core, userId);
    return known ? opener.open(known.roomId) : openDirectMessage({ core, opening: opener }, toast, entry.person);
  };
  const choose = async (entry: OnPage<SwitchEntry>): Promise<void> => {
    // Taken before closing and before the first wait, so that it covers the whole time that the
    // opening takes. Taken after the wait, it would miss what the reader did in between.
    const isStillIdle = stillIdle();
    switcher.close();
    // Only an exact false counts as not having arrived; undefined or any other result counts as a
    // switch. The check for idleness comes last, after the wait, and a reader who has done
    // something since is not counted. If goTo rejects, nothing is increased.
    if ((await goTo(entry)) !== false && isStillIdle()) placesSwitchedTo.increase();
  };
  return (
    <QuickSwitcherDialog
      core={core}
      openRoomId={openRoomId}
      onClose={switcher.close}
      onChoose={(entry) => void choose(entry)}
    />
  );
}

interface SettingsHostProps {
  /**
   * The omitted props are those that the host fills in itself. The stores come in under the name
   * settings instead.
   */
  readonly shown: Omit<SettingsDialogProps, "stores" | "preview" | "onClose" | "onEditProfiles" | "onReport"> & {
    readonly settings: PageStores;
  };
  readonly seeds: OpeningRequests<BoxSeed>;
  readonly opener: RoomOpener;
  readonly notifications: Notifications;
  readonly open: boolean;
  readonly setOpen: (open: boolean) => void;
  readonly editOwnProfile: () => void;
}

export function SettingsHost(props: SettingsHostProps) {
  const { shown, seeds, opener, notifications, open, setOpen, editOwnProfile } = props;
  const toast = useToast();
  useGivingWay(notifications, open, () => setOpen(false));
  if (!open) return null;
  // Takes the stores out, so that the spread below passes on only props that the dialogue knows by
  // the same name.
  const { settings, ...surroundings } = shown;
  const { core, clock, diagnostics } = surroundings;
  const close = (): void => setOpen(false);
  return (
    <SettingsDialog
      {...surroundings}
      stores={settings}
      preview={<AccessibilityPreview core={core} clock={clock} />}
      onClose={close}
      onEditProfiles={() => {
        // The settings close first, so that the profile editor does not open on top of them.
        close();
        editOwnProfile();
      }}
      onReport={() => void openReport({ diagnostics, core, seeds, opener, closeSettings: close }, toast)}
    />
  );
}
