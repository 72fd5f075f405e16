/*
 * Lays out the side panel of the profile editor: a header with the profile picker and the hide
 * button, and below it the avatar section. It keeps no state of its own; the editor comes from
 * outside and hiding is left to the caller.
 */
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { AvatarSection } from "./avatar-section.tsx";
import styles from "./styles-panel.module.css";
import { TargetPicker } from "./target-picker.tsx";
import type { ProfileEditor } from "./use-profile-editor.ts";

interface StylesPanelProps {
  readonly host: ProfileHost;
  /**
   * The picker and the avatar section get the same editor, so a profile chosen in one is the
   * profile changed in the other.
   */
  readonly editor: ProfileEditor;
  readonly onHide: () => void;
  readonly onChangeAvatar: () => void;
}

/** Where the reader chooses which of their profiles they edit, and how it looks. */
export function StylesPanel({ host, editor, onHide, onChangeAvatar }: StylesPanelProps) {
  // The header stands outside the scroll area, so it stays in reach while the sections scroll.
  return (
    <aside aria-label="Styles" className={styles.panel}>
      <div className={styles.header}>
        <TargetPicker host={host} editor={editor} />
        <Tooltip text="Hide Styles" placement="Above">
          <IconButton label="Hide Styles" icon="CaretDoubleRight" onClick={() => onHide()} className={styles.hide} />
        </Tooltip>
      </div>
      <ScrollArea bar="Thin" contentClassName={styles.sections}>
        <AvatarSection editor={editor} onChangeAvatar={onChangeAvatar} />
      </ScrollArea>
    </aside>
  );
}
