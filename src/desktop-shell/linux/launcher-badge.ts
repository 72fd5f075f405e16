import dbus, { type MessageBus } from "dbus-native";

const PATH = "/com/canonical/unity/launcherentry/talvero";
const INTERFACE = "com.canonical.Unity.LauncherEntry";

/** Shows a count on the app's icon in the docks that know this signal; others don't listen. */
export function showLauncherBadge(bus: MessageBus, count: number): void {
  const badge = { count: new dbus.Variant("x", count), "count-visible": new dbus.Variant("b", count > 0) };
  bus.sendSignal(PATH, INTERFACE, "Update", "sa{sv}", ["application://Talvero.desktop", badge]);
}
