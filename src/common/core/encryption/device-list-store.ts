import { CoreError, reasonOf } from "../../../shared/core-error.ts";
import type { OwnDevice, SignOutRoute } from "../../../shared/core-port/encryption.ts";
import type { DeviceId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../core.ts";
import type { ReadableStore } from "../readable-store.ts";
import { followReturns, followUser } from "../signed-in-user.ts";
import { Subscribers } from "../subscribers.ts";

const logger = new Logger("common/core/encryption/device-list-store");

type DeviceListState =
  | { readonly kind: "Unread" }
  /** The devices are those read before, if any. */
  | { readonly kind: "Reading"; readonly devices?: readonly OwnDevice[] }
  | { readonly kind: "Read"; readonly devices: readonly OwnDevice[] }
  | { readonly kind: "Failed"; readonly error: CoreError };

const UNREAD: DeviceListState = { kind: "Unread" };

/** The reader's own devices, read when a view asks for them. */
export class DeviceListStore implements ReadableStore<DeviceListState> {
  readonly #core: Core;
  readonly #subscribers = new Subscribers();
  readonly #stops: readonly (() => void)[];
  #state = UNREAD;
  /** Moved on by every read and forgetting, so that only the latest answer counts. */
  #reading = 0;
  readonly subscribe = this.#subscribers.add;

  constructor(core: Core) {
    this.#core = core;
    this.#stops = [
      followUser(core.account, () => this.#forget()),
      followReturns(core.account, () => {
        // A reading that began over the lost network may fail only later.
        if (this.#state.kind === "Failed" || this.#state.kind === "Reading") void this.read();
      }),
    ];
  }

  readonly snapshot = (): DeviceListState => this.#state;

  async read(): Promise<void> {
    this.#reading += 1;
    const reading = this.#reading;
    const devices = "devices" in this.#state ? this.#state.devices : undefined;
    this.#set(devices ? { kind: "Reading", devices } : { kind: "Reading" });
    try {
      const read = await this.#core.devices();
      if (reading === this.#reading) this.#set({ kind: "Read", devices: read });
    } catch (error) {
      if (reading !== this.#reading) return;
      logger.warn("the device list could not be read", { error });
      const failure = error instanceof CoreError ? error : new CoreError({ kind: "Failed", message: reasonOf(error) });
      this.#set({ kind: "Failed", error: failure });
    }
  }

  /** Over once the homeserver has the name; the list shows it at once, and is read again meanwhile. */
  async rename(deviceId: DeviceId, name: string): Promise<void> {
    await this.#core.renameDevice(deviceId, name);
    this.#showAs((devices) => devices.map((one) => (one.id === deviceId ? { ...one, name } : one)));
  }

  /** How the homeserver wants the device's sign-out confirmed. */
  signOutRoute(deviceId: DeviceId): Promise<SignOutRoute> {
    return this.#core.deviceSignOutRoute(deviceId);
  }

  /** Over once the homeserver has signed the device out, as a rename is. */
  async signOut(deviceId: DeviceId, password: string): Promise<void> {
    await this.#core.signOutDevice(deviceId, password);
    this.#showAs((devices) => devices.filter((one) => one.id !== deviceId));
  }

  close(): void {
    for (const stop of this.#stops) stop();
    this.#forget();
  }

  /** Shows what the homeserver has just taken, and reads the list again. */
  #showAs(change: (devices: readonly OwnDevice[]) => readonly OwnDevice[]): void {
    const state = this.#state;
    if ("devices" in state && state.devices) this.#set({ ...state, devices: change(state.devices) });
    void this.read();
  }

  #forget(): void {
    this.#reading += 1;
    if (this.#state.kind !== "Unread") this.#set(UNREAD);
  }

  #set(state: DeviceListState): void {
    this.#state = state;
    this.#subscribers.notify();
  }
}
