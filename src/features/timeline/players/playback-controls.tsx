/*
 * Draws the controls for one row's player. What they show comes from the player's state and each
 * press goes to the player's methods, so Play turns into Pause only when the state says so. The
 * only state kept here is whether the volume's card is open.
 */
import { useRef, useState } from "react";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import styles from "./playback-controls.module.css";
import { playbackTimes } from "./playback-times.ts";
import { type SeekLook, SeekTrack } from "./seek-track.tsx";
import type { RowPlayer } from "./use-row-player.ts";
import { VolumePopup } from "./volume-popup.tsx";
import waiting from "./waiting.module.css";

interface PlaybackControlsProps {
  readonly player: RowPlayer;
  readonly look: SeekLook;
  readonly onFullScreen?: (() => void) | undefined;
  readonly className?: string | undefined;
}

/** The row of controls under a film or sound. */
export function PlaybackControls({ player, look, onFullScreen, className }: PlaybackControlsProps) {
  // A problem takes the place of the track alone. The play button stays, so the reader can press
  // it again.
  const { state, problem } = player;
  const volumeButton = useRef<HTMLButtonElement>(null);
  // While this is true the button's tooltip is shut as well, so the two do not show together.
  const [isVolumeOpen, setVolumeOpen] = useState(false);
  // One word serves as tooltip, label and icon name, so it has to remain the name of an icon.
  const action = state.playing ? "Pause" : "Play";
  return (
    <div className={classNames(styles.controls, className)}>
      <Tooltip text={action} placement="Above">
        <IconButton
          label={action}
          icon={action}
          className={player.isWaiting ? waiting.pulse : undefined}
          onClick={state.playing ? player.pause : player.play}
        />
      </Tooltip>
      <span className={styles.times}>{playbackTimes(state.positionMs, state.lengthMs)}</span>
      {problem === undefined ? (
        <SeekTrack state={state} look={look} onSeek={player.seek} />
      ) : (
        <span title={problem} className={styles.problem}>
          {problem}
        </span>
      )}
      <div className={styles.volume}>
        <Tooltip text="Volume" placement="Above" shut={isVolumeOpen}>
          <IconButton
            ref={volumeButton}
            label="Volume"
            icon="SpeakerHigh"
            onClick={() => setVolumeOpen((isOpen) => !isOpen)}
          />
        </Tooltip>
        {isVolumeOpen && (
          <VolumePopup
            volume={state.volume}
            onVolume={player.setVolume}
            onClose={() => setVolumeOpen(false)}
            opener={volumeButton}
          />
        )}
      </div>
      {onFullScreen && (
        <Tooltip text="Full Screen" placement="Above">
          <IconButton label="Full Screen" icon="CornersOut" onClick={() => onFullScreen()} />
        </Tooltip>
      )}
    </div>
  );
}
