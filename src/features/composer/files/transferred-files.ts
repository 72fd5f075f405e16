/** Whether a drag carries files; while it moves, their contents can't be seen yet. */
export const carriesFiles = (types: readonly string[]): boolean => types.includes("Files");

/** The files of a paste or a drop. */
export const transferredFiles = (transfer: DataTransfer | null): readonly File[] => [...(transfer?.files ?? [])];
