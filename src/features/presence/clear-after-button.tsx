import { useRef, useState } from "react";
import { menuStateOf } from "../../common/controls/buttons/button.tsx";
import type { TargetBox } from "../../common/controls/cards/placing.ts";
import { classNames } from "../../common/controls/class-names.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import { Menu } from "../../common/controls/menus/menu.tsx";
import { type ClearAfter, clearAfterButtonWords, menuEntries } from "./clear-after.ts";
import styles from "./set-status-dialog.module.css";

const MENU_GAP = 8;

interface ClearAfterButtonProps {
  readonly choice: ClearAfter;
  readonly onChoose: (choice: ClearAfter) => void;
  readonly clock: () => number;
  readonly disabled: boolean;
}

/** Says when a custom status will clear, and lets the reader choose. */
export function ClearAfterButton({ choice, onChoose, clock, disabled }: ClearAfterButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [target, setTarget] = useState<TargetBox>();
  const now = clock();
  return (
    <>
      <button
        ref={button}
        type="button"
        disabled={disabled}
        {...menuStateOf(target !== undefined)}
        onClick={() => setTarget(target ? undefined : button.current?.getBoundingClientRect())}
        className={classNames(styles.clearAfter, ring.ring)}
      >
        {clearAfterButtonWords(choice, now)}
        <Glyph name="CaretDown" className={styles.caret} />
      </button>
      {target && (
        <Menu
          entries={menuEntries(choice, now, onChoose)}
          anchor={{ kind: "Beside", side: "Right", gap: MENU_GAP, target }}
          label="Clear after"
          width="Menu"
          opener={button}
          onClose={() => setTarget(undefined)}
        />
      )}
    </>
  );
}
