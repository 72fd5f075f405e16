/*
 * Starts the page in two stages. While the script loads, it begins the log, puts the look of the
 * last run in place, attaches the window's listeners and starts waiting for the core port. `start`
 * then opens the core over that port, builds the stores and the links around them, hands the look
 * over to `LookApplier` and draws the shell. What it built is closed together when the page is
 * hidden. Errors during the start are logged, and errors in drawing go to `beginAnew`.
 */
import "../../common/look/base-look.ts";
import { createRoot } from "react-dom/client";
import { dropRing } from "../../common/controls/focus/drop-ring.ts";
import { notePress } from "../../common/controls/focus/focus-memory.ts";
import { restCaret } from "../../common/controls/focus/rest-caret.ts";
import { keepFocusAtScrollBar } from "../../common/controls/focus/scroll-bar-press.ts";
import { holdSecondPress } from "../../common/controls/focus/second-press.ts";
import { KeptViewsContext } from "../../common/controls/kept-view/kept-view.tsx";
import { KeptViews } from "../../common/controls/kept-view/kept-views.ts";
import { AvatarsContext } from "../../common/controls/people/avatar-content.ts";
import { noteEarlyKey } from "../../common/controls/shortcuts/use-window-shortcut.ts";
import { COMPOSING_EVENTS, noteComposing } from "../../common/core/composing.ts";
import { PageStores } from "../../common/core/page-stores.ts";
import { noteInput } from "../../common/core/reader-input.ts";
import { COLOUR_SCHEME_QUERY, followSystemTheme } from "../../common/look/root-theme.ts";
import { AdoptedSheetSlot } from "../../common/look/sheet-slot.ts";
import { Shell } from "../../features/shell/shell.tsx";
import { UndrawablePage } from "../../features/shell/undrawable-page.tsx";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import { formatLogLine, Logger, startLog } from "../../shared/log.ts";
import { corePortArrival } from "../core-port/port-arrival.ts";
import { openPortCore } from "../core-port/port-core.ts";
import { beginAnew, noteCrash } from "./begin-anew.ts";
import { bundledChangelog } from "./changelog.ts";
import { MainProcessLink } from "./links/main-process-link.ts";
import { PresenceLink, visibilityOf } from "./links/presence-link.ts";
import { ReconnectLink } from "./links/reconnect-link.ts";
import { WindowNeedLink } from "./links/window-need-link.ts";
import { type KeptLook, keepLook, keptLook } from "./look/kept-look.ts";
import { LookApplier, lookMediaOf } from "./look/look-applier.ts";

declare const talvero: PageBridge;

const logger = new Logger("composition/renderer/main");

// All of this happens while the script loads, so that neither a log line nor the port is missed.
startLog((record) => talvero.log(formatLogLine(record)));
/**
 * One slot serves the whole run: it takes the kept sheet now and the sheets from `LookApplier`
 * later.
 */
const slot = new AdoptedSheetSlot(document, new CSSStyleSheet());
const last = keptLook(localStorage);
// Done before anything is drawn, so the page doesn't first appear in another look. `LookApplier`
// also counts on this sheet being in place when the kept choices name a colour theme.
if (last) slot.install(last.sheet);
const colourScheme = window.matchMedia(COLOUR_SCHEME_QUERY);
/**
 * Follows the system's scheme only for the time until `LookApplier` exists, which then does the
 * same with the reader's settings.
 */
const stopSystemTheme = followSystemTheme(document.documentElement, colourScheme, last?.choices);
document.addEventListener("securitypolicyviolation", ({ effectiveDirective, blockedURI }) => {
  logger.error("the content security policy refused a load", { directive: effectiveDirective, blocked: blockedURI });
});
// A failure that no view took. Some of the engine's own notes come the same way, without an error.
window.addEventListener("error", ({ error }) => error && logger.error("a failure reached nobody", { error }));
window.addEventListener("unhandledrejection", ({ reason }) => {
  logger.error("a failure reached nobody", { error: reason });
});
for (const press of [keepFocusAtScrollBar, holdSecondPress, dropRing]) window.addEventListener("mousedown", press);
// Listening on the window in the capture phase, these run before the handlers of the elements
// inside, so a view that stops the event can't hide it from them.
for (const press of ["keydown", "pointerdown"]) {
  window.addEventListener(press, noteInput, { capture: true });
  window.addEventListener(press, restCaret, { capture: true });
  window.addEventListener(press, notePress, { capture: true });
}
window.addEventListener("keydown", noteEarlyKey);
for (const event of COMPOSING_EVENTS) window.addEventListener(event, noteComposing, { capture: true });
/**
 * Called outside `start` and ahead of its first wait, so the listening is in place while the
 * script still loads.
 */
