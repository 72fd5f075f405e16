/*
 * Ties a media element to the store that lets one player play at a time. The element's own events
 * report to the store, and the store pauses or stops it in return.
 */
import type { PlaybackStore, Player } from "./playback-store.ts";

function elementPlayer(element: HTMLMediaElement): Player {
  return {
    pause: () => element.pause(),
    stop: () => {
      element.pause();
      element.removeAttribute("src");
      // Taking away `src` alone does not unload the file; `load()` makes the element drop it.
      element.load();
    },
  };
}

/** Has an element take part in the playing of its page. Gives what ends that. */
export function attachPlayer(playback: PlaybackStore, element: HTMLMediaElement, failed: () => void): () => void {
  const player = elementPlayer(element);
  const remove = playback.add(player);
  const events = {
    play: () => playback.started(player),
    pause: () => playback.paused(player),
    ended: () => playback.paused(player),
    error: failed,
  };
  for (const [name, heard] of Object.entries(events)) element.addEventListener(name, heard);
  return () => {
    for (const [name, heard] of Object.entries(events)) element.removeEventListener(name, heard);
    remove();
  };
}
