/*
 * Draws the buttons at a message's corner in one of two layouts, chosen by whether Shift is held.
 * Both layouts get the same offers and the same More button, and hand each press to the acting
 * record, which does the work or opens a card. The offers are computed at each draw from the item
 * and the room's snapshot, so the toolbar must subscribe to the room. Quick reactions are held
 * still while their layout is mounted.
 */
import { Fragment, type MouseEvent, type ReactNode, type Ref, useRef, useState } from "react";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import { speak } from "../../../common/controls/speak.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { TOOLBAR_REACTION_COUNT } from "../row/quick-reactions.ts";
import { besideAnchor, clickAnchor } from "./click-anchor.ts";
import type { MessageOffers } from "./message-offers.ts";
import styles from "./message-toolbar.module.css";
import { expandedToolbarItems, TOOLBAR_ITEM_LOOKS, type ToolbarItemKind } from "./toolbar-items.ts";
import type { MessageActing } from "./use-message-acting.ts";

interface ToolbarButtonProps {
  readonly label: string;
  readonly icon: GlyphName;
  readonly danger?: boolean | undefined;
  /**
   * Tells assistive technology that the button brings up a menu; otherwise the attribute is left
   * out.
   */
  readonly opensMenu?: boolean | undefined;
  readonly onClick: (event: MouseEvent<HTMLButtonElement>) => void;
  readonly ref?: Ref<HTMLButtonElement> | undefined;
}

function ToolbarButton({ label, icon, danger, opensMenu, onClick, ref }: ToolbarButtonProps) {
  return (
    <Tooltip text={label} placement="Above">
      <button
        ref={ref}
        type="button"
        aria-label={label}
        aria-haspopup={opensMenu ? "menu" : undefined}
        className={classNames(styles.button, danger && styles.danger, ring.ring)}
        onClick={onClick}
      >
        <Glyph name={icon} />
      </button>
    </Tooltip>
  );
}

interface ToolbarProps {
  readonly item: MessageItem;
  readonly acting: MessageActing;
  readonly className?: string | undefined;
}

/** The actions at a message's corner. With Shift held there are more, and none of them asks a question. */
export function MessageToolbar({ item, acting, className }: ToolbarProps) {
  const isExpanded = useStore(acting.shiftHeld);
  // Whether the message is pinned decides what is offered.
  useStore(acting.room);
  // Names whichever More button is mounted at the time: the two layouts are different components,
  // so a switch replaces the button. It is null when the expanded layout shows none, as for the
  // reader's own message.
  const more = useRef<HTMLButtonElement>(null);
  const openMenu = (): void => {
    // Passing the ref as opener lets a second press close the menu: openCard sees the same kind
    // and item already open and clears the card. The menu stands beside the button even after a
    // mouse click, unlike the picker.
    if (more.current) acting.openCard("Menu", item, besideAnchor(more.current), more);
  };
  // Made once for both layouts, so the More button keeps its ref and handler whichever of them
  // draws it.
  const inputs = {
    item,
    acting,
    offers: acting.offersOf(item),
    more: <ToolbarButton ref={more} {...TOOLBAR_ITEM_LOOKS.More} opensMenu onClick={openMenu} />,
  };
  return (
    <div role="toolbar" aria-label="Message actions" className={className}>
      <div className={classNames(styles.card, isExpanded && styles.expanded)}>
        {isExpanded ? <ExpandedItems {...inputs} /> : <QuickItems {...inputs} />}
      </div>
    </div>
  );
}

interface ItemsProps {
  readonly item: MessageItem;
  readonly acting: MessageActing;
  readonly offers: MessageOffers;
  /** The button that opens the message's menu. */
  readonly more: ReactNode;
}

function QuickItems({ item, acting, offers, more }: ItemsProps) {
  // The whole list is frozen first and cut afterwards, so a later ranking cannot move another
  // emoji into the part shown.
  const reactions = useFirstRead(acting.quickReactions).slice(0, TOOLBAR_REACTION_COUNT);
  return (
    <>
      {offers.react && (
        <>
          {reactions.map((emoji) => (
            <button
              key={emoji}
              type="button"
              aria-label={`React with ${emoji}`}
              className={classNames(styles.button, styles.emoji, ring.ring)}
              onClick={({ currentTarget }) => {
                // pick rather than toggle: a second press of the same emoji leaves the reaction in
                // place instead of taking it back.
                acting.pick(item, emoji);
                speak(currentTarget, `Reacted with ${emoji}`);
              }}
            >
              <span aria-hidden="true">{emoji}</span>
            </button>
          ))}
          <span className={styles.line} />
          <ToolbarButton
            {...TOOLBAR_ITEM_LOOKS.AddReaction}
            onClick={(event) => acting.openCard("Picker", item, clickAnchor(event))}
          />
        </>
      )}
      {offers.edit && <ToolbarButton {...TOOLBAR_ITEM_LOOKS.Edit} onClick={() => acting.edit(item)} />}
      {offers.reply && <ToolbarButton {...TOOLBAR_ITEM_LOOKS.Reply} onClick={() => acting.reply(item)} />}
      {more}
    </>
  );
}

/**
 * The first that a list holds. A reaction that is pressed ranks them anew, but they stay where they are while the toolbar
 * stands: the second press of a double click would meet another one.
 */
function useFirstRead(list: ReadableStore<readonly string[]>): readonly string[] {
  const now = useStore(list);
  const [first, setFirst] = useState(now);
  // Setting state while drawing makes React draw this component again at once, before its
  // children. The condition fails as soon as the first list is filled, so it cannot loop. An empty
  // list followed by ["👍", "🎉"] takes that order, and a later ["🎉", "👍"] changes nothing.
  if (first.length === 0 && now.length > 0) setFirst(now);
  return first;
}

function ExpandedItems({ item, acting, offers, more }: ItemsProps) {
  // The record's type demands a handler for each kind but More, so a new kind cannot be added
  // without one. More is drawn from the element passed in.
  const run: Readonly<Record<Exclude<ToolbarItemKind, "More">, (event: MouseEvent) => void>> = {
    CopyId: () => acting.copyId(item),
    CopyLink: () => acting.copyLink(item),
    // This layout stands for Shift being held, so the modifier is written out instead of being
    // read from the event.
    Pin: () => acting.pin(item, { shift: true }),
    Unpin: () => acting.unpin(item, { shift: true }),
    Reply: () => acting.reply(item),
    // No opener is passed, so pressing again opens the picker at the new anchor rather than
    // closing it.
    AddReaction: (event) => acting.openCard("Picker", item, clickAnchor(event)),
    Edit: () => acting.edit(item),
    // Deletes without the question that confirmDelete would ask.
    Delete: () => acting.deleteNow(item),
  };
  // The order comes from expandedToolbarItems, which has already dropped what is not offered.
  return expandedToolbarItems(offers, item.isOwn).map((kind) =>
    kind === "More" ? (
      <Fragment key={kind}>{more}</Fragment>
    ) : (
      <ToolbarButton key={kind} {...TOOLBAR_ITEM_LOOKS[kind]} onClick={run[kind]} />
    ),
  );
}
