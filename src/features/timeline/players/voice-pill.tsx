/*
 * Draws a voice message as a button, a wave and the time left, all following the state that the
 * row player reports. The wave is drawn twice, and the second copy is clipped to the played share,
 * so progress changes one style and leaves the bars alone. The audio element comes with the
 * source, and a problem puts its text in place of the wave while the button stays for another try.
 */
import { memo, useMemo } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";
import type { RowPlayers } from "./playback-store.ts";
import { playbackTime, playedShare } from "./playback-times.ts";
import { useRowPlayer } from "./use-row-player.ts";
import styles from "./voice-pill.module.css";
import waiting from "./waiting.module.css";
import { waveformBars } from "./waveform.ts";

interface VoicePillProps {
  readonly itemId: ItemId;
  readonly media: MediaInfo;
  readonly players: RowPlayers;
}

/**
 * One shared array, because a new one on each render would defeat the memo on the bars. Without
 * amplitudes the loudest of each part is 0, which gives forty bars at the lowest height, 0.1.
 */
const SILENCE: readonly number[] = [];

/** A voice message, whose wave fills as it plays. */
export function VoicePill({ itemId, media, players }: VoicePillProps) {
  const player = useRowPlayer(players, itemId, media);
  const { playing, positionMs, lengthMs } = player.state;
  const { waveform = SILENCE } = media;
  // Bars compares its props by identity, so it needs the very same array while the position moves;
  // otherwise each step would draw both copies, eighty bars, again.
  const bars = useMemo(() => waveformBars(waveform), [waveform]);
  const action = playing ? "Pause" : "Play";
  // The part cut off from the right: with a quarter played, 100 * (1 - 0.25) leaves 75% hidden.
  const unplayed = `${100 * (1 - playedShare(positionMs, lengthMs))}%`;
  return (
    <div role="group" aria-label={media.filename} className={styles.pill}>
      <button
        type="button"
        aria-label={action}
        className={classNames(styles.button, ring.ring, player.isWaiting && waiting.pulse)}
        onClick={playing ? player.pause : player.play}
      >
        <Glyph name={action} />
      </button>
      {player.problem === undefined ? (
        <div aria-hidden="true" className={styles.wave}>
          <Bars bars={bars} />
          <div className={styles.played} style={{ clipPath: `inset(0 ${unplayed} 0 0)` }}>
            <Bars bars={bars} />
          </div>
        </div>
      ) : (
        <span title={player.problem} className={styles.problem}>
          {player.problem}
        </span>
      )}
      <span className={styles.left}>{playbackTime((lengthMs ?? 0) - positionMs)}</span>
      {player.element && <audio {...player.element} />}
    </div>
  );
}

/**
 * The index can be the key, since there are forty bars for any message and they never change
 * places.
 */
const Bars = memo(function Bars({ bars }: { readonly bars: readonly number[] }) {
  return (
    <div className={styles.bars}>
      {bars.map((bar, index) => (
        <div key={index} className={styles.bar} style={{ height: `${100 * bar}%` }} />
      ))}
    </div>
  );
});
