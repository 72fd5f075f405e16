/*
 * Shows the menu of a category's heading, whose one entry creates a channel in that category. What
 * it offers depends on the reader's rights in the whole space, not in the category.
 */
import { useEffect, useEffectEvent } from "react";
import type { CardAnchor } from "../../../common/controls/cards/placing.ts";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import { menuItem } from "../../../common/controls/menus/menu-entries.ts";
import { useSpaceRights } from "../../../common/controls/room-menus/room-rights.ts";
import type { Core } from "../../../common/core/core.ts";
import type { SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { SpaceCategory } from "../../../shared/core-port/rooms.ts";

export interface OpenCategoryMenu {
  readonly category: Pick<SpaceCategory, "spaceId" | "displayName">;
  readonly anchor: CardAnchor;
}

interface CategoryMenuProps {
  readonly core: Core;
  readonly spaceId: SpaceId;
  readonly open: OpenCategoryMenu;
  readonly onCreateChannel: (categoryId: SpaceId) => void;
  readonly onClose: () => void;
}

/** The menu of a category's heading. It closes by itself when it has nothing to offer. */
export function CategoryMenu({ core, spaceId, open, onCreateChannel, onClose }: CategoryMenuProps) {
  const rights = useSpaceRights(core, spaceId);
  // "Reading" doesn't count as empty, or the menu would close before the rights are known. Until
  // then it is drawn with undefined entries.
  const isEmpty = rights !== "Reading" && !rights.mayAddRooms;
  // Lets the effect call the present `onClose` without depending on it, so a new callback from the
  // parent doesn't run the effect again.
  const close = useEffectEvent(onClose);
  useEffect(() => {
    if (isEmpty) close();
  }, [isEmpty]);
  // Draws nothing in the meantime, as the effect closes the menu only after this render.
  if (isEmpty) return null;
  const { category, anchor } = open;
  const create = menuItem("channel", "Create Channel", () => onCreateChannel(category.spaceId), { icon: "PlusCircle" });
  return (
    <Menu
      entries={rights === "Reading" ? undefined : [create]}
      anchor={anchor}
      label={category.displayName}
      width="Menu"
      onClose={onClose}
    />
  );
}
