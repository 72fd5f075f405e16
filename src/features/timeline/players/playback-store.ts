import type { Core } from "../../../common/core/core.ts";
import type { TimelineStore } from "../../../common/core/timeline/timeline-store.ts";

/** Stands in for the page's played sound and video. */
export interface PlaybackStore {
  readonly playing?: never;
}

const NOTHING_PLAYS: PlaybackStore = {};

export function usePlayback(_core: Core, _timeline: TimelineStore): PlaybackStore {
  return NOTHING_PLAYS;
}
