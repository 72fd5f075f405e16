/*
 * Gives the order and the words in which devices are shown.
 */
import { headerTime } from "../../../common/controls/time-texts.ts";
import type { OwnDevice } from "../../../shared/core-port/encryption.ts";

/** This device first, the others as the core gives them. */
export const devicesInOrder = (devices: readonly OwnDevice[]): readonly OwnDevice[] => [
  ...devices.filter(({ isThisDevice }) => isThisDevice),
  ...devices.filter(({ isThisDevice }) => !isThisDevice),
];

/**
 * A name of blanks alone trims to an empty string, which || passes over in favour of the id; ??
 * would keep it.
 */
export const deviceTitle = ({ name, id }: Pick<OwnDevice, "name" | "id">): string => name?.trim() || id;

export const lastSeenText = ({ lastSeenMs }: Pick<OwnDevice, "lastSeenMs">, now: number): string | undefined =>
  lastSeenMs === undefined ? undefined : headerTime(lastSeenMs, now);
