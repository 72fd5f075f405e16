/*
 * Shows a settings menu in the header and a message menu that opens from a button, a right-click
 * or the address. Choosing an entry adds a word to the notes, which are printed on the page. Half
 * a second after the message menu opens, a late text arrives and changes an entry in its submenu,
 * while the menu stays open.
 */
import { useEffect, useRef, useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { CardToggle } from "../../../common/controls/cards/card-toggle.tsx";
import type { CardAnchor } from "../../../common/controls/cards/placing.ts";
import { contextMenuOf } from "../../../common/controls/menus/context-menu.ts";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import type { MenuAction, MenuEntry, MenuModifiers } from "../../../common/controls/menus/menu-entries.ts";
import { Stand } from "../stand.tsx";
import styles from "./menus.module.css";

type Note = (words: string) => void;

/** `until` comes while the menu is open, as an answer of the core does. */
function entriesWith(note: Note, until: string | undefined): readonly MenuEntry[] {
  // Makes an action that notes its words when it is run, and adds " with shift" if that key was
  // held: "reply" becomes "reply with shift".
  const run = (words: string): MenuAction => ({
    kind: "Run",
    run: ({ shift }: MenuModifiers) => note(shift ? `${words} with shift` : words),
  });
  // Built afresh on each draw of Page, which is how a late `until` reaches a menu that is already
  // open. The entries mix tiles, plain, disabled, checked and dangerous items, a submenu and a
  // trailing button. One label repeats its phrase nine times, to be far longer than its
  // neighbours.
  return [
    {
      kind: "Tiles",
      key: "reactions",
      tiles: ["👍", "❤️", "😂", "🎉"].map((emoji) => ({
        key: emoji,
        label: `React with ${emoji}`,
        emoji,
        // Notes the emoji alone. Unlike the actions made by `run`, it takes no account of shift.
        run: () => note(emoji),
      })),
    },
    { kind: "Item", key: "reply", label: "Reply", icon: "ArrowBendUpLeft", action: run("reply") },
    { kind: "Item", key: "edit", label: "Edit Message", icon: "PencilSimple", disabled: true, action: run("edit") },
    {
      kind: "Item",
      key: "mute",
      label: "Mute",
      icon: "BellSlash",
      note: "Until you turn it back on",
      action: {
        kind: "Submenu",
        entries: [
          { kind: "Item", key: "15", label: "For 15 Minutes", action: run("15") },
          { kind: "Item", key: "60", label: "For 1 Hour", note: until, action: run("60") },
          { kind: "Item", key: "long", label: `Until ${"everybody has read it, and ".repeat(9)}`, action: run("long") },
        ],
      },
    },
    { kind: "Separator", key: "line" },
    { kind: "Heading", key: "status", label: "Status" },
    {
      kind: "Item",
      key: "idle",
      label: "Idle",
      mark: { kind: "Dot", dot: "Idle" },
      checked: true,
      action: run("idle"),
    },
    {
      kind: "Item",
      key: "cake",
      label: "Eating cake",
      mark: { kind: "Emoji", emoji: "🍰" },
      trailing: { label: "Clear Status", icon: "XCircle", run: () => note("clear") },
      action: run("cake"),
    },
    { kind: "Item", key: "hide", label: "Hide names", checkBox: "Checked", action: run("hide") },
    { kind: "Item", key: "delete", label: "Delete Message", icon: "Trash", danger: true, action: run("delete") },
  ];
}

/**
 * The first is always the chosen one. Running another notes its label but does not move the mark,
 * since no state stands behind it.
 */
const choices = (note: Note): readonly MenuEntry[] =>
  ["Default", "All messages", "Mentions only", "Muted"].map((label, index) => ({
    kind: "Item",
    key: label,
    label,
    radio: index === 0 ? "Chosen" : "Unchosen",
    action: { kind: "Run", run: () => note(label) },
  }));

/** `&open` shows the menu from the start. */
export function Page() {
  // Passed to the message menu as its opener in every case, also when a right-click or the address
  // opened it.
  const button = useRef<HTMLButtonElement>(null);
  // Holds both whether the message menu is open and where: undefined means closed. The address is
  // searched for the bare letters "open", so they count anywhere in the query. Only the first draw
  // uses that result.
  const [anchor, setAnchor] = useState<CardAnchor | undefined>(
    window.location.search.includes("open") ? { kind: "Point", x: 20, y: 120 } : undefined,
  );
  const [notes, setNotes] = useState<readonly string[]>([]);
  // The updater form keeps both notes when one event makes two before the next draw.
  const note = (words: string): void => setNotes((before) => [...before, words]);
  const close = (): void => setAnchor(undefined);
  const [until, setUntil] = useState<string>();
  // The timer starts whenever the anchor changes to a new place, and the cleanup stops the old
  // one, so a menu closed within 500 ms gets no answer from it. Without an anchor there is no
  // timer, and clearTimeout does nothing with undefined. The text is not taken back on closing: a
  // menu opened again has it from the start.
  useEffect(() => {
    const answer = anchor && setTimeout(() => setUntil("Until 15:05"), 500);
    return () => clearTimeout(answer);
  }, [anchor]);
  // The button toggles: with an anchor it closes the menu, otherwise it takes its own rectangle as
  // the anchor. That rectangle is measured at the click and does not follow later scrolling.
  return (
    <>
      <header className={styles.header}>
        <div className={styles.cell}>
          <CardToggle
            glyph="Bell"
            words="Notification Settings"
            popup="menu"
            shortcut={(event) => event.altKey && event.code === "KeyB"}
            card={({ under, opener, close: closeCard }) => (
              <Menu
                entries={choices(note)}
                anchor={{ kind: "OnLineRightEdge", target: under }}
                label="Notification Settings"
                width="Menu"
                opener={opener}
                onClose={closeCard}
              />
            )}
          />
        </div>
      </header>
      <Stand title="Menu">
        <Button
          ref={button}
          kind="Secondary"
          type="button"
          expanded={anchor !== undefined}
          onClick={({ currentTarget }) =>
            setAnchor(anchor ? undefined : { kind: "UnderLeftEdge", target: currentTarget.getBoundingClientRect() })
          }
        >
          Message menu
        </Button>
        <button
          type="button"
          className={styles.row}
          onContextMenu={contextMenuOf((point, { left }) => {
            // Notes the place relative to `left`, rounded to a whole number: x at 112.4 with left
            // at 100 gives "at 12". The note thus does not depend on where the row lies on the
            // page.
            note(`at ${Math.round(point.x - left)}`);
            setAnchor({ kind: "Point", ...point });
          })}
        >
          Right-click here
        </button>
        <output aria-label="Notes">{notes.join(", ")}</output>
      </Stand>
      {anchor && (
        <Menu
          entries={entriesWith(note, until)}
          anchor={anchor}
          label="Message"
          width="Message"
          opener={button}
          onClose={close}
        />
      )}
    </>
  );
}
