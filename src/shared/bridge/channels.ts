/** The named channels between the main window's page and the main process. */
export const SHELL_CHANNELS = {
  command: "shell:command",
  maximised: "shell:maximised",
  log: "shell:log",
  testMode: "shell:test-mode",
  openBrowser: "shell:open-browser",
  pageState: "shell:page-state",
  openRoom: "shell:open-room",
  versionLines: "shell:version-lines",
  logFolder: "shell:log-folder",
  copyDebugInformation: "shell:copy-debug-information",
  debugInformation: "shell:debug-information",
  openLogFolder: "shell:open-log-folder",
  updateState: "shell:update-state",
  currentUpdateState: "shell:current-update-state",
  checkForUpdates: "shell:check-for-updates",
  restartToUpdate: "shell:restart-to-update",
  idle: "shell:idle",
  saveFile: "shell:save-file",
  saveThemeFile: "shell:save-theme-file",
  openThemeFile: "shell:open-theme-file",
  needWindow: "shell:need-window",
  startSettings: "shell:start-settings",
  changeStartSetting: "shell:change-start-setting",
  changeLoginItem: "shell:change-login-item",
  themeSource: "shell:theme-source",
  zoom: "shell:zoom",
  zoomPress: "shell:zoom-press",
  fullScreen: "shell:full-screen",
  appIcon: "shell:app-icon",
  corePort: "shell:core-port",
} as const;

/** The `type` of the window message that hands the page its core port. */
export const CORE_PORT_MESSAGE = "talvero:core-port";

/** The channels from the main process to the start-up window's page. */
export const STARTUP_CHANNELS = { stage: "startup:stage", look: "startup:look" } as const;
