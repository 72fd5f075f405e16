/*
 * Opens the window that shows the page and ties both directions of the page's bridge to the
 * services in the wiring. Messages that expect no answer go through the table from sendsOf, and
 * requests that expect one go through the table from asksOf. In the other direction the window
 * tells the page about its maximised state, caught zoom keys and update states. The window is
 * created first because the handlers close over it. They are then registered once and serve later
 * loads of the page too, while each new document is brought up to date separately.
 */
import type { AppWindow, DesktopShell, PageOptions, PortEnd } from "../../desktop-shell/interface.ts";
import type { DiagnosticsService } from "../../features/diagnostics/diagnostics-service.ts";
import type { StartSettingsService } from "../../features/system-start/page-link/start-settings-service.ts";
import type { Updater } from "../../features/updates/updater.ts";
import { CORE_PORT_MESSAGE, SHELL_CHANNELS } from "../../shared/bridge/channels.ts";
import { channelOf, type PageAsks, type PageSends, pageBridgeOn } from "../../shared/bridge/page-bridge.ts";
import type { DesktopPlatform, PageState, WindowNeed, ZoomAction } from "../../shared/bridge/payloads.ts";
import type { AppIconChoice, ThemeChoice } from "../../shared/core-port/settings.ts";
import { Logger } from "../../shared/log.ts";
import type { DailyFileWriter } from "../../shared/node/daily-file-writer.ts";
import { type ShortcutId, shortcutEntry } from "../../shared/shortcuts/shortcut-catalogue.ts";
import type { FileHandling } from "./file-handling.ts";
import { MAIN_WINDOW, type Opening } from "./first-windows.ts";
import {
  isAppIconChoice,
  isLoginItemChange,
  isPageState,
  isStartSettingChange,
  isThemeChoice,
  isWindowNeed,
  isZoom,
} from "./page-messages.ts";
import type { TextFileDialogs } from "./text-file-dialogs.ts";
import { LEAST_SIZE } from "./window-zoom.ts";

const logger = new Logger("composition/main/main-window");

/** The shortcuts that work wherever the focus is, so the page never sees their keys. */
const ZOOM_KEY_KINDS: readonly (ShortcutId & ZoomAction)[] = ["ZoomIn", "ZoomOut", "ResetZoom"];

interface MainWindowWiring {
  readonly platform: DesktopPlatform;
  /** The page's daily log. */
  readonly rendererLog: DailyFileWriter;
  /**
   * "Shown" sets the window's shown flag and "ShownSoon" sets drawsAhead instead; with any other
   * value both flags are false.
   */
  readonly opening: Opening;
  readonly windowNeeded: (need: WindowNeed) => void;
  /** The core port for a load of the page. */
  readonly portForPage: () => PortEnd;
  /**
   * Passed on as a function, so the value is worked out when the shell asks for it and not when
   * the window opens.
   */
  readonly standIn: () => string | undefined;
  /**
   * Serves two callers: addresses that the window reports, where the result is dropped, and the
   * page's own request, which gets the boolean as its answer.
   */
  readonly openInBrowser: (url: string) => Promise<boolean>;
  readonly pageReported: (state: PageState) => void;
  readonly diagnostics: DiagnosticsService;
  /**
   * Narrowed to what is used here: state answers a request, onChange feeds the push to the page,
   * and checkForReader runs when the page asks for a check.
   */
  readonly updates: Pick<Updater, "state" | "onChange" | "checkForReader">;
  readonly restartToUpdate: () => void;
  readonly files: FileHandling;
  readonly themeFiles: TextFileDialogs;
  readonly startSettings: StartSettingsService;
  readonly themeChosen: (choice: ThemeChoice) => void;
  readonly iconChosen: (choice: AppIconChoice) => void;
  /**
   * Gets a finite percentage above 0, since isZoom refuses the rest. No upper bound is checked on
   * the way here.
   */
  readonly zoomChosen: (percent: number) => void;
}

/**
 * Opens the window that shows the page, and serves the page's channels. Every load of the page gets a core port of its
 * own. The shell hands over only what the page's own main frame sends.
 */
export function openMainWindow(shell: DesktopShell, wiring: MainWindowWiring): AppWindow {
  const page: PageOptions = {
    bridge: pageBridgeOn(wiring.platform),
    caughtKeys: ZOOM_KEY_KINDS.map((action) => ({ action, gestures: shortcutEntry(action).gestures })),
    portMessage: CORE_PORT_MESSAGE,
  };
  const window = shell.openWindow({
    ...MAIN_WINDOW,
    leastSize: LEAST_SIZE,
    resizable: true,
    shown: wiring.opening === "Shown",
    drawsAhead: wiring.opening === "ShownSoon",
    page,
    standIn: wiring.standIn,
  });
  // Reads window.maximised at the moment of the call, so one function serves both a change of the
  // state and a new document that has heard nothing yet.
  const tellMaximised = (): void => window.page.tell(SHELL_CHANNELS.maximised, { maximised: window.maximised });
  window.onMaximisedChange(tellMaximised);
  window.page.onAddress((url) => void wiring.openInBrowser(url));
  // Runs for each document, so a reload passes through here again. A new document knows nothing of
  // what the last one was told, which is why the maximised state is sent even if it hasn't
  // changed.
  window.page.onDocument(() => {
    tellMaximised();
    // What filled the screen went with the page before.
    window.setFullScreen(false);
    window.page.givePort(wiring.portForPage());
    logger.info("the page loads");
  });
  // A caught key changes no zoom here; the page is only told of the press. In this code zoomChosen
  // is reached solely through the page's setZoom message.
  window.page.onCaughtKey((action) => window.page.tell(SHELL_CHANNELS.zoomPress, { action }));
  // Object.entries widens the names to string, hence the cast. It holds because sendsOf returns a
  // PageSends, and an entry added there is registered without a change here.
  for (const [name, take] of Object.entries(sendsOf(window, wiring))) {
    window.page.onSend(channelOf(name as keyof PageSends), take);
  }
  for (const [name, answer] of Object.entries(asksOf(wiring))) {
    window.page.answer(channelOf(name as keyof PageAsks), answer);
  }
  // onChange returns the function that ends the subscription. It has to run when the window
  // closes, or later update states would still be sent to the page of a closed window.
  const stopFollowing = wiring.updates.onChange((state) => window.page.tell(SHELL_CHANNELS.updateState, state));
  window.onClosed(stopFollowing);
  return window;
}

