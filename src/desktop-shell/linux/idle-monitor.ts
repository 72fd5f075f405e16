import type { MessageBus } from "dbus-native";
import { busInterface } from "./session-bus.ts";

const MONITOR = "org.gnome.Mutter.IdleMonitor";
const PATH = "/org/gnome/Mutter/IdleMonitor/Core";

/** The milliseconds since the last input to any program, from a desktop whose X display doesn't know; fails on others. */
export async function readIdleTime(bus: MessageBus): Promise<number> {
  const monitor = await busInterface(bus, MONITOR, PATH, MONITOR);
  return Number(await monitor.$callMethod("GetIdletime", []));
}
