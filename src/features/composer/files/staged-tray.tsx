/*
 * Draws the waiting files as a row that scrolls sideways. It keeps no state: tiles come in from
 * the owner, and a press on a tile's button hands that tile's id back through onDelete, so a tile
 * leaves when the owner passes a list without it. A refused tile stays in the row with the reason
 * under its name.
 */
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { StagedTile } from "../../../common/core/timeline/staged-files-store.ts";
import { fileRefusalText } from "./file-refusals.ts";
import styles from "./staged-tray.module.css";

/**
 * Serves as both the tooltip and the button's label, so the two can't drift apart.
 */
const DELETE = "Delete Attachment";

interface StagedTrayProps {
  readonly tiles: readonly StagedTile[];
  readonly onDelete: (id: number) => void;
}

/** The files that wait to be sent, over the box's line. */
export function StagedTray({ tiles, onDelete }: StagedTrayProps) {
  // With nothing waiting, not even an empty list is left for screen readers.
  if (tiles.length === 0) return null;
  return (
    <ScrollArea bar="ThinSideways" className={styles.tray}>
      <ul aria-label="Files to send" className={styles.files}>
        {tiles.map((tile) => (
          <StagedFileTile key={tile.id} tile={tile} onDelete={onDelete} />
        ))}
      </ul>
    </ScrollArea>
  );
}

interface StagedFileTileProps {
  readonly tile: StagedTile;
  readonly onDelete: (id: number) => void;
}

/**
 * Without a preview the file glyph fills the field. The picture's alt is empty because the list
 * item already carries the name.
 */
function StagedFileTile({ tile: { id, name, preview, refusal }, onDelete }: StagedFileTileProps) {
  return (
    <li aria-label={name} className={styles.tile}>
      <div className={styles.field}>
        {preview ? (
          <img src={preview} alt="" draggable={false} className={styles.picture} />
        ) : (
          <Glyph name="File" className={styles.glyph} />
        )}
      </div>
      <div title={name} className={styles.name}>
        {name}
      </div>
      {refusal && <div className={styles.problem}>{fileRefusalText(refusal)}</div>}
      <div className={styles.actions}>
        <Tooltip text={DELETE} placement="Above">
          <IconButton label={DELETE} icon="Trash" className={styles.delete} onClick={() => onDelete(id)} />
        </Tooltip>
      </div>
    </li>
  );
}
