/*
 * Draws the "More" button of a profile card and, once pressed, the profile's menu beside it. One
 * piece of state, the anchor, says both whether the menu is open and where it stands. The place is
 * measured from the button at the press, and closing drops it.
 */
import { useRef, useState } from "react";
import { menuStateOf } from "../../../common/controls/buttons/button.tsx";
import { SecondaryIconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { besideSide, type CardAnchor, clientSize } from "../../../common/controls/cards/placing.ts";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { lateView } from "../../../common/controls/late-view.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { BandButton } from "./band-button.tsx";

/**
 * Loaded by a dynamic import, so the menu's code is not part of what this button needs to be
 * drawn.
 */
const ProfileMenu = lateView(async () => (await import("../menus/profile-menu.tsx")).ProfileMenu);

const GAP = 8;

interface CardMenuButtonProps {
  readonly host: ProfileHost;
  readonly person: PersonFace;
  /** On the card's band, or among the full profile's buttons. */
  readonly stands: "Band" | "Actions";
  /** Runs before an entry that leads away from the card. */
  readonly onLeave: () => void;
}

/** Opens the menu of the profile that a card shows. */
export function CardMenuButton({ host, person, stands, onLeave }: CardMenuButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [anchor, setAnchor] = useState<CardAnchor>();
  // A press while open closes the menu. With no button on the page there is nothing to measure,
  // and it stays shut.
  const turn = (): void => setAnchor(anchor || !button.current ? undefined : besideButton(button.current));
  const close = (): void => setAnchor(undefined);
  const isOpen = anchor !== undefined;
  // Both kinds of button get the same props, the ref among them, so measuring and the menu's
  // opener work for either.
  const shared = { ref: button, label: "More", icon: "DotsThree", onClick: turn, ...menuStateOf(isOpen) } as const;
  return (
    <>
      <Tooltip text="More" placement="Above" shut={isOpen}>
        {stands === "Band" ? <BandButton {...shared} /> : <SecondaryIconButton {...shared} />}
      </Tooltip>
      {anchor && (
        <ProfileMenu
          {...{ host, person, anchor, onLeave }}
          fullProfileShown={stands === "Actions"}
          opener={button}
          onClose={close}
        />
      )}
    </>
  );
}

/**
 * The box is in window coordinates, as is the width from which the side is picked.
 */
function besideButton(button: Element): CardAnchor {
  const target = button.getBoundingClientRect();
  return { kind: "Beside", target, gap: GAP, side: besideSide(target, clientSize().width) };
}
