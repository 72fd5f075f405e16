import { useCallback, useState, useSyncExternalStore } from "react";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";
import { attachPlayer } from "./attached-player.ts";
import type { RowPlayers } from "./playback-store.ts";
import { type MediaControls, type PlayerState, useMediaElement } from "./use-media-element.ts";

const CANNOT_PLAY = "This file cannot be played.";

export interface RowPlayer extends MediaControls {
  readonly state: PlayerState;
  /** The file is on its way. */
  readonly isWaiting: boolean;
  /** Why the file does not play. */
  readonly problem: string | undefined;
  /** For the media element, which shows while the file is there. */
  readonly element:
    | {
        readonly src: string;
        readonly autoPlay: boolean;
        readonly ref: (element: HTMLMediaElement | null) => (() => void) | undefined;
      }
    | undefined;
}

/** Plays the file of one row: fetched when it is first played, and started once it is there. */
export function useRowPlayer({ playback, timelineKey }: RowPlayers, itemId: ItemId, media: MediaInfo): RowPlayer {
  const { mimetype, durationMs } = media;
  const file = playback.file({ key: timelineKey, itemId }, mimetype);
  const { kind } = useSyncExternalStore(file.subscribe, () => file.state);
  const src = file.snapshot();
  const [isUnplayable, setUnplayable] = useState(false);
  const attach = useCallback(
    (element: HTMLMediaElement) => attachPlayer(playback, element, () => setUnplayable(true)),
    [playback],
  );
  const { state, controls, follow } = useMediaElement(attach, durationMs);
  const [isStillWished, setWished] = useState(() => () => false);

  return {
    ...controls,
    state,
    isWaiting: kind === "Loading",
    problem: kind === "Failed" || isUnplayable ? CANNOT_PLAY : undefined,
    play: () => {
      const isStillLast = playback.wish();
      setWished(() => isStillLast);
      if (src !== undefined && !isUnplayable) return controls.play();
      setUnplayable(false);
      playback.load(file);
    },
    // A file that comes late starts nothing over the head of what was played meanwhile.
    element: src === undefined ? undefined : { src, autoPlay: isStillWished(), ref: follow },
  };
}
