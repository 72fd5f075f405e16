/*
 * Shows a GIF as an img that moves or as a canvas with a still of it. gifBehaviour picks which one
 * is wanted; one effect keeps the time since when the picture has moved, and the other has
 * gifPictureAt decode the still for that time. `still` tells what the canvas shows, and the img
 * stays until the canvas is drawn, so that the face has a picture in between.
 */
import { useCallback, useEffect, useEffectEvent, useRef, useState } from "react";
import { usePointed } from "../../../common/controls/cards/use-pointed.ts";
import { followView } from "../../../common/controls/follow-view.ts";
import type { GifPlay } from "../../../common/controls/messages/message-parts.ts";
import { useWindowActive } from "../../../common/controls/use-window-active.ts";
import type { LoadedPicture } from "../../../common/core/pictures/picture-store.ts";
import { type GifFrame, gifBehaviour } from "./gif-behaviour.ts";
import styles from "./gif-face.module.css";
import { gifPictureAt } from "./gif-stills.ts";

interface GifFaceProps {
  readonly picture: LoadedPicture;
  readonly play: GifPlay;
  readonly hasLoaded: boolean;
  readonly onLoad: () => void;
  readonly onError: () => void;
}

/**
 * A GIF, which moves or rests as the reader wants it. An element can't stop a GIF, so a still of it takes its place; one
 * that has no still goes on moving.
 */
export function GifFace({ picture, play, hasLoaded, onLoad, onError }: GifFaceProps) {
  const { pointed, ...pointing } = usePointed();
  const { frame, isLabelled } = gifBehaviour(play, useWindowActive(), pointed);
  const [isSeen, setSeen] = useState(false);
  const face = useCallback((element: Element | null) => (element ? followView(element, 0, setSeen) : undefined), []);
  const canvas = useRef<HTMLCanvasElement>(null);
  /** What the canvas shows; nothing while the moving picture does. */
  const [still, setStill] = useState<GifFrame>();
  const movesSince = useRef<number>(undefined);
  const loaded = useEffectEvent(onLoad);

  // The time is set once, when the picture is both loaded and seen, and cleared when a still takes
  // over, so that moving again counts from zero.
  useEffect(() => {
    if (still) movesSince.current = undefined;
    else if (hasLoaded && isSeen) movesSince.current ??= performance.now();
  }, [hasLoaded, isSeen, still]);

  useEffect(() => {
    // Out of view nothing moves.
    if (frame === "Playing" || frame === still || !isSeen) return;
    // A GIF that has moved since 1000 ms and stops at 1700 ms asks for its picture at 700 ms;
    // "First" asks for the one at 0.
    const since = frame === "Current" ? movesSince.current : undefined;
    let isWanted = true;
    gifPictureAt(picture.bytes, since === undefined ? 0 : performance.now() - since).then(
      (image) => {
        // After the cleanup another frame or picture may be wanted, so a late still isn't drawn.
        if (isWanted && canvas.current) {
          draw(image, canvas.current);
          setStill(frame);
          loaded();
        }
        // Closed whether or not it was drawn: gifPictureAt leaves that to its caller.
        image.close();
      },
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [picture, frame, still, isSeen]);

  const moves = frame === "Playing" || still === undefined;
  return (
    <div ref={face} data-shows={moves ? "Image" : "Frame"} className={styles.face} {...pointing}>
      <canvas ref={canvas} hidden={still === undefined} />
      {moves && (
        <img
          src={picture.objectUrl}
          alt=""
          draggable={false}
          onLoad={() => {
            // The canvas stays visible until the img has loaded, which closes the gap when a GIF
            // goes on.
            setStill(undefined);
            onLoad();
          }}
          onError={onError}
        />
      )}
      {isLabelled && hasLoaded && <span className={styles.label}>GIF</span>}
    </div>
  );
}

function draw(image: VideoFrame, canvas: HTMLCanvasElement): void {
  canvas.width = image.displayWidth;
  canvas.height = image.displayHeight;
  canvas.getContext("2d")?.drawImage(image, 0, 0);
}
