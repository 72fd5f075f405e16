import type { Stop } from "../../desktop-shell/interface.ts";
import type { StartupStage, UpdateState } from "../../shared/bridge/payloads.ts";

/** A start waits no longer than this without any news. */
export const STARTUP_PATIENCE_MS = 5000;

export interface StartupView {
  show(stage: StartupStage): void;
  close(): void;
}

interface StartupSteps {
  readonly updater: {
    state(): UpdateState;
    onChange(listener: (state: UpdateState) => void): Stop;
    check(): Promise<void>;
    restart(giveUp: AbortSignal): Promise<boolean>;
  };
  readonly clock: { after(milliseconds: number, operation: () => void): Stop };
  /** The open start-up window. The reader may close it; the start goes on. */
  readonly view: StartupView;
  /** Has the main window show itself once it is ready, which `shown` tells; answers what shows it at once. */
  openMainWindow(shown: () => void): () => void;
  quit(): Promise<void>;
}

type Phase = "Waiting" | "Looking" | "Installing" | "Opening" | "Ended";

/** The stage that the start-up window shows of the updater's state; none while nothing happens. */
function startupStageOf({ activity, percent = 0 }: UpdateState): StartupStage | undefined {
  if (activity === "Idle") return undefined;
  return activity === "Downloading" ? { kind: activity, percent } : { kind: activity };
}

/**
 * Runs an installed copy's start: a small window stands for the app while a newer version is looked for. What the look
 * brings down is installed at once with a restart; else the main window opens and the small one goes.
 */
export class StartupWindow {
  readonly #steps: StartupSteps;
  #phase: Phase = "Waiting";
  #stopFollowing: Stop | undefined;
  #cancelPatience: Stop | undefined;

  constructor(steps: StartupSteps) {
    this.#steps = steps;
  }

  /** `automatic` is the reader's switch for updates by themselves. */
  start(automatic: boolean): void {
    if (this.#phase !== "Waiting") return;
    const { updater, view } = this.#steps;
    this.#phase = "Looking";
    if (!automatic) {
      this.#openMainWindow();
      return;
    }
    // What an earlier run left waiting isn't installed here: it waits for the reader or the app's end.
    const waitedBefore = updater.state().waitingVersion;
    view.show({ kind: "Checking" });
    this.#follow(() => this.#openMainWindow());
    void updater.check().then(() => {
      if (this.#phase !== "Looking") return;
      const { waitingVersion } = updater.state();
      if (waitingVersion !== undefined && waitingVersion !== waitedBefore) void this.#install();
      else this.#openMainWindow();
    });
  }

  /** Whether the start-up window stands for the app, so that a second start brings it forward. */
  get isInFront(): boolean {
    return this.#phase !== "Ended";
  }

  /** The app quits: nothing opens any more. */
  close(): void {
    this.#phase = "Ended";
    this.#stopWaiting();
  }

  async #install(): Promise<void> {
    this.#phase = "Installing";
    const patience = new AbortController();
    this.#follow(() => patience.abort());
    const isHandedOver = await this.#steps.updater.restart(patience.signal);
    if (this.#phase !== "Installing") return;
    if (!isHandedOver) {
      this.#openMainWindow();
      return;
    }
    this.close();
    void this.#steps.quit();
  }

  #openMainWindow(): void {
    this.#stopWaiting();
    this.#phase = "Opening";
    this.#steps.view.show({ kind: "Starting" });
    const showNow = this.#steps.openMainWindow(() => {
      if (this.#phase !== "Opening") return;
      this.close();
      this.#steps.view.close();
    });
    if (this.#phase === "Opening") this.#bePatient(showNow);
  }

  /** Shows every change of the updater's; one that brings no news for too long is given up. */
  #follow(giveUp: () => void): void {
    this.#stopWaiting();
    this.#bePatient(giveUp);
    this.#stopFollowing = this.#steps.updater.onChange((state) => {
      const stage = startupStageOf(state);
      if (stage !== undefined) this.#steps.view.show(stage);
      this.#bePatient(giveUp);
    });
  }

  #bePatient(giveUp: () => void): void {
    this.#cancelPatience?.();
    this.#cancelPatience = this.#steps.clock.after(STARTUP_PATIENCE_MS, giveUp);
  }

  #stopWaiting(): void {
    this.#stopFollowing?.();
    this.#stopFollowing = undefined;
    this.#cancelPatience?.();
    this.#cancelPatience = undefined;
  }
}
