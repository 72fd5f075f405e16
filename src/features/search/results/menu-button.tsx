/*
 * Gives a button that opens a menu under itself, and a ready menu for picking one of several
 * choices. MenuButton holds the open state and hands the menu its place, its opener and a way to
 * close. ChoiceMenu takes that record and passes it on to Menu, so the two are used together,
 * though MenuButton can show any other node.
 */
import { type ReactNode, type RefObject, useRef, useState } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import { type MenuEntry, menuItem } from "../../../common/controls/menus/menu-entries.ts";

/** What a menu needs that hangs from a button. */
interface OpenMenu {
  /**
   * The button's box as measured when it was pressed; it is not measured again while the menu is
   * open.
   */
  readonly target: TargetBox;
  readonly opener: RefObject<HTMLButtonElement | null>;
  readonly close: () => void;
}

interface MenuButtonProps {
  readonly glyph: GlyphName;
  readonly words?: string | undefined;
  /** Names a button without words. */
  readonly tooltip?: string | undefined;
  /**
   * Called only while the menu is open, so the content is not built before the first press.
   */
  readonly menu: (open: OpenMenu) => ReactNode;
  readonly className?: string | undefined;
}

/** A button that opens a menu under itself, and closes it. */
export function MenuButton({ glyph, words, tooltip, menu, className }: MenuButtonProps) {
  const opener = useRef<HTMLButtonElement>(null);
  // Both the place and the open state: undefined means closed. A press while it is open clears it,
  // and the next opening measures the button afresh, wherever it stands by then.
  const [target, setTarget] = useState<TargetBox>();
  const button = (
    <Button
      ref={opener}
      kind="Secondary"
      type="button"
      label={tooltip}
      expanded={target !== undefined}
      onClick={() => setTarget(target ? undefined : opener.current?.getBoundingClientRect())}
      className={className}
    >
      <Glyph name={glyph} />
      {words}
    </Button>
  );
  return (
    <>
      {tooltip === undefined ? (
        button
      ) : (
        <Tooltip text={tooltip} placement="Above" shut={target !== undefined}>
          {button}
        </Tooltip>
      )}
      {target && menu({ target, opener, close: () => setTarget(undefined) })}
    </>
  );
}

interface ChoiceMenuProps<Key extends string> {
  readonly open: OpenMenu;
  readonly label: string;
  /** Stands over the choices. */
  readonly lead?: string | undefined;
  readonly choices: readonly { readonly key: Key; readonly label: string }[];
  readonly chosen: Key;
  readonly onChoose: (key: Key) => void;
}

/** A menu of which one item is always chosen. */
export function ChoiceMenu<Key extends string>(props: ChoiceMenuProps<Key>) {
  const { open, label, lead, choices, chosen, onChoose } = props;
  // The heading comes first and only when there is a lead. Each choice is a radio item, marked by
  // comparing its key with chosen. Choosing only reports the key: the mark moves when the caller
  // passes a new chosen.
  const entries: readonly MenuEntry[] = [
    ...(lead === undefined ? [] : [{ kind: "Heading" as const, key: "lead", label: lead }]),
    ...choices.map((choice) =>
      menuItem(choice.key, choice.label, () => onChoose(choice.key), {
        radio: choice.key === chosen ? "Chosen" : "Unchosen",
      }),
    ),
  ];
  return (
    <Menu
      entries={entries}
      anchor={{ kind: "UnderRightEdge", target: open.target }}
      label={label}
      width="Choices"
      opener={open.opener}
      onClose={open.close}
    />
  );
}
