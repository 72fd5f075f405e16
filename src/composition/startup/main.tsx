/*
 * Starts the start-up page. The look is hooked to the document before React renders the card, and
 * both take what they show from the one bridge that the page finds as a global.
 */
import "../../common/look/base-look.ts";
import { createRoot } from "react-dom/client";
import { AdoptedSheetSlot } from "../../common/look/sheet-slot.ts";
import type { StartupBridge } from "../../shared/bridge/page-bridge.ts";
import { followStartupLook } from "./startup-look.ts";
import { StartupPage } from "./startup-page.tsx";

declare const talveroStartup: StartupBridge;

followStartupLook(talveroStartup, document.documentElement, new AdoptedSheetSlot(document, new CSSStyleSheet()));
const root = document.getElementById("root");
if (!root) throw new Error("the page has no root element");
createRoot(root).render(<StartupPage bridge={talveroStartup} />);
