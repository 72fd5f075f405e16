import type { DeviceListStore } from "../../../common/core/encryption/device-list-store.ts";
import type { System } from "../../../common/core/system.ts";

interface DevicesSectionProps {
  readonly devices: DeviceListStore;
  readonly system: System;
  readonly clock: () => number;
}

/** Stands in for the list of the reader's devices. */
export function DevicesSection(_: DevicesSectionProps) {
  return null;
}
