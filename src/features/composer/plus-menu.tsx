/*
 * Offers files and polls from one button beside the message field. The button opens a menu above
 * itself; one entry clicks a hidden file input, whose choice goes to onPick, and the other brings
 * up the poll dialogue. Menu and dialogue have states of their own, so the dialogue outlives the
 * menu that opened it.
 */
import { useRef, useState } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import type { CardAnchor } from "../../common/controls/cards/placing.ts";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { lateView } from "../../common/controls/late-view.tsx";
import { Menu } from "../../common/controls/menus/menu.tsx";
import { type MenuEntry, menuItem } from "../../common/controls/menus/menu-entries.ts";
import type { Core } from "../../common/core/core.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";
import styles from "./composer-line.module.css";

/**
 * The import sits inside the function, so loading the menu's module does not load the dialogue's
 * with it.
 */
const CreatePollDialog = lateView(async () => (await import("./polls/create-poll-dialog.tsx")).CreatePollDialog);

const UPLOAD = "Upload a File";
const MENU_GAP = 8;

interface PlusMenuProps {
  readonly core: Core;
  /** Where a poll is posted. */
  readonly timelineKey: TimelineKey;
  readonly onPick: (files: readonly File[]) => void;
}

/** What can be added to a message beside its text. */
export function PlusMenu({ core, timelineKey, onPick }: PlusMenuProps) {
  // Measured to place the menu, and handed to it as its opener.
  const button = useRef<HTMLButtonElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  // Doubles as the open state: the menu shows, and the tooltip is shut, while there is an anchor.
  const [anchor, setAnchor] = useState<CardAnchor>();
  const [writesPoll, setWritesPoll] = useState(false);
  const close = (): void => setAnchor(undefined);
  const toggle = (): void => {
    // Measured at each press, so the menu opens where the button is now.
    const target = button.current?.getBoundingClientRect();
    // A second press closes the menu, and without a button to measure it stays closed.
    if (anchor || !target) close();
    else setAnchor({ kind: "AboveLeftEdge", target, gap: MENU_GAP });
  };
  const entries: readonly MenuEntry[] = [
    menuItem("upload", UPLOAD, () => picker.current?.click(), { icon: "FileArrowUp" }),
    menuItem("poll", "Create Poll", () => setWritesPoll(true), { icon: "BarsLeft" }),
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
          // Copied into an array first, because clearing the input's value below empties its list
          // of files.
          const files = [...(target.files ?? [])];
          // Else the same file could not be chosen a second time.
          target.value = "";
          onPick(files);
        }}
      />
      {anchor && (
        <Menu entries={entries} anchor={anchor} label={UPLOAD} width="Choices" opener={button} onClose={close} />
      )}
      {writesPoll && <CreatePollDialog core={core} timelineKey={timelineKey} onClose={() => setWritesPoll(false)} />}
    </>
  );
}
