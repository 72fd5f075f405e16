import { useCallback, useMemo, useRef, useState } from "react";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/timeline/players/use-media-element");

/** What a player's controls draw. */
export interface PlayerState {
  readonly playing: boolean;
  readonly positionMs: number;
  /** Absent while nobody knows it. */
  readonly lengthMs: number | undefined;
  /** From 0 to 1. */
  readonly volume: number;
}

const AT_REST: PlayerState = { playing: false, positionMs: 0, lengthMs: undefined, volume: 1 };

/** After each of them the element is read anew; none is taken by its word. */
const FOLLOWED_EVENTS = [
  "play",
  "pause",
  "ended",
  "timeupdate",
  "seeked",
  "durationchange",
  "loadedmetadata",
  "volumechange",
] as const;

function readingOf(element: HTMLMediaElement): PlayerState {
  const { paused, ended, currentTime, duration, volume } = element;
  return {
    playing: !paused && !ended,
    positionMs: 1000 * currentTime,
    lengthMs: Number.isFinite(duration) ? 1000 * duration : undefined,
    volume,
  };
}

export interface MediaControls {
  readonly play: () => void;
  readonly pause: () => void;
  readonly seek: (positionMs: number) => void;
  readonly setVolume: (share: number) => void;
}

interface FollowedMedia {
  readonly state: PlayerState;
  /** These stay the same, and do nothing while no element shows. */
  readonly controls: MediaControls;
  /** To be given to the element as its `ref`. */
  readonly follow: (element: HTMLMediaElement | null) => (() => void) | undefined;
}

/**
 * Follows the element that plays a row's file. `attach` takes each element that shows; `statedLengthMs` is the length that
 * the message tells, which counts until the element knows.
 */
export function useMediaElement(
  attach: (element: HTMLMediaElement) => () => void,
  statedLengthMs: number | undefined,
): FollowedMedia {
  const shown = useRef<HTMLMediaElement>(undefined);
  const [reading, setReading] = useState(AT_REST);

  const follow = useCallback(
    (element: HTMLMediaElement | null) => {
      if (!element) return undefined;
      shown.current = element;
      const read = (): void => setReading(readingOf(element));
      for (const name of FOLLOWED_EVENTS) element.addEventListener(name, read);
      const detach = attach(element);
      return () => {
        for (const name of FOLLOWED_EVENTS) element.removeEventListener(name, read);
        detach();
        shown.current = undefined;
        setReading((last) => ({ ...last, playing: false }));
      };
    },
    [attach],
  );

  const controls = useMemo(
    (): MediaControls => ({
      play: () =>
        void shown.current?.play().catch((error: unknown) => {
          logger.warn("a row's file did not start playing", { error });
        }),
      pause: () => shown.current?.pause(),
      seek: (positionMs) => {
        if (shown.current) shown.current.currentTime = positionMs / 1000;
      },
      setVolume: (share) => {
        if (shown.current) shown.current.volume = share;
      },
    }),
    [],
  );
  return { state: { ...reading, lengthMs: reading.lengthMs ?? statedLengthMs }, controls, follow };
}
