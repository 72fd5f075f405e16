/** Why nobody could read what the reader writes, and what ends that, by the kind of the failure. */
export const UNREADABLE_WORDS = {
  TheirIdentityChanged:
    "Their identity changed since you verified them. If they reset it themselves, withdraw the verification in their menu.",
  TheirDeviceUnverified: "They can't read it until they verify their device.",
} as const;
