import type { ComponentPropsWithoutRef, ReactNode } from "react";
import type { LoadedPicture } from "../../core/pictures/picture-store.ts";
import { classNames } from "../class-names.ts";
import styles from "./framed-picture.module.css";
import { type Picture, useNearView, usePicture, usePictureLoad } from "./use-picture.ts";

interface FramedPictureProps extends Omit<ComponentPropsWithoutRef<"div">, "children"> {
  readonly picture: Picture;
  readonly label: string;
  /** The whole picture within the box, or the box filled and the picture cut to it. */
  readonly fill: "Fit" | "Crop";
  /** Draws the loaded picture where it is to be more than an image. */
  readonly children?: ((picture: LoadedPicture, load: ReturnType<typeof usePictureLoad>) => ReactNode) | undefined;
}

/**
 * A picture of a message, in a box of its owner's size. It is asked for near the view only. Until it is there, and when it
 * can't be had, its box is plain.
 */
export function FramedPicture({ picture, label, fill, className, children, ...others }: FramedPictureProps) {
  const [isNear, frame] = useNearView();
  const state = usePicture(picture, isNear);
  const loaded = state.kind === "Loaded" ? state : undefined;
  const load = usePictureLoad(loaded?.objectUrl);
  return (
    <div
      {...others}
      ref={frame}
      role="img"
      aria-label={label}
      data-picture={state.kind === "Failed" ? "Failed" : load.kind}
      data-fill={fill}
      className={classNames(styles.frame, className)}
    >
      {loaded &&
        (children?.(loaded, load) ?? (
          <img src={loaded.objectUrl} alt="" draggable={false} onLoad={load.onLoad} onError={load.onError} />
        ))}
    </div>
  );
}
