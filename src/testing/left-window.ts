import type { Page } from "playwright-core";
import { putStandIn, standInOf } from "../desktop-shell/pages/page-stand-in.ts";
import { STAND_IN } from "../shared/bridge/stand-in.ts";

/** Has a page begin with the window as an earlier one left it, as the shell does. */
export const beginsAsLeft = (page: Page, standIn: string): Promise<unknown> =>
  page.addInitScript(`document.addEventListener("readystatechange", () => {
    const left = ${standIn};
    (${putStandIn})(left, (${standInOf})(left, ${JSON.stringify(STAND_IN)}));
  }, { once: true })`);
