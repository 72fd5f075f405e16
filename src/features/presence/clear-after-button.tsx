/*
 * Pairs a button with the menu from which the reader chooses when a status clears. The menu is
 * open exactly while a target box is stored, so one state says both whether it shows and where. A
 * click on the button measures it and stores the box; another click, or the menu's own closing,
 * removes it. The choice itself belongs to the caller.
 */
import { useRef, useState } from "react";
import { ChoiceButton } from "../../common/controls/buttons/choice-button.tsx";
import type { TargetBox } from "../../common/controls/cards/placing.ts";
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
  // Read once per render, so that the button and the menu count from the same moment: at 22:10
  // both let one hour end at 23:10.
  const now = clock();
  return (
    <>
      <ChoiceButton
        ref={button}
        disabled={disabled}
        expanded={target !== undefined}
        onClick={() => setTarget(target ? undefined : button.current?.getBoundingClientRect())}
        className={styles.clearAfter}
      >
        {clearAfterButtonWords(choice, now)}
      </ChoiceButton>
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
