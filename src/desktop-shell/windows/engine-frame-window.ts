import { Listeners } from "../../shared/listeners.ts";
import type { Stop } from "../interface.ts";
import type { EngineWindowControl, NativeState, NativeWindow, NativeWindows } from "./native-window.ts";

/**
 * The engine's windows where nothing of the desktop's own reaches them: they keep the engine's frame, a hidden window
 * is a minimised one, and least size and icon stay the engine's.
 */
export class EngineFrameWindows implements NativeWindows {
  readonly frameless = false;

  expect(_: boolean, engine: EngineWindowControl): Promise<NativeWindow> {
    return Promise.resolve(new EngineFrameWindow(engine));
  }

  giveUp(): void {
    // Each is found at once.
  }

  close(): void {
    // Nothing is held.
  }
}

class EngineFrameWindow implements NativeWindow {
  readonly #engine: EngineWindowControl;
  readonly #states = new Listeners<[state: NativeState]>();
  readonly handle = "";
  state: NativeState = { maximised: false, minimised: false, focused: false };

  constructor(engine: EngineWindowControl) {
    this.#engine = engine;
  }

  onState(listener: (state: NativeState) => void): Stop {
    return this.#states.add(listener);
  }

  async show(): Promise<void> {
    if (this.state.minimised) this.#engine.restore();
  }

  async hide(): Promise<void> {
    // A minimised window is all that there is.
  }

  activate(): void {
    this.#engine.bringToFront();
  }

  async workArea(): Promise<undefined> {
    return undefined;
  }

  async setLeastSize(): Promise<void> {
    // The engine has no way to set it.
  }

  setIcon(): void {
    // The engine has no way to set it.
  }

  setHandles(): void {
    // The engine's frame has its own.
  }

  setGround(): void {
    // The engine has no way to set it.
  }

  async cutOut(): Promise<void> {
    // The engine has no way to do it.
  }

  painted(): void {
    // Nothing covers the page until then.
  }

  takeEngineState(state: NativeState): void {
    this.state = state;
    this.#states.tell(state);
  }

  close(): void {
    // Nothing is held.
  }
}
