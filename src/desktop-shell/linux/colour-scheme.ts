import type { MessageBus } from "dbus-native";
import type { ThemeSource } from "../interface.ts";
import { busInterface } from "./session-bus.ts";

const PORTAL = "org.freedesktop.portal.Desktop";
const PATH = "/org/freedesktop/portal/desktop";
const SETTINGS = "org.freedesktop.portal.Settings";
const APPEARANCE = "org.freedesktop.appearance";
const COLOUR_SCHEME = "color-scheme";

/** What the desktop's settings say by numbers; any other number is no preference. */
const schemeOf = (value: unknown): ThemeSource => (value === 1 ? "dark" : value === 2 ? "light" : "system");

/**
 * Tells whether the desktop's reader prefers dark or light windows, now and at each change; "system" where they prefer
 * neither. Fails on desktops that don't tell.
 */
export async function followColourScheme(bus: MessageBus, tell: (scheme: ThemeSource) => void): Promise<void> {
  const settings = await busInterface(bus, PORTAL, PATH, SETTINGS);
  await settings.$subscribe("SettingChanged", (namespace: string, key: string, value: unknown) => {
    if (namespace === APPEARANCE && key === COLOUR_SCHEME) tell(schemeOf(value));
  });
  tell(schemeOf(await settings.$callMethod("Read", [APPEARANCE, COLOUR_SCHEME])));
}
