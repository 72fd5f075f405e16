import type { TargetBox } from "../../common/controls/cards/placing.ts";
import { StandInDialog } from "../../common/controls/dialogs/stand-in-dialog.tsx";
import type { PresenceHost, ProfileHost, WindowPoint } from "../../common/controls/people/profile-host.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import type { SpaceSummary } from "../../shared/core-port/rooms.ts";

/** The open views of people, and how each is closed. */
export interface PeopleLayerState {
  readonly card:
    | { readonly person: PersonFace; readonly roomId: RoomId | undefined; readonly target: TargetBox }
    | undefined;
  readonly menu:
    | {
        readonly person: PersonFace;
        readonly roomId: RoomId | undefined;
        readonly point: WindowPoint;
        readonly target: TargetBox;
      }
    | undefined;
  readonly profileMenu:
    | { readonly person: PersonFace; readonly button: Element; readonly point: WindowPoint }
    | undefined;
  readonly fullProfile: PersonFace | undefined;
  /** Without a space it is the reader's main profile that is edited. */
  readonly ownEditor: { readonly stylesOpen: boolean; readonly space?: SpaceSummary } | undefined;
  readonly nickname: RoomId | undefined;
  readonly setStatusShown: boolean;
  readonly closeCard: () => void;
  readonly closeMenu: () => void;
  readonly closeProfileMenu: () => void;
  readonly closeFullProfile: () => void;
  readonly closeOwnEditor: () => void;
  readonly closeNickname: () => void;
  readonly closeSetStatus: () => void;
}

interface PeopleLayerProps {
  readonly host: ProfileHost;
  readonly presence: PresenceHost;
  readonly layer: PeopleLayerState;
}

/** Stands in for the cards, menus and dialogues about people. */
export function PeopleLayer({ layer }: PeopleLayerProps) {
  const { card, menu, profileMenu, fullProfile, ownEditor, nickname, setStatusShown } = layer;
  return (
    <>
      {card && <StandInDialog title={card.person.displayName} onClose={layer.closeCard} />}
      {menu && <StandInDialog title={menu.person.displayName} onClose={layer.closeMenu} />}
      {profileMenu && <StandInDialog title={profileMenu.person.displayName} onClose={layer.closeProfileMenu} />}
      {fullProfile && <StandInDialog title={fullProfile.displayName} onClose={layer.closeFullProfile} />}
      {ownEditor && <StandInDialog title="Edit Profile" onClose={layer.closeOwnEditor} />}
      {nickname !== undefined && <StandInDialog title="Change Nickname" onClose={layer.closeNickname} />}
      {setStatusShown && <StandInDialog title="Set your status" onClose={layer.closeSetStatus} />}
    </>
  );
}
