import dbus, { type DBusInterface, type MessageBus } from "dbus-native";
import { Logger } from "../../shared/log.ts";

const log = new Logger("desktop-shell/linux/session-bus");

/** How long a service may take to answer; a dialogue's answer comes as a signal and isn't bound by it. */
const ANSWER_MS = 5000;

/** The desktop session's message bus (D-Bus); none where there is no bus, and then its services are missing too. */
export async function openSessionBus(): Promise<MessageBus | undefined> {
  try {
    const bus = dbus.sessionBus({ plainValues: true, timeout: ANSWER_MS });
    bus.connection.on("error", (error) => log.warn("the message bus failed", { error }));
    await bus.listNames();
    return bus;
  } catch (error) {
    log.warn("there is no message bus: notifications, the tray and the desktop's dialogues are missing", { error });
    return undefined;
  }
}

/** A service's interface by its names; fails when nobody offers it. */
export async function busInterface(
  bus: MessageBus,
  service: string,
  path: string,
  name: string,
): Promise<DBusInterface> {
  return await bus.getService(service).getInterface(path, name);
}
