/*
 * Shows a film as a still picture with a play disc until the reader opens it, then as a media
 * element with controls. A press on the disc marks the row as opened and asks the row player to
 * play; once the file is there, the row player hands back an element with a source, which is drawn
 * over the picture. Opening lasts as long as the row is mounted, since nothing here sets it back.
 */
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import { classNames } from "../../../common/controls/class-names.ts";
import type { PictureSource } from "../../../common/controls/pictures/picture-source.ts";
import type { PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";
import { AttachmentActions } from "../media/attachment-actions.tsx";
import { pictureBox } from "../media/media-boxes.ts";
import { RowPicture } from "../media/row-picture.tsx";
import { PlayDisc } from "./play-disc.tsx";
import { PlaybackControls } from "./playback-controls.tsx";
import type { RowPlayers } from "./playback-store.ts";
import { useFullScreen } from "./use-full-screen.ts";
import { useRowPlayer } from "./use-row-player.ts";
import styles from "./video-player.module.css";
import waiting from "./waiting.module.css";

/** However small a film is, its controls lie over nothing else. */
const LEAST: PictureSize = { width: 160, height: 96 };

interface VideoPlayerProps {
  readonly itemId: ItemId;
  readonly media: MediaInfo;
  readonly players: RowPlayers;
  readonly pictures: PictureSource;
  readonly onDownload: () => void;
  /** Has the window fill the screen, or takes that back. */
  readonly fillScreen: (on: boolean) => void;
}

/** A film: its picture until the reader plays it, then the film itself. */
export function VideoPlayer({ itemId, media, players, pictures, onDownload, fillScreen }: VideoPlayerProps) {
  // Holds the film and its controls. The attachment actions lie outside it and are left out while
  // full screen is shown.
  const frame = useRef<HTMLDivElement>(null);
  const fullScreen = useFullScreen(frame, fillScreen);
  const player = useRowPlayer(players, itemId, media);
  // A file fetched earlier can have a source at the first render already, so the source alone must
  // not bring up the film: the reader has to press first.
  const [isOpened, setOpened] = useState(false);
  const { filename } = media;
  const { element, state } = player;
  const box = pictureBox(media);
  // Each side is raised by itself, so a box of 300 by 50 becomes 300 by 96, and the picture is
  // told to crop to that shape.
  const size = { width: Math.max(LEAST.width, box.width), height: Math.max(LEAST.height, box.height) };
  // The file's state comes from the shared playback and may be a failure before this row was ever
  // opened. The row then still looks unplayed, and a press asks for the file again.
  const problem = isOpened ? player.problem : undefined;

  // Serves the first press and also a new try: with a problem the disc comes back in place of the
  // controls and leads here again.
  const open = (): void => {
    // Must be read before the render below, which can take away the disc that has the focus.
    const isByKey = document.activeElement?.matches(":focus-visible");
    // Renders at once instead of after the handler, so that the controls are already in the frame
    // when the query below looks for its first button.
    flushSync(() => {
      setOpened(true);
      player.play();
    });
    // The disc has gone, and the keyboard goes on at the controls.
    if (isByKey) frame.current?.querySelector("button")?.focus();
  };

  return (
    <div
      role="group"
      aria-label={filename}
      data-playing={state.playing}
      className={styles.player}
      style={{ width: size.width, aspectRatio: `${size.width} / ${size.height}` }}
    >
      <div ref={frame} className={styles.frame}>
        {/* Stays under the film until that has begun. */}
        {!(isOpened && element && state.positionMs > 0) && (
          <RowPicture itemId={itemId} size={size} pictures={pictures} label={filename} fill="Crop" isBackground />
        )}
        {isOpened && element && (
          <video {...element} className={styles.video} onClick={state.playing ? player.pause : player.play} />
        )}
        {(!isOpened || problem !== undefined) && <PlayDisc onPlay={open} className={styles.disc} />}
        {isOpened && player.isWaiting && <div className={classNames(waiting.ring, styles.disc)} />}
        {isOpened && problem === undefined && (
          <PlaybackControls player={player} look="Video" onFullScreen={fullScreen.toggle} className={styles.bar} />
        )}
        {problem !== undefined && <p className={styles.problem}>{problem}</p>}
      </div>
      {!fullScreen.shown && <AttachmentActions className={styles.actions} onDownload={onDownload} />}
    </div>
  );
}
