/** Whether a drag carries files; while it moves, their contents can't be seen yet. */
export const carriesFiles = (types: readonly string[]): boolean => types.includes("Files");

/** The files of a paste or a drop. */
export const transferredFiles = (transfer: DataTransfer | null): readonly File[] => [...(transfer?.files ?? [])];

/** Whether it is a text of which its program gives a picture too, as a spreadsheet does of its cells: a copied picture has no words. */
export function isPicturedText(transfer: DataTransfer): boolean {
  const [picture, ...others] = transfer.files;
  if (picture?.name !== "image.png" || others.length > 0 || transfer.getData("text/plain").trim() === "") return false;
  const { body } = new DOMParser().parseFromString(transfer.getData("text/html"), "text/html");
  return body.textContent.trim() !== "";
}
