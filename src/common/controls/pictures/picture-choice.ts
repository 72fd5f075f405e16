import { useEffect, useMemo } from "react";
import type { NewPicture } from "../../../shared/core-port/people.ts";
import type { ObjectUrls } from "../../core/object-urls.ts";

/** A picture made from a file that the reader picked. */
export interface ChosenPicture extends NewPicture {
  /** Shows the picture until it is saved; whoever holds the choice revokes it. */
  readonly previewUrl: string;
  readonly fileName: string;
}

/** What a draft holds for a picture: the saved one, a new one or none. */
export type PictureChoice =
  | { readonly kind: "Kept" }
  | { readonly kind: "Chosen"; readonly picture: ChosenPicture }
  | { readonly kind: "Removed" };

/** The picture of a picked file. It fails when the file can't be read, and then leaves no address behind. */
export async function chosenPictureOf(file: File, urls: ObjectUrls): Promise<ChosenPicture> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  return { bytes, mimeType: file.type, previewUrl: urls.create(file), fileName: file.name };
}

export function previewUrlOf(choice: PictureChoice): string | undefined {
  return choice.kind === "Chosen" ? choice.picture.previewUrl : undefined;
}

/** Revokes the preview address of a draft's picture once another takes its place, or when the view goes. */
export function usePreviewRevoked(previewUrl: string | undefined, urls: ObjectUrls): void {
  useEffect(() => {
    if (previewUrl === undefined) return;
    return () => urls.revoke(previewUrl);
  }, [previewUrl, urls]);
}

interface PicturePicking {
  /** Reads the file and hands its picture on, unless another choice was made meanwhile. */
  readonly pick: (file: File, onChosen: (picture: ChosenPicture) => void) => void;
  /** Tells that another choice was made: the file being read no longer counts. */
  readonly forget: () => void;
}

/** The reading of picked files: of two the newer wins, however long the older one takes. */
export function picturePicking(urls: ObjectUrls): PicturePicking {
  let newest = 0;
  return {
    pick: (file, onChosen) => {
      newest += 1;
      const own = newest;
      chosenPictureOf(file, urls).then(
        (picture) => {
          if (own === newest) onChosen(picture);
          else urls.revoke(picture.previewUrl);
        },
        // A file that can't be read leaves the draft as it was.
        () => {},
      );
    },
    forget: () => {
      newest += 1;
    },
  };
}

/** A view's picking of pictures; a file that is still being read when the view goes is forgotten. */
export function usePicturePicking(urls: ObjectUrls): PicturePicking {
  const picking = useMemo(() => picturePicking(urls), [urls]);
  useEffect(() => picking.forget, [picking]);
  return picking;
}
