/*
 * Shows a vertical volume slider that takes the focus when it mounts and reports when it should
 * close. It keeps no volume of its own: pointer and keys are turned into a share for onVolume, and
 * the level moves when the new volume comes back as a prop. It does not take itself away either,
 * so onClose has to unmount it.
 */
import { type KeyboardEvent, type PointerEvent, type RefObject, useEffect, useEffectEvent, useRef } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { useEscapeCloses } from "../../../common/controls/use-escape-closes.ts";
import { keyedShare, trackShare } from "./playback-times.ts";
import { isDrag } from "./seek-track.tsx";
import styles from "./volume-popup.module.css";

/** How much louder or quieter an arrow key makes it. */
const KEY_STEP = 0.1;

interface VolumePopupProps {
  /** From 0 to 1. */
  readonly volume: number;
  readonly onVolume: (share: number) => void;
  readonly onClose: () => void;
  /** The button that opened the popup, and closes it itself. */
  readonly opener: RefObject<HTMLElement | null>;
}

/** Stands above the button that opened it, with the keyboard, until the pointer is pressed elsewhere, or Escape. */
export function VolumePopup({ volume, onVolume, onClose, opener }: VolumePopupProps) {
  const popup = useRef<HTMLDivElement>(null);
  const track = useRef<HTMLDivElement>(null);
  // Lets the listener below call the newest onClose without depending on it. As a dependency, each
  // new callback would run the effect again and pull the focus back here.
  const close = useEffectEvent(onClose);
  useEscapeCloses(() => {
    // Whoever writes by now goes on writing.
    if (popup.current?.contains(document.activeElement)) opener.current?.focus();
    onClose();
  });

  useEffect(() => {
    popup.current?.focus({ preventScroll: true });
    const pressed = ({ target }: Event): void => {
      // A press on the opener does not count as outside: closing now would come before its click,
      // which could then open the popup again.
      const isOurs = target instanceof Node && (popup.current?.contains(target) || opener.current?.contains(target));
      if (!isOurs) close();
    };
    // Listens in the capture phase, so that an element that stops the event cannot hide the press.
    // The removal needs the same flag to find the listener.
    document.addEventListener("pointerdown", pressed, true);
    return () => document.removeEventListener("pointerdown", pressed, true);
  }, [opener]);

  // Serves the press and the moves after it. The share is measured upwards: with the bottom at
  // 300, a height of 100 and the pointer at 240, it is 60 out of 100.
  const set = (event: PointerEvent): void => {
    if (!track.current || !isDrag(event)) return;
    const { bottom, height } = track.current.getBoundingClientRect();
    onVolume(trackShare(bottom - event.clientY, 0, height));
  };
  const keyDown = (event: KeyboardEvent): void => {
    const share = keyedShare(event.key, volume, KEY_STEP);
    // Other keys keep what they do by default, and the volume stays as it is.
    if (share === undefined) return;
    event.preventDefault();
    onVolume(share);
  };
  return (
    <div
      ref={popup}
      role="slider"
      tabIndex={0}
      aria-label="Volume"
      aria-orientation="vertical"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(100 * volume)}
      className={classNames(styles.popup, ring.ring)}
      onPointerDown={set}
      onPointerMove={set}
      onKeyDown={keyDown}
    >
      <div ref={track} className={styles.track}>
        <div className={styles.level} style={{ height: `${100 * volume}%` }} />
      </div>
    </div>
  );
}
