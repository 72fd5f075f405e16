import type { ComponentPropsWithoutRef, ReactNode } from "react";
import type { LoadedPicture } from "../../core/pictures/picture-store.ts";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./framed-picture.module.css";
import { type Picture, useNearView, usePicture, usePictureLoad } from "./use-picture.ts";

const CANNOT_SHOW = "This picture cannot be shown.";

interface FramedPictureProps extends Omit<ComponentPropsWithoutRef<"div">, "children"> {
  readonly picture: Picture;
  readonly label: string;
  /** The whole picture within the box, or the box filled and the picture cut to it. */
  readonly fill: "Fit" | "Crop";
  /** Something else stands on the box, which stays plain when the picture can't be had. */
  readonly isBackground?: boolean | undefined;
  /** Draws the loaded picture where it is to be more than an image. */
  readonly children?: ((picture: LoadedPicture, load: ReturnType<typeof usePictureLoad>) => ReactNode) | undefined;
}

/**
 * A picture of a message, in a box of its owner's size. It is asked for near the view only. Until it is there its box is
 * plain.
 */
export function FramedPicture(props: FramedPictureProps) {
  const { picture, label, fill, isBackground = false, className, children, ...others } = props;
  const [isNear, frame] = useNearView();
  const state = usePicture(picture, isNear);
  const loaded = state.kind === "Loaded" ? state : undefined;
  const load = usePictureLoad(loaded?.objectUrl);
  const kind = state.kind === "Failed" ? state.kind : load.kind;
  const saysFailure = kind === "Failed" && !isBackground;
  return (
    <div
      {...others}
      ref={frame}
      role="img"
      aria-label={label}
      aria-description={saysFailure ? CANNOT_SHOW : undefined}
      data-picture={kind}
      data-fill={fill}
      className={classNames(styles.frame, className)}
    >
      {saysFailure && (
        <div className={styles.failure}>
          <Glyph name="Image" className={styles.glyph} />
          <span className={styles.words}>{CANNOT_SHOW}</span>
        </div>
      )}
      {loaded &&
        kind !== "Failed" &&
        (children?.(loaded, load) ?? (
          <img src={loaded.objectUrl} alt="" draggable={false} onLoad={load.onLoad} onError={load.onError} />
        ))}
    </div>
  );
}
