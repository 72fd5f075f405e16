import { useRef, useState } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import type { CardAnchor } from "../../common/controls/cards/placing.ts";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { Menu } from "../../common/controls/menus/menu.tsx";
import type { MenuEntry } from "../../common/controls/menus/menu-entries.ts";
import styles from "./composer-line.module.css";

const UPLOAD = "Upload a File";
const MENU_GAP = 8;

interface PlusMenuProps {
  readonly onPick: (files: readonly File[]) => void;
}

/** What can be added to a message beside its text. */
export function PlusMenu({ onPick }: PlusMenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  const [anchor, setAnchor] = useState<CardAnchor>();
  const close = (): void => setAnchor(undefined);
  const toggle = (): void => {
    const target = button.current?.getBoundingClientRect();
    if (anchor || !target) close();
    else setAnchor({ kind: "AboveLeftEdge", target, gap: MENU_GAP });
  };
  const entries: readonly MenuEntry[] = [
    {
      kind: "Item",
      key: "upload",
      label: UPLOAD,
      icon: "FileArrowUp",
      action: { kind: "Run", run: () => picker.current?.click() },
    },
  ];
  return (
    <>
      <Tooltip text={UPLOAD} placement="Above" shut={anchor !== undefined}>
        <IconButton
          ref={button}
          label={UPLOAD}
          icon="Plus"
          expanded={anchor !== undefined}
          className={styles.control}
          onClick={toggle}
        />
      </Tooltip>
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          const files = [...(target.files ?? [])];
          // Else the same file could not be chosen a second time.
          target.value = "";
          onPick(files);
        }}
      />
      {anchor && (
        <Menu entries={entries} anchor={anchor} label={UPLOAD} width="Choices" opener={button} onClose={close} />
      )}
    </>
  );
}
