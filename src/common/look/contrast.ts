import type { LookSheetRequest } from "../../shared/core-port/settings.ts";

export const FORCED_COLOURS_QUERY = "(forced-colors: active)";

/** Who colours the page: what the look sheet holds, and whether the root lets the system's contrast theme in. */
interface ContrastWriting {
  readonly sheetColours: LookSheetRequest["colours"];
  readonly root: "SystemColours" | "OwnColours";
}

/** The system's contrast theme draws the page only while the reader follows it. */
export function contrastWriting({
  forcedColours,
  syncContrast,
}: {
  readonly forcedColours: boolean;
  readonly syncContrast: boolean;
}): ContrastWriting {
  return {
    sheetColours: forcedColours && syncContrast ? "LeftOut" : "Written",
    root: syncContrast ? "SystemColours" : "OwnColours",
  };
}

export function writeOwnColours(root: HTMLElement, writing: ContrastWriting): void {
  if (writing.root === "OwnColours") root.dataset.ownColours = "on";
  else delete root.dataset.ownColours;
}
