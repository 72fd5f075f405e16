import { type RefObject, useEffect, useMemo, useState } from "react";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/timeline/players/use-full-screen");

async function fill(frame: Element): Promise<void> {
  try {
    await frame.requestFullscreen();
  } catch (error) {
    logger.warn("a video could not fill the screen", { error });
  }
}

async function leave(): Promise<void> {
  try {
    await document.exitFullscreen();
  } catch (error) {
    logger.warn("a video could not leave the full screen", { error });
  }
}

interface FullScreen {
  /** The frame fills the screen. */
  readonly shown: boolean;
  readonly toggle: () => void;
}

/** Lets a frame fill the screen, and Escape lead out of it. */
export function useFullScreen(frame: RefObject<Element | null>): FullScreen {
  const [shown, setShown] = useState(false);

  useEffect(() => {
    const changed = (): void => setShown(frame.current !== null && document.fullscreenElement === frame.current);
    document.addEventListener("fullscreenchange", changed);
    return () => document.removeEventListener("fullscreenchange", changed);
  }, [frame]);

  useEffect(() => {
    if (!shown) return;
    const pressed = (event: KeyboardEvent): void => {
      if (event.key === "Escape" && document.fullscreenElement === frame.current) void leave();
    };
    document.addEventListener("keydown", pressed);
    return () => document.removeEventListener("keydown", pressed);
  }, [shown, frame]);

  const toggle = useMemo(
    () => () => {
      if (!frame.current) return;
      void (document.fullscreenElement === frame.current ? leave() : fill(frame.current));
    },
    [frame],
  );
  return { shown, toggle };
}
