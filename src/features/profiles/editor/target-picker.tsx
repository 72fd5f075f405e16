/*
 * Shows a button with the name of the edited profile and opens a menu of all profiles under it.
 * The spaces come from the core's rail and the choice goes to the editor, whose `target` in turn
 * decides the button's text and the checked entry.
 */
import { useRef, useState } from "react";
import { ChoiceButton } from "../../../common/controls/buttons/choice-button.tsx";
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import { AppIcon } from "../../../common/controls/marks/app-icon.tsx";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import { type MenuEntry, menuItem } from "../../../common/controls/menus/menu-entries.ts";
import { AVATAR_SIZES } from "../../../common/controls/people/face-geometry.ts";
import { FacePicture } from "../../../common/controls/people/face-picture.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { SpaceSummary } from "../../../shared/core-port/rooms.ts";
import type { ProfileTarget } from "./profile-draft.ts";
import styles from "./styles-panel.module.css";
import type { ProfileEditor } from "./use-profile-editor.ts";

const MAIN_PROFILE = "Main Profile";
/** How much of its disc the product's mark fills. */
const MARK_SHARE = 0.7;
/**
 * Shared by the mark and the spaces' pictures, so that the entries line up.
 */
const SIZE = AVATAR_SIZES.QuickSwitcher;

/** The profiles that the reader has: the main one, and one in each of their spaces. */
function targetEntries(
  spaces: readonly SpaceSummary[],
  target: ProfileTarget,
  choose: (target: ProfileTarget) => void,
): readonly MenuEntry[] {
  // The main profile comes first, then the spaces in the order of the rail. Spaces are compared by
  // id, since the editor's target can be an older record of the same space.
  return [
    menuItem("main", MAIN_PROFILE, () => choose({ kind: "Main" }), {
      mark: { kind: "Picture", picture: <AppIcon size={SIZE} shape="Circle" markShare={MARK_SHARE} /> },
      checked: target.kind === "Main",
    }),
    ...spaces.map((space) =>
      menuItem(space.spaceId, space.displayName, () => choose({ kind: "Space", space }), {
        mark: { kind: "Picture", picture: <FacePicture face={space} size={SIZE} shape="RoundedSquare" /> },
        checked: target.kind === "Space" && target.space.spaceId === space.spaceId,
      }),
    ),
  ];
}

interface TargetPickerProps {
  readonly host: ProfileHost;
  readonly editor: ProfileEditor;
}

/** Says which profile is edited, and lets the reader choose another. */
export function TargetPicker({ host, editor }: TargetPickerProps) {
  const { core } = host;
  // With unsaved changes `chooseTarget` leaves the target as it is and points to the changes
  // instead, so nothing has to be checked here.
  const { target, chooseTarget } = editor;
  // While there is no rail yet, the menu offers just the main profile.
  const rail = useStore(core.rail);
  // Needed twice: to measure where the menu goes, and to tell the menu what opened it.
  const button = useRef<HTMLButtonElement>(null);
  // Both whether the menu is open and where it stands: undefined means closed. The button is
  // measured at the click that opens the menu, and a second click clears the box.
  const [box, setBox] = useState<TargetBox>();
  return (
    <>
      <ChoiceButton
        ref={button}
        expanded={box !== undefined}
        onClick={() => setBox(box ? undefined : button.current?.getBoundingClientRect())}
        className={styles.picker}
      >
        {target.kind === "Main" ? MAIN_PROFILE : target.space.displayName}
      </ChoiceButton>
      {box && (
        <Menu
          entries={targetEntries(rail?.spaces ?? [], target, chooseTarget)}
          anchor={{ kind: "UnderLeftEdge", target: box }}
          label="Profiles"
          width="Menu"
          opener={button}
          onClose={() => setBox(undefined)}
        />
      )}
    </>
  );
}
