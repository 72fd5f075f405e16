import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { Picture } from "./use-picture.ts";

/** Gives the picture of a row in a size in pixels of the device: the same one at every ask. */
export type PictureSource = (itemId: ItemId, width: number, height: number) => Picture;
