/*
 * Keeps the root element's theme and contrast in step with the look told over the bridge and with
 * the system's colour-scheme and forced-colours queries. The last told look is held in one
 * variable, and a change of either query draws from it again. Until the first look comes, both
 * drawing functions do nothing.
 */
import { contrastWriting, FORCED_COLOURS_QUERY, writeOwnColours } from "../../common/look/contrast.ts";
import { COLOUR_SCHEME_QUERY, followSystemTheme, writeRootTheme } from "../../common/look/root-theme.ts";
import type { SheetSlot } from "../../common/look/sheet-slot.ts";
import type { StartupBridge } from "../../shared/bridge/page-bridge.ts";
import type { StartupLook } from "../../shared/bridge/payloads.ts";

/** Draws the page in the reader's look as the main process tells it, and in the system's until then. */
export function followStartupLook(bridge: Pick<StartupBridge, "onLook">, root: HTMLElement, slot: SheetSlot): void {
  const colourScheme = window.matchMedia(COLOUR_SCHEME_QUERY);
  const forcedColours = window.matchMedia(FORCED_COLOURS_QUERY);
  const stopSystemTheme = followSystemTheme(root, colourScheme);
  let look: StartupLook | undefined;

  const drawContrast = (): void => {
    if (look === undefined) return;
    const { syncContrast, lookSheet, measuresSheet } = look;
    const contrast = contrastWriting({ forcedColours: forcedColours.matches, syncContrast });
    slot.install(contrast.sheetColours === "LeftOut" ? measuresSheet : lookSheet);
    writeOwnColours(root, contrast);
  };
  const drawTheme = (): void => {
    if (look !== undefined) writeRootTheme(root, colourScheme, look);
  };
  colourScheme.addEventListener("change", drawTheme);
  forcedColours.addEventListener("change", drawContrast);
  bridge.onLook((told) => {
    // The told look decides the theme from here on; a system follower still running would write to
    // the same root.
    stopSystemTheme();
    look = told;
    drawContrast();
    drawTheme();
  });
}
