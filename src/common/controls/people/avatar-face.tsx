import { useCallback, useLayoutEffect, useRef, useState } from "react";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./avatar-face.module.css";
import { type FaceCut, faceStyle } from "./face-geometry.ts";
import { opacityOf, type PictureOpacity } from "./picture-opacity.ts";

/** What one face draws. */
export interface AvatarContent {
  /** The place in the palette of eight, 0 to 7. */
  readonly paletteIndex: number;
  readonly initials: string;
  /** A picture that is ready to be drawn. */
  readonly pictureUrl?: string | undefined;
  /** There is one, though it may still be on its way: most come before the initials could be read. */
  readonly hasPicture?: boolean | undefined;
  /** The picture in another size, drawn until the one at `pictureUrl` has loaded. */
  readonly previewUrl?: string | undefined;
  /** Draws the product's mark in place of the initials. */
  readonly mark?: boolean | undefined;
}

/** People, rooms and conversations are circles; spaces are rounded squares, those of the rail with a corner of its own. */
export type AvatarShape = "Circle" | "RoundedSquare" | "Rail";

const SHAPE_CLASSES: Readonly<Record<AvatarShape, string | undefined>> = {
  Circle: styles.circle,
  RoundedSquare: styles.roundedSquare,
  Rail: styles.rail,
};

/** How the loading of a picture ended. It says nothing of another address. */
interface LoadedPicture {
  readonly url: string;
  readonly kind: PictureOpacity | "Failed";
}

interface AvatarFaceProps {
  readonly content: AvatarContent;
  /** One of `AVATAR_SIZES`. */
  readonly size: number;
  readonly shape: AvatarShape;
  readonly cut?: FaceCut | undefined;
  readonly className?: string | undefined;
}

/** One face: the picture once it has loaded, and the initials on the owner's colour until then or without one. */
export function AvatarFace({ content, size, shape, cut, className }: AvatarFaceProps) {
  const { paletteIndex, initials, pictureUrl, previewUrl, hasPicture = false, mark = false } = content;
  const [loaded, setLoaded] = useState<LoadedPicture>();
  const picture = useRef<HTMLImageElement>(null);

  const kind = loaded && loaded.url === pictureUrl ? loaded.kind : "Loading";
  const isShown = kind === "Opaque" || kind === "Transparent";
  const isPreviewed = kind === "Loading" && previewUrl !== undefined;

  const read = useCallback(() => {
    if (!pictureUrl || !picture.current) return;
    setLoaded({ url: pictureUrl, kind: opacityOf(picture.current, pictureUrl) });
  }, [pictureUrl]);

  // A picture that the page has drawn before is there at once: no initials flash up before it.
  useLayoutEffect(() => {
    if (picture.current?.complete && picture.current.naturalWidth > 0) read();
  }, [read]);

  return (
    <div
      aria-hidden="true"
      style={faceStyle(size, cut)}
      className={classNames(styles.face, SHAPE_CLASSES[shape], cut && styles.cut, className)}
    >
      {!isShown && !isPreviewed && (
        <div
          className={classNames(styles.plate, hasPicture && styles.late)}
          style={{
            background: `var(--brush-avatar${paletteIndex})`,
            color: `var(--brush-on-avatar${paletteIndex})`,
          }}
        >
          {mark ? (
            <Glyph name="TalveroMark" className={styles.mark} />
          ) : (
            <span className={styles.initials}>{initials}</span>
          )}
        </div>
      )}
      {(kind === "Transparent" || isPreviewed) && <div className={styles.tile} />}
      {isPreviewed && <img src={previewUrl} alt="" draggable={false} className={styles.picture} />}
      {pictureUrl && kind !== "Failed" && (
        <img
          key={pictureUrl}
          ref={picture}
          src={pictureUrl}
          alt=""
          draggable={false}
          className={classNames(styles.picture, !isShown && styles.loading)}
          onLoad={read}
          onError={() => setLoaded({ url: pictureUrl, kind: "Failed" })}
        />
      )}
    </div>
  );
}
