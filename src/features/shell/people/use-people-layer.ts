/*
 * Keeps which views of people are open and offers the calls that open and close them. The state
 * goes out as the layer, for whoever draws the views, and the openers go out as operations, for
 * the places where people are met. An opener whose view takes another's place closes that one in
 * the same step. When the chosen room changes, the card and both menus close by themselves, while
 * the other views stay open.
 */
import { useEffect, useMemo, useState } from "react";
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import type { PeopleActions, WindowPoint } from "../../../common/controls/people/profile-host.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { SpaceSummary } from "../../../shared/core-port/rooms.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import type { PersonVerifying } from "../../encryption/use-person-verifying.ts";
import type { ModViewTarget } from "../../moderation/mod-view-column.tsx";
import type { PeopleLayerState } from "../../profiles/people-layer.tsx";

/** What opens the views of people. It stays the same for the workspace's life. */
export interface PeopleOperations {
  readonly actions: PeopleActions;
  readonly openMenu: (person: PersonFace, metIn: TimelineKey, point: WindowPoint, target: TargetBox) => void;
  /** The button that opened the menu also closes it. */
  readonly openProfileMenu: (person: PersonFace, button: Element, point: WindowPoint) => void;
  readonly editSpaceProfile: (space: SpaceSummary) => void;
  readonly openNickname: (roomId: RoomId) => void;
}

interface PeopleRequests extends PersonVerifying {
  readonly openModView: (target: ModViewTarget) => void;
}

/** Holds which views of people are open. Each is open for itself, but for those that take the card's or menu's place. */
export function usePeopleLayer(
  chosenPlace: ChosenPlaceStore,
  readerId: UserId,
  requests: PeopleRequests,
): { readonly layer: PeopleLayerState; readonly operations: PeopleOperations } {
  const [card, setCard] = useState<PeopleLayerState["card"]>();
  const [menu, setMenu] = useState<PeopleLayerState["menu"]>();
  const [profileMenu, setProfileMenu] = useState<PeopleLayerState["profileMenu"]>();
  const [fullProfile, setFullProfile] = useState<PersonFace>();
  const [ownEditor, setOwnEditor] = useState<PeopleLayerState["ownEditor"]>();
  const [nickname, setNickname] = useState<RoomId>();
  const [setStatusShown, setSetStatusShown] = useState(false);

  // React keeps state setters the same between renders, so this object never changes and does not
  // make the effect below subscribe again.
  const closing = useMemo(
    () => ({
      closeCard: () => setCard(undefined),
      closeMenu: () => setMenu(undefined),
      closeProfileMenu: () => setProfileMenu(undefined),
      closeFullProfile: () => setFullProfile(undefined),
      closeOwnEditor: () => setOwnEditor(undefined),
      closeNickname: () => setNickname(undefined),
      closeSetStatus: () => setSetStatusShown(false),
    }),
    [],
  );

  // A clicked notification leads elsewhere: what a card or menu does to its person would still be done in the room left.
  useEffect(() => {
    // Remembers the room last seen, as the store may also tell of choices that leave the room as
    // it was. These close nothing.
    let shown = chosenPlace.snapshot()?.roomId;
    return chosenPlace.subscribe(() => {
      const roomId = chosenPlace.snapshot()?.roomId;
      if (roomId === shown) return;
      shown = roomId;
      closing.closeCard();
      closing.closeMenu();
      closing.closeProfileMenu();
    });
  }, [chosenPlace, closing]);

  // Taken out one by one, so that the operations depend on these three functions and not on the
  // object around them, which may be a new one at each render. The callers must keep the functions
  // stable for the operations to stay the same.
  const { openModView, verifyPerson, withdrawVerification } = requests;
  const operations = useMemo<PeopleOperations>(() => {
    // The way to the reader's own editor from the card, the full profile and a space. The card
    // closes, as the editor takes its place.
    const editOwn = (editor: PeopleLayerState["ownEditor"]): void => {
      setCard(undefined);
      setOwnEditor(editor);
    };
    // A card or a menu can lead to these requests, so both are closed without asking which it was.
    const closeCardAndMenu = (): void => {
      setCard(undefined);
      setMenu(undefined);
    };
    return {
      actions: {
        openCard: (person, roomId, target) => setCard({ person, roomId, target }),
        openFullProfile: (person) => {
          // For the reader the editor opens in place of the full profile, with its styles closed.
          if (person.userId === readerId) return editOwn({ stylesOpen: false });
          setCard(undefined);
          setFullProfile(person);
        },
        // Closes nothing here: the subscription above does so if the room changes with the place.
        chooseSpace: (spaceId) => chosenPlace.choosePlace({ kind: "Space", spaceId }),
        editOwnProfile: () => editOwn({ stylesOpen: true }),
        setStatus: () => {
          setCard(undefined);
          setSetStatusShown(true);
        },
        openModView: (person, roomId) => {
          closeCardAndMenu();
          openModView({ person, roomId });
        },
        verifyPerson: (person) => {
          closeCardAndMenu();
          verifyPerson(person);
        },
        withdrawVerification,
      },
      openMenu: (person, metIn, point, target) => setMenu({ person, metIn, point, target }),
      // Reads the open menu through the setter, so the operations need not depend on it. The same
      // button again gives undefined and closes the menu; another button replaces it.
      openProfileMenu: (person, button, point) =>
        setProfileMenu((open) => (open?.button === button ? undefined : { person, button, point })),
      editSpaceProfile: (space) => editOwn({ stylesOpen: true, space }),
      openNickname: setNickname,
    };
  }, [chosenPlace, readerId, openModView, verifyPerson, withdrawVerification]);

  const layer = { card, menu, profileMenu, fullProfile, ownEditor, nickname, setStatusShown, ...closing };
  return { layer, operations };
}
