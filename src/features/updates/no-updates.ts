import type { Stop } from "../../desktop-shell/interface.ts";
import type { UpdateState } from "../../shared/bridge/payloads.ts";

/** What the main process asks of whoever keeps the app up to date. */
export interface Updates {
  state(): UpdateState;
  onChange(listener: (state: UpdateState) => void): Stop;
  /** Takes the reader's switch for automatic updates. */
  setAutomatic(on: boolean): void;
  checkForReader(): Promise<void>;
  /** Answers whether a waiting version was handed to the installer; the app then quits. */
  restart(): Promise<boolean>;
  installOnClose(): Promise<void>;
  close(): void;
}

/** The updates of a run without an update source: nothing is looked for and nothing ever waits. */
export function noUpdates(version: string): Updates {
  const state: UpdateState = { revision: 0, copy: "Development", version, activity: "Idle" };
  return {
    state: () => state,
    onChange: () => () => undefined,
    setAutomatic: () => undefined,
    checkForReader: async () => undefined,
    restart: async () => false,
    installOnClose: async () => undefined,
    close: () => undefined,
  };
}
