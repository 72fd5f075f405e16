/*
 * Lists what was shared in a room, split into a grid of pictures and a list of other files, with a
 * line for the state above them and a button for more below. The hook supplies the files, their
 * pictures and the state of loading. Tiles and rows report back through two shared callbacks,
 * which the panel turns into a saved file or a jump to a message.
 */
import { LoadMoreButton } from "../../common/controls/buttons/row-button.tsx";
import { saveFile } from "../../common/controls/files/file-handling.ts";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { StateLine } from "../../common/controls/notices/state-line.tsx";
import { PanelHeading } from "../../common/controls/panels/panel-heading.tsx";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import { useLatest } from "../../common/controls/use-latest.ts";
import type { Core } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import type { Jump } from "../../common/core/places/room-opener.ts";
import type { System } from "../../common/core/system.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { RoomFile } from "../../shared/core-port/reading.ts";
import { timelineKeyOf } from "../../shared/timeline-key.ts";
import { fileLinesOf } from "./file-lines.ts";
import { FileRow } from "./file-row.tsx";
import { FileTile } from "./file-tile.tsx";
import styles from "./files-panel.module.css";
import { useRoomFiles } from "./use-room-files.ts";

interface FilesPanelProps {
  readonly core: Core;
  readonly roomId: RoomId;
  readonly system: System;
  readonly objectUrls: ObjectUrls;
  readonly onJump: (message: Jump) => void;
  readonly onClose: () => void;
}

/**
 * Goes by the kind the media was sent as, so a video or an image file sent as a plain file is
 * listed as a row.
 */
const isPicture = ({ media }: RoomFile): boolean => media.kind === "Image";

/** The pictures and files that were shared in a room. */
export function FilesPanel({ core, roomId, system, objectUrls, onJump, onClose }: FilesPanelProps) {
  const toast = useToast();
  // Everything but loadMore stays together as the status, from which both the state line and the
  // lists are drawn.
  const { loadMore, ...status } = useRoomFiles(core, roomId, objectUrls);
  const download = useLatest(({ eventId, media }: RoomFile) => {
    void saveFile(system, toast, { kind: "RoomFile", roomId, eventId }, media.filename);
  });
  // The thread root is part of the timeline's key, so a file shared in a thread is looked for in
  // that thread and not in the room's main timeline.
  const jump = useLatest(({ eventId, message: { threadRootId } }: RoomFile) =>
    onJump({ ...timelineKeyOf(roomId, threadRootId), eventId }),
  );

  // At most one of the three is set, and loading wins over a failure. Files that are already there
  // stay listed below the line in either case.
  const { loading, empty, problem } = fileLinesOf(status);
  const { files, pictures } = status;
  // The two filters are exact opposites, so each file lands in one list only and keeps its order.
  // Pictures are drawn only once their stores exist, while the other files do not wait for that.
  const shown = files.filter(isPicture);
  const others = files.filter((file) => !isPicture(file));
  return (
    <section aria-label="Files" className={styles.panel}>
      <PanelHeading glyph="FolderSimple" title="Files" onClose={onClose} />
      <ScrollArea bar="Thin" className={styles.scroller} contentClassName={styles.content}>
        {loading && <StateLine kind="Loading" text={loading} />}
        {empty && <StateLine kind="Status" text={empty} />}
        {problem && <StateLine kind="Problem" text={problem} />}
        {pictures && shown.length > 0 && (
          <>
            <h3 className={styles.label}>PICTURES</h3>
            <ul aria-label="Pictures" className={styles.tiles}>
              {shown.map((file) => (
                <FileTile key={file.eventId} file={file} pictures={pictures} onDownload={download} onJump={jump} />
              ))}
            </ul>
          </>
        )}
        {others.length > 0 && (
          <>
            <h3 className={styles.label}>FILES</h3>
            <ul aria-label="Files" className={styles.rows}>
              {others.map((file) => (
                <FileRow key={file.eventId} file={file} onDownload={download} onJump={jump} />
              ))}
            </ul>
          </>
        )}
        {status.more && <LoadMoreButton onClick={loadMore} disabled={status.loading} />}
      </ScrollArea>
    </section>
  );
}