/** Carries out a command of the caption buttons; any other changes nothing. */
function runCommand(window: AppWindow, message: unknown): void {
  // The cast only allows the read and proves nothing about the message. For undefined, null or a
  // value without the field, command is undefined, matches no branch and leaves the window as it
  // is.
  const command = (message as { readonly command?: unknown } | undefined)?.command;
  if (command === "Minimise") window.minimise();
  else if (command === "Close") window.close();
  else if (command === "ToggleMaximised" && window.maximised) window.restore();
  else if (command === "ToggleMaximised") window.maximise();
}

/**
 * Payloads arrive as unknown, so each handler that uses one checks it first. As a send has no
 * answer, a payload of the wrong shape is dropped without the page hearing of it.
 */
const sendsOf = (window: AppWindow, wiring: MainWindowWiring): PageSends => ({
  command: (payload) => runCommand(window, payload),
  // Only on === true enters full screen. Anything else leaves it: { on: false }, but also { on: 1
  // }, an empty record or no payload.
  setFullScreen: (payload) => window.setFullScreen((payload as { readonly on?: unknown } | undefined)?.on === true),
  log(payload) {
    const line = (payload as { readonly line?: unknown } | undefined)?.line;
    // The time is taken here as the line arrives; the page doesn't supply it.
    if (typeof line === "string") wiring.rendererLog.append(line, Date.now());
  },
  // The && stands for an if: the guard narrows the payload to PageState, and pageReported runs
  // only when it passes.
  reportPageState: (payload) => isPageState(payload) && wiring.pageReported(payload),
  needWindow: (payload) => isWindowNeed(payload) && wiring.windowNeeded(payload.need),
  checkForUpdates: () => void wiring.updates.checkForReader(),
  restartToUpdate: wiring.restartToUpdate,
  setThemeSource(payload) {
    if (!isThemeChoice(payload)) return;
    const { choice } = payload;
    logger.info("the page chose a theme source", { choice });
    wiring.themeChosen(choice);
  },
  setZoom(payload) {
    if (!isZoom(payload)) {
      logger.warn("the page sent a zoom of no shape, which changes nothing");
      return;
    }
    logger.info("the page chose a zoom", { percent: payload.percent });
    wiring.zoomChosen(payload.percent);
  },
  setAppIcon(payload) {
    if (!isAppIconChoice(payload)) return;
    const { choice } = payload;
    logger.info("the page chose an app icon", { choice });
    wiring.iconChosen(choice);
  },
});

function asksOf(wiring: MainWindowWiring): PageAsks {
  const { diagnostics, updates, files, themeFiles, startSettings } = wiring;
  return {
    testMode: () => ({}),
    openInBrowser(payload) {
      const url = (payload as { readonly url?: unknown } | undefined)?.url;
      // A url that isn't a string is answered with false, and the browser is never called.
      return typeof url === "string" && wiring.openInBrowser(url);
    },
    // Called through an arrow function, so that the method keeps diagnostics as its "this"; the
    // same goes for the other service methods in this table.
    versionLines: () => diagnostics.versionLines(),
    logFolder: () => diagnostics.logFolder,
    copyDebugInformation: () => diagnostics.copyDebugInformation(),
    debugInformation: () => diagnostics.debugInformation(),
    openLogFolder: () => diagnostics.openLogFolder(),
    currentUpdateState: () => updates.state(),
    saveFile: (payload) => files.saveFile(payload),
    saveThemeFile: (payload) => themeFiles.saveThemeFile(payload),
    openThemeFile: () => themeFiles.openThemeFile(),
    startSettings: () => startSettings.read(),
    changeStartSetting(payload) {
      // Throws where the sends would return silently: the page waits for an answer, and a plain
      // return would look like a change that was carried out.
      if (!isStartSettingChange(payload)) throw new Error("the page sent a change of a start setting of no shape");
      return startSettings.change(payload.setting, payload.on);
    },
    changeLoginItem(payload) {
      if (!isLoginItemChange(payload)) throw new Error("the page sent a change of the login item of no shape");
      return startSettings.changeLoginItem(payload.on);
    },
  };
}
