import type { ClipboardEvent, DragEvent } from "react";
import { carriesFiles, isPicturedText, transferredFiles } from "./files/transferred-files.ts";

/** A card that the box opened lies elsewhere in the page, but its events come by here too. */
const isInBox = ({ currentTarget, target }: ClipboardEvent | DragEvent): boolean =>
  target instanceof Node && currentTarget.contains(target);

function take(event: ClipboardEvent | DragEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

/**
 * Lets the box take a drop of files. It has to be asked as they enter an element too: where the pointer stops right then,
 * nothing else comes before the drop.
 */
export function allowFileDrop(event: DragEvent): void {
  if (!isInBox(event) || !carriesFiles(event.dataTransfer.types)) return;
  take(event);
  event.dataTransfer.dropEffect = "copy";
}

/** Takes the files of a paste or a drop, if there are any; all else is the text field's. */
export function stageTransferred(
  event: ClipboardEvent | DragEvent,
  transfer: DataTransfer,
  add: (files: readonly File[]) => void,
): void {
  const files = isInBox(event) && !isPicturedText(transfer) ? transferredFiles(transfer) : [];
  if (files.length === 0) return;
  take(event);
  add(files);
}
