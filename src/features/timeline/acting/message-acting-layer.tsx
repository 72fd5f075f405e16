/*
 * Turns the one open card of a message list into a menu or an emoji picker. The card's store holds
 * an item's id, and the message itself is looked up among the rows at each draw, so the card shows
 * its present state.
 */
import type { EmojiRequests } from "../../../common/controls/emoji/use-emoji-picker.ts";
import { lateView } from "../../../common/controls/late-view.tsx";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import { useStore } from "../../../common/core/use-store.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { MessageActing } from "./use-message-acting.ts";

/**
 * The picker's module is imported dynamically, apart from this module's own static imports.
 */
const EmojiPicker = lateView(async () => (await import("../../../common/controls/emoji/emoji-picker.tsx")).EmojiPicker);

interface MessageActingLayerProps {
  readonly acting: MessageActing;
  readonly rows: readonly MessageItem[];
  readonly picker: EmojiRequests;
}

/** Draws the open menu or reaction picker of a list's message. */
export function MessageActingLayer({ acting, rows, picker }: MessageActingLayerProps) {
  const card = useStore(acting.card);
  // What the entries depend on beside the message.
  useStore(acting.room);
  // menuEntries reads both stores by snapshot, which would not draw the menu again when they
  // change.
  useStore(acting.quickReactions);
  // A message that has left the rows takes its card off the screen, though the store still names
  // it.
  const item = card && rows.find(({ itemId }) => itemId === card.itemId);
  if (!item) return null;
  const { kind, anchor, opener } = card;
  if (kind === "Menu") {
    return (
      <Menu
        entries={acting.menuEntries(item, card)}
        anchor={anchor}
        label="Message"
        width="Message"
        onClose={acting.close}
        opener={opener}
      />
    );
  }
  return (
    <EmojiPicker
      core={picker}
      mode="React"
      anchor={anchor}
      opener={opener}
      onPick={(emoji) => {
        acting.close();
        acting.pick(item, emoji);
      }}
      onClose={acting.close}
    />
  );
}
