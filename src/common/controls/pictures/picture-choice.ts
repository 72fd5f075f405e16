import { useEffect, useMemo, useRef } from "react";
import type { NewPicture } from "../../../shared/core-port/people.ts";
import type { Core } from "../../core/core.ts";
import type { ObjectUrls } from "../../core/object-urls.ts";
import { readUploadLimit } from "../../core/upload-limit.ts";
import { tooLargeText } from "../files/too-large.ts";
import { useToast } from "../toasts/use-toast.ts";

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
async function chosenPictureOf(file: File, urls: ObjectUrls): Promise<ChosenPicture> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  return { bytes, mimeType: file.type, previewUrl: urls.create(file), fileName: file.name };
}

export function previewUrlOf(choice: PictureChoice): string | undefined {
  return choice.kind === "Chosen" ? choice.picture.previewUrl : undefined;
}

/** Revokes each preview address that a view shows once it shows it no longer, or when the view goes. */
export function usePreviewsRevoked(previewUrls: readonly (string | undefined)[], urls: ObjectUrls): void {
  const shown = useRef<readonly string[]>([]);
  useEffect(() => {
    const before = shown.current;
    shown.current = previewUrls.filter((url) => url !== undefined);
    for (const url of before) if (!previewUrls.includes(url)) urls.revoke(url);
  });
  useEffect(
    () => () => {
      for (const url of shown.current) urls.revoke(url);
    },
    [urls],
  );
}

/** Revokes the one preview address of a draft's picture once its view shows that no longer, or goes. */
export const usePreviewRevoked = (previewUrl: string | undefined, urls: ObjectUrls): void =>
  usePreviewsRevoked([previewUrl], urls);

interface PicturePicking {
  /** Reads the file and hands its picture on, unless another choice was made meanwhile. */
  readonly pick: (file: File, onChosen: (picture: ChosenPicture) => void) => void;
  /** Tells that another choice was made: the file being read no longer counts. */
  readonly forget: () => void;
}

/**
 * The reading of picked files: of two the newer wins, however long the older one takes. A file that `fits` refuses is
 * not read.
 */
export function picturePicking(urls: ObjectUrls, fits: (file: File) => Promise<boolean>): PicturePicking {
  let newest = 0;
  const read = async (file: File, onChosen: (picture: ChosenPicture) => void): Promise<void> => {
    newest += 1;
    const own = newest;
    if (!(await fits(file)) || own !== newest) return;
    const picture = await chosenPictureOf(file, urls);
    if (own === newest) onChosen(picture);
    else urls.revoke(picture.previewUrl);
  };
  return {
    // A file that can't be read leaves the draft as it was.
    pick: (file, onChosen) => void read(file, onChosen).catch(() => {}),
    forget: () => {
      newest += 1;
    },
  };
}

/**
 * A view's picking of pictures. One that is too large for the homeserver is refused in a toast; a file that is still
 * being read when the view goes is forgotten.
 */
export function usePicturePicking(core: Pick<Core, "uploadLimit">, urls: ObjectUrls): PicturePicking {
  const toast = useToast();
  const picking = useMemo(
    () =>
      picturePicking(urls, async ({ name, size }) => {
        const limit = await readUploadLimit(core);
        if (limit === undefined || size <= limit) return true;
        toast({ kind: "Failure", text: `${name}: ${tooLargeText({ size, limit })}.` });
        return false;
      }),
    [core, urls, toast],
  );
  useEffect(() => picking.forget, [picking]);
  return picking;
}
