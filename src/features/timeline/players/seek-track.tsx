import type { CSSProperties, KeyboardEvent, PointerEvent } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { keyedShare, playbackTimes, playedShare, trackShare } from "./playback-times.ts";
import styles from "./seek-track.module.css";
import type { PlayerState } from "./use-media-element.ts";

export type SeekLook = "Video" | "Sound";

interface SeekTrackProps {
  readonly state: Pick<PlayerState, "positionMs" | "lengthMs">;
  readonly look: SeekLook;
  readonly onSeek: (positionMs: number) => void;
}

/** How far an arrow key leads. */
const KEY_STEP_MS = 5000;

const wholeSeconds = (ms: number): number => Math.round(ms / 1000);

/** Whether a pointer event on a track moves along it: the press, and every move while the main button is held. */
export const isDrag = ({ type, buttons }: PointerEvent): boolean => type === "pointerdown" || (buttons & 1) !== 0;

/** Shows how far a file has played, and plays on from where it is pressed or an arrow key leads. */
export function SeekTrack({ state: { positionMs, lengthMs }, look, onSeek }: SeekTrackProps) {
  const seek = (event: PointerEvent): void => {
    if (lengthMs === undefined || !isDrag(event)) return;
    const { left, width } = event.currentTarget.getBoundingClientRect();
    onSeek(trackShare(event.clientX, left, width) * lengthMs);
  };
  const keyDown = (event: KeyboardEvent): void => {
    if (lengthMs === undefined) return;
    const share = keyedShare(event.key, playedShare(positionMs, lengthMs), KEY_STEP_MS / lengthMs);
    if (share === undefined) return;
    event.preventDefault();
    onSeek(share * lengthMs);
  };
  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label="Seek"
      aria-valuemin={0}
      aria-valuemax={wholeSeconds(lengthMs ?? 0)}
      aria-valuenow={wholeSeconds(positionMs)}
      aria-valuetext={playbackTimes(positionMs, lengthMs)}
      data-look={look}
      className={classNames(styles.area, ring.ring)}
      style={{ "--played": playedShare(positionMs, lengthMs) } as CSSProperties}
      onPointerDown={seek}
      onPointerMove={seek}
      onKeyDown={keyDown}
    >
      <div className={styles.track}>
        <div className={styles.played} />
      </div>
      <div className={styles.knob} />
    </div>
  );
}
