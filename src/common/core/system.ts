import type { PageBridge } from "../../shared/bridge/page-bridge.ts";

/** The page's reach into the system. */
export interface System
  extends Pick<PageBridge, "openInBrowser" | "saveFile" | "saveThemeFile" | "openThemeFile" | "setFullScreen"> {
  copyText(text: string): Promise<void>;
}
