import { type PointerEvent, type RefObject, useEffect, useEffectEvent, useRef } from "react";
import { useEscapeCloses } from "../../../common/controls/use-escape-closes.ts";
import { trackShare } from "./playback-times.ts";
import { isDrag } from "./seek-track.tsx";
import styles from "./volume-popup.module.css";

interface VolumePopupProps {
  /** From 0 to 1. */
  readonly volume: number;
  readonly onVolume: (share: number) => void;
  readonly onClose: () => void;
  /** The button that opened the popup, and closes it itself. */
  readonly opener: RefObject<Element | null>;
}

/** Stands above the button that opened it, until the pointer is pressed elsewhere, or Escape. */
export function VolumePopup({ volume, onVolume, onClose, opener }: VolumePopupProps) {
  const popup = useRef<HTMLDivElement>(null);
  const track = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);
  useEscapeCloses(onClose);

  useEffect(() => {
    const pressed = ({ target }: Event): void => {
      const isOurs = target instanceof Node && (popup.current?.contains(target) || opener.current?.contains(target));
      if (!isOurs) close();
    };
    document.addEventListener("pointerdown", pressed, true);
    return () => document.removeEventListener("pointerdown", pressed, true);
  }, [opener]);

  const set = (event: PointerEvent): void => {
    if (!track.current || !isDrag(event)) return;
    const { bottom, height } = track.current.getBoundingClientRect();
    onVolume(trackShare(bottom - event.clientY, 0, height));
  };
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the pointer alone moves it.
    <div
      ref={popup}
      role="slider"
      aria-label="Volume"
      aria-orientation="vertical"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(100 * volume)}
      className={styles.popup}
      onPointerDown={set}
      onPointerMove={set}
    >
      <div ref={track} className={styles.track}>
        <div className={styles.level} style={{ height: `${100 * volume}%` }} />
      </div>
    </div>
  );
}
