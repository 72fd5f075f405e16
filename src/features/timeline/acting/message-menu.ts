/*
 * Builds the entries of a message's menu from what is offered, the quick reactions and a set of
 * handlers. Fixed tables give each group's words and order, and an entry appears when its offer is
 * true. The same offer name then picks the handler, so the tables, the offers and the handlers
 * must agree on their names. Reactions go their own way, since one offer yields a row of tiles and
 * a further entry.
 */
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import { type MenuEntry, type MenuModifiers, menuItem } from "../../../common/controls/menus/menu-entries.ts";
import { withLines } from "../../../common/controls/menus/menu-groups.ts";
import type { MessageOffers } from "./message-offers.ts";

/** What the entries of one message's menu run. */
export interface MessageMenuHandlers {
  readonly react: (reaction: string) => void;
  readonly addReaction: () => void;
  readonly reply: () => void;
  readonly edit: () => void;
  readonly createThread: () => void;
  readonly pin: (modifiers: MenuModifiers) => void;
  readonly unpin: (modifiers: MenuModifiers) => void;
  readonly endPoll: () => void;
  readonly download: () => void;
  readonly copyText: () => void;
  readonly copyLink: () => void;
  readonly copyId: () => void;
  readonly delete: (modifiers: MenuModifiers) => void;
}

interface EntryWords {
  /**
   * "react" is left out because it has no single handler: it leads to both react and addReaction.
   */
  readonly offer: Exclude<keyof MessageOffers, "react">;
  readonly key: string;
  readonly label: string;
  readonly icon: GlyphName;
}

/**
 * The order here is the order in the menu. Pin and unpin can both be listed, as messageOffers
 * grants at most one of them.
 */
const ANSWERING: readonly EntryWords[] = [
  { offer: "reply", key: "reply", label: "Reply", icon: "ArrowBendUpLeft" },
  { offer: "edit", key: "edit", label: "Edit Message", icon: "PencilSimple" },
  { offer: "createThread", key: "create-thread", label: "Create Thread", icon: "Spool" },
  { offer: "pin", key: "pin", label: "Pin Message", icon: "PushPin" },
  { offer: "unpin", key: "unpin", label: "Unpin Message", icon: "PushPin" },
  { offer: "endPoll", key: "end-poll", label: "End Poll", icon: "BarsLeft" },
];

const TAKING: readonly EntryWords[] = [
  { offer: "download", key: "download", label: "Download", icon: "DownloadSimple" },
  { offer: "copyText", key: "copy-text", label: "Copy Text", icon: "Copy" },
  { offer: "copyLink", key: "copy-link", label: "Copy Message Link", icon: "Link" },
  { offer: "copyId", key: "copy-id", label: "Copy Message ID", icon: "IdSquare" },
];

const DELETING: readonly EntryWords[] = [{ offer: "delete", key: "delete", label: "Delete Message", icon: "Trash" }];

function reactingEntries(
  { react }: MessageOffers,
  reactions: readonly string[],
  run: MessageMenuHandlers,
): readonly MenuEntry[] {
  if (!react) return [];
  const tiles = reactions.map((emoji) => ({
    key: emoji,
    label: `React with ${emoji}`,
    emoji,
    // Each tile carries its own emoji, which also serves as its key, so the reactions must not
    // repeat.
    run: () => run.react(emoji),
  }));
  return [
    { kind: "Tiles", key: "tiles", tiles },
    menuItem("add-reaction", "Add Reaction", run.addReaction, { icon: "Smiley" }),
  ];
}

/** The entries of a message's menu, in groups with a line between them. */
export function messageMenuEntries(
  offers: MessageOffers,
  reactions: readonly string[],
  handlers: MessageMenuHandlers,
): readonly MenuEntry[] {
  // Offers that are false drop out before an entry is made, so a group may end up empty. With just
  // copyId offered, ANSWERING and DELETING give nothing and TAKING gives one entry.
  const entriesOf = (group: readonly EntryWords[]): readonly MenuEntry[] =>
    group
      .filter(({ offer }) => offers[offer])
      .map(({ offer, key, label, icon }) =>
        menuItem(key, label, handlers[offer], { icon, danger: offer === "delete" }),
      );
  return withLines([reactingEntries(offers, reactions, handlers), ...[ANSWERING, TAKING, DELETING].map(entriesOf)]);
}
