/*
 * Shows a sound's file details, controls and download as one group named after the file. One row
 * player links the parts: the controls read and steer it, and it supplies the properties of the
 * audio element, which is only there while the player has some to give.
 */
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";
import { AttachmentActions } from "../media/attachment-actions.tsx";
import { FileHead } from "../media/file-head.tsx";
import { PlaybackControls } from "./playback-controls.tsx";
import type { RowPlayers } from "./playback-store.ts";
import styles from "./sound-card.module.css";
import { useRowPlayer } from "./use-row-player.ts";

interface SoundCardProps {
  readonly itemId: ItemId;
  readonly media: MediaInfo;
  readonly players: RowPlayers;
  readonly onDownload: () => void;
}

/** A sound file with its player. */
export function SoundCard({ itemId, media, players, onDownload }: SoundCardProps) {
  // Called once and shared, so that the controls steer the very element that is drawn below.
  const player = useRowPlayer(players, itemId, media);
  return (
    <div role="group" aria-label={media.filename} className={styles.attachment}>
      <div className={styles.card}>
        <FileHead media={media} kind="Sound" onDownload={onDownload} className={styles.document} />
        <PlaybackControls player={player} look="Sound" className={styles.bar} />
      </div>
      <AttachmentActions className={styles.actions} onDownload={onDownload} />
      {player.element && <audio {...player.element} />}
    </div>
  );
}
