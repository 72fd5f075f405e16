/*
 * Draws the cards, menus and dialogs about people from a single state object that its owner keeps.
 * A field that is set opens its view, and the matching close function, passed on as `onClose`, is
 * how the view asks to be gone. Nothing about what is open is stored here. The views are loaded
 * through dynamic imports, so their code isn't part of this module.
 */
import { useMemo } from "react";
import type { TargetBox } from "../../common/controls/cards/placing.ts";
import { lateView } from "../../common/controls/late-view.tsx";
import type { ProfileHost, WindowPoint } from "../../common/controls/people/profile-host.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import type { SpaceSummary } from "../../shared/core-port/rooms.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";

/**
 * `import()` gives a whole module, so the wrapper picks the one component that `lateView` is to
 * show.
 */
const ProfilePopout = lateView(async () => (await import("./card/profile-popout.tsx")).ProfilePopout);
const OwnProfileDialog = lateView(async () => (await import("./editor/own-profile-dialog.tsx")).OwnProfileDialog);
const FullProfileDialog = lateView(
  async () => (await import("./full-profile/full-profile-dialog.tsx")).FullProfileDialog,
);
const NicknameDialog = lateView(async () => (await import("./menus/nickname-dialog.tsx")).NicknameDialog);
const PersonMenu = lateView(async () => (await import("./menus/person-menu.tsx")).PersonMenu);
const ProfileMenu = lateView(async () => (await import("./menus/profile-menu.tsx")).ProfileMenu);

/** The open views of people, and how each is closed. */
export interface PeopleLayerState {
  readonly card:
    | { readonly person: PersonFace; readonly roomId: RoomId | undefined; readonly target: TargetBox }
    | undefined;
  /**
   * Holds both the exact point and the box of what was pressed. Only the point goes into the key,
   * so the same person at another point gets a new menu.
   */
  readonly menu:
    | {
        readonly person: PersonFace;
        readonly metIn: TimelineKey;
        readonly point: WindowPoint;
        readonly target: TargetBox;
      }
    | undefined;
  /**
   * Keeps the element itself, not a ref; the layer wraps it below, since the menu expects a ref to
   * its opener.
   */
  readonly profileMenu:
    | { readonly person: PersonFace; readonly button: Element; readonly point: WindowPoint }
    | undefined;
  readonly fullProfile: PersonFace | undefined;
  /** Without a space it is the reader's main profile that is edited. */
  readonly ownEditor: { readonly stylesOpen: boolean; readonly space?: SpaceSummary } | undefined;
  /**
   * The room whose nickname is edited; undefined means that the dialog is closed.
   */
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
  readonly layer: PeopleLayerState;
}

/** Another person or another place makes a fresh view. */
const keyAt = ({ userId }: PersonFace, x: number, y: number): string => `${userId} ${x} ${y}`;

/** Draws whatever is open about people, over the workspace. */
export function PeopleLayer({ host, layer }: PeopleLayerProps) {
  const { card, menu, profileMenu, fullProfile, ownEditor, nickname } = layer;
  const button = profileMenu?.button;
  // The ref object stays the same for as long as the button does. Made afresh at each render, it
  // would look like a new opener to whatever compares it by identity. With no profile menu open it
  // holds null.
  const opener = useMemo(() => ({ current: button ?? null }), [button]);
  // The keys make React drop a view's state when its subject changes: a card for one person at 40,
  // 200 and then at 40, 260 has two different keys, so the second starts anew. The profile menu
  // stands on no card here, so leaving and closing both just close it.
  return (
    <>
      {card && (
        <ProfilePopout
          key={keyAt(card.person, card.target.left, card.target.top)}
          host={host}
          {...card}
          onClose={layer.closeCard}
        />
      )}
      {menu && (
        <PersonMenu
          key={keyAt(menu.person, menu.point.x, menu.point.y)}
          host={host}
          {...menu}
          onClose={layer.closeMenu}
        />
      )}
      {profileMenu && (
        <ProfileMenu
          key={keyAt(profileMenu.person, profileMenu.point.x, profileMenu.point.y)}
          host={host}
          person={profileMenu.person}
          fullProfileShown={false}
          opener={opener}
          anchor={{ kind: "Point", ...profileMenu.point }}
          onClose={layer.closeProfileMenu}
          onLeave={layer.closeProfileMenu}
        />
      )}
      {fullProfile && (
        <FullProfileDialog key={fullProfile.userId} host={host} person={fullProfile} onClose={layer.closeFullProfile} />
      )}
      {ownEditor && <OwnProfileDialog host={host} {...ownEditor} onClose={layer.closeOwnEditor} />}
      {nickname !== undefined && (
        <NicknameDialog key={nickname} host={host} roomId={nickname} onClose={layer.closeNickname} />
      )}
    </>
  );
}
