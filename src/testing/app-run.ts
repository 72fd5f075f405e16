import { spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Page } from "playwright-core";
import sharp from "sharp";
import {
  TRAY_ICON_FILE,
  TRAY_ICON_SIZE,
  WINDOW_ICON_FILES,
  WINDOW_ICON_SIZE,
} from "../composition/main/window-icons.ts";
import { openTestDesktop, type TestDesktop } from "./desktop.ts";
import { drivenPage } from "./driven-page.ts";
import { until } from "./shell-run.ts";

/** The whole app as a packed copy, on a desktop of its own and with a data folder of its own. */
export interface AppRun {
  readonly desktop: TestDesktop;
  readonly dataFolder: string;
  /** The folder that stands for the system's application data. */
  readonly configFolder: string;
  readonly appImage: string;
  start(...args: readonly string[]): AppProcess;
  /** Waits for the window that says why the app ends, and closes it as a reader would. */
  closeFailure(title: string): Promise<void>;
  close(): void;
}

export interface AppProcess {
  readonly processId: number;
  readonly exitCode: Promise<number | null>;
  /** The page, driven over the test mode's port. */
  page(): Promise<Page>;
  /** Everything that the app's processes have logged so far. */
  log(): string;
}

const ICONS = {
  [WINDOW_ICON_FILES.Flat]: { size: WINDOW_ICON_SIZE, colour: "#5865f2" },
  [WINDOW_ICON_FILES.Default]: { size: WINDOW_ICON_SIZE, colour: "#00ff00" },
  [WINDOW_ICON_FILES.Dark]: { size: WINDOW_ICON_SIZE, colour: "#000000" },
  [TRAY_ICON_FILE]: { size: TRAY_ICON_SIZE, colour: "#5865f2" },
};

export async function openAppRun(): Promise<AppRun> {
  const folder = mkdtempSync(join(tmpdir(), "talvero-app-"));
  const [dataFolder, configFolder, resourcesFolder] = ["data", "config", "resources"].map((name) =>
    join(folder, name),
  ) as [string, string, string];
  for (const each of [dataFolder, configFolder, resourcesFolder]) mkdirSync(each);
  for (const [file, { size, colour }] of Object.entries(ICONS)) {
    const icon = sharp({ create: { width: size, height: size, channels: 4, background: colour } });
    writeFileSync(join(resourcesFolder, file), await icon.raw().toBuffer());
  }
  const desktop = await openTestDesktop();
  const appImage = join(folder, "Talvero $1.AppImage");
  const packing = JSON.stringify({ resourcesFolder, appImage });
  const environment = {
    ...process.env,
    ...desktop.environment,
    XDG_CONFIG_HOME: configFolder,
    TALVERO_E2E: "1",
    TALVERO_E2E_USER_DATA: dataFolder,
  };
  const testPort = join(dataFolder, "engine/DevToolsActivePort");
  const running = new Set<ReturnType<typeof spawn>>();

  const page = (): Promise<Page> => drivenPage(testPort, "renderer");

  return {
    desktop,
    dataFolder,
    configFolder,
    appImage,
    start: (...args) => {
      // A run before this one left the port that it was driven over.
      if (running.size === 0) rmSync(testPort, { force: true });
      const app = spawn(process.execPath, [resolve(import.meta.dirname, "packed-talvero.ts"), packing, ...args], {
        stdio: ["ignore", "ignore", "inherit"],
        env: environment,
      });
      running.add(app);
      app.on("exit", () => running.delete(app));
      const exitCode = new Promise<number | null>((ended) => app.on("exit", ended));
      const log = (): string =>
        readdirSync(join(dataFolder, "logs"))
          .map((name) => readFileSync(join(dataFolder, "logs", name), "utf8"))
          .join("");
      return { processId: app.pid ?? 0, exitCode, page, log };
    },
    closeFailure: async (title) => {
      let wasThere = false;
      // Its page may come up later than the window: a press before that is lost.
      await until(`the window "${title}" came and was closed`, async () => {
        const window = await desktop.run("xdotool", "search", "--onlyvisible", "--name", title);
        if (window === "") return wasThere;
        wasThere = true;
        await desktop.run("xdotool", "windowfocus", "--sync", window, "key", "Return");
        return false;
      });
    },
    close: () => {
      for (const app of running) app.kill("SIGKILL");
      desktop.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
    },
  };
}