const portArrival = corePortArrival(window);
void start();

/** Builds the page once the core port is there. What it builds lives until the page is hidden for good. */
async function start(): Promise<void> {
  try {
    const views = new KeptViews();
    const root = document.getElementById("root");
    if (!root) throw new Error("the page has no root element");
    // Reads `core`, which is assigned only below. It must therefore not run before `openPortCore`
    // has returned. The page goes inert unless the core's `closing` holds something to show.
    const endInput = (): void => {
      // A word that is being composed is entered as it stands.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
      // What the app waits for stays to be read.
      root.inert = core.closing.snapshot() === undefined;
    };
    const core = openPortCore(await portArrival, () => views.standIn(), endInput);
    // Awaited before the stores are built, so that none of them works with the core until this is
    // finished.
    await noteCrash(core);
    const stores = new PageStores(core);
    const { chosenPlace, opener, threads, memberList } = stores;
    const mainProcessLink = new MainProcessLink(talvero, core, stores);
    const presenceLink = new PresenceLink(talvero, core, visibilityOf(document));
    const reconnectLink = new ReconnectLink(core, window);
    const windowNeedLink = new WindowNeedLink(talvero, core.account);
    const kept = { last, keep: (look: KeptLook) => keepLook(localStorage, look) };
    // The constructor writes the theme at once, so the temporary follower can be stopped right
    // after it. In the other order a change of the system's scheme would have nobody to take it
    // for a moment.
    const lookApplier = new LookApplier(core, document.documentElement, lookMediaOf(window), talvero, slot, kept);
    stopSystemTheme();
    // The stores come last because the main process link is subscribed to them and lets go first.
    const closing = [lookApplier, windowNeedLink, reconnectLink, presenceLink, mainProcessLink, stores];
    const close = (): void => {
      for (const each of closing) each.close();
    };
    window.addEventListener("pagehide", close, { once: true });

    // Taken off the bridge and passed on as plain functions, so they have to work without `this`.
    const { openInBrowser, saveFile, saveThemeFile, openThemeFile, setFullScreen } = talvero;
    const copyText = (text: string): Promise<void> => navigator.clipboard.writeText(text);
    // Uses `drawn`, which is declared below. That works because it is called only after a drawing
    // has failed, when the root exists.
    const giveUp = (): void =>
      drawn.render(
        <KeptViewsContext value={views}>
          <UndrawablePage bridge={talvero} onTryAgain={() => location.reload()} />
        </KeptViewsContext>,
      );
    // An error that no boundary caught arrives here. `giveUp` is passed along as the last resort
    // and replaces the whole shell with a page that offers to load again.
    const drawn = createRoot(root, { onUncaughtError: (error) => void beginAnew(error, core, giveUp) });
    drawn.render(
      <KeptViewsContext value={views}>
        <AvatarsContext value={stores.avatars}>
          <Shell
            core={core}
            bridge={talvero}
            chosenPlace={chosenPlace}
            opener={opener}
            threads={threads}
            memberList={memberList}
            reading={stores}
            composing={stores}
            profiles={stores}
            encryption={stores}
            settings={stores}
            system={{ copyText, openInBrowser, saveFile, saveThemeFile, openThemeFile, setFullScreen }}
            diagnostics={talvero}
            updates={talvero}
            startSettings={talvero}
            notifications={talvero}
            changelog={bundledChangelog}
            clock={Date.now}
          />
        </AvatarsContext>
      </KeptViewsContext>,
    );
    logger.info("the page is mounted", { core: "real" });
  } catch (error) {
    // Everything `start` throws ends here, including a missing root element, which is why the call
    // above needs no handler of its own.
    logger.error("the page could not start", { error });
  }
}
