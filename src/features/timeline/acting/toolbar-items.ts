/*
 * Defines the toolbar's items: how each looks, which offer it needs and in what order it stands
 * while Shift is held. The looks serve both toolbar layouts, while the order applies to the
 * expanded one.
 */
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import type { MessageOffers } from "./message-offers.ts";

export type ToolbarItemKind =
  "CopyId" | "CopyLink" | "Pin" | "Unpin" | "Reply" | "AddReaction" | "Edit" | "Delete" | "More";

export const TOOLBAR_ITEM_LOOKS: Readonly<
  Record<ToolbarItemKind, { readonly label: string; readonly icon: GlyphName; readonly danger?: boolean }>
> = {
  CopyId: { label: "Copy Message ID", icon: "IdSquare" },
  CopyLink: { label: "Copy Message Link", icon: "Link" },
  Pin: { label: "Pin Message", icon: "PushPin" },
  Unpin: { label: "Unpin Message", icon: "PushPin" },
  Reply: { label: "Reply", icon: "ArrowBendUpLeft" },
  AddReaction: { label: "Add Reaction", icon: "Smiley" },
  Edit: { label: "Edit", icon: "PencilSimple" },
  Delete: { label: "Delete", icon: "Trash", danger: true },
  More: { label: "More", icon: "DotsThree" },
};

/**
 * AddReaction is the one whose offer has another name, "react". More has no offer and is left out.
 */
const OFFER_OF: Readonly<Record<Exclude<ToolbarItemKind, "More">, keyof MessageOffers>> = {
  CopyId: "copyId",
  CopyLink: "copyLink",
  Pin: "pin",
  Unpin: "unpin",
  Reply: "reply",
  AddReaction: "react",
  Edit: "edit",
  Delete: "delete",
};

const FIRST = ["CopyId", "CopyLink", "Pin", "Unpin"] as const;
/**
 * Has no More, so what an own message offers beyond these, such as a download, is not reachable
 * from this layout.
 */
const FOR_OWN = [...FIRST, "Reply", "AddReaction", "Edit", "Delete"] as const;
const FOR_OTHERS = [...FIRST, "AddReaction", "Reply", "More"] as const;

/** The toolbar's items while Shift is held; another person's message always has its menu. */
export function expandedToolbarItems(offers: MessageOffers, isOwn: boolean): readonly ToolbarItemKind[] {
  const kinds: readonly ToolbarItemKind[] = isOwn ? FOR_OWN : FOR_OTHERS;
  // More must be tested first, as it has no entry in OFFER_OF. Filtering keeps the list's order.
  return kinds.filter((kind) => kind === "More" || offers[OFFER_OF[kind]]);
}
