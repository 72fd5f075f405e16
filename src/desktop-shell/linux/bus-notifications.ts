import dbus, { type DBusInterface, type MessageBus } from "dbus-native";
import type { NotificationContent, NotificationEvents, ShownNotification } from "../interface.ts";
import { busInterface } from "./session-bus.ts";

const SERVICE = "org.freedesktop.Notifications";
const PATH = "/org/freedesktop/Notifications";
/** The action of a press on the notification itself. */
const PRESSED = "default";
const REPLY = "inline-reply";
/** The service decides how long a notification stays. */
const USUAL_TIME = -1;

/** The text as the bus takes it: a message may hold the one character that no text there can. */
const busText = (text: string): string => text.replaceAll("\0", "");

/** The text as a service shows it literally that reads markup. */
const escapeMarkup = (text: string): string =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

interface Service {
  readonly calls: DBusInterface;
  readonly abilities: ReadonlySet<string>;
}

/** Notifications by the desktop's own service. */
export class BusNotifications {
  readonly #bus: MessageBus;
  readonly #shown = new Map<number, NotificationEvents>();
  #service: Promise<Service> | undefined;

  constructor(bus: MessageBus) {
    this.#bus = bus;
  }

  show(content: NotificationContent, events: NotificationEvents): ShownNotification {
    let id: number | undefined;
    let isClosed = false;
    const close = async (): Promise<void> => {
      isClosed = true;
      if (id === undefined || !this.#shown.has(id)) return;
      await (await this.#open()).calls.$callMethod("CloseNotification", [id]);
    };
    const show = async (): Promise<void> => {
      const service = await this.#open();
      id = (await service.calls.$callMethod("Notify", notificationOf(content, service.abilities))) as number;
      this.#shown.set(id, events);
      if (isClosed) await close();
    };
    show().catch((error) => events.failed(error));
    return { close: () => void close().catch(() => undefined) };
  }

  /** Finds the service at the first notification; one that was missing is looked for again at the next. */
  #open(): Promise<Service> {
    this.#service ??= this.#find();
    this.#service.catch(() => {
      this.#service = undefined;
    });
    return this.#service;
  }

  async #find(): Promise<Service> {
    const calls = await busInterface(this.#bus, SERVICE, PATH, SERVICE);
    const told = (id: number): NotificationEvents | undefined => this.#shown.get(id);
    await calls.$subscribe("ActionInvoked", (id: number, action: string) => {
      if (action === PRESSED) told(id)?.clicked();
      else if (/^\d+$/.test(action)) told(id)?.acted(Number(action));
    });
    await calls.$subscribe("NotificationClosed", (id: number) => {
      const events = told(id);
      this.#shown.delete(id);
      events?.closed();
    });
    const abilities = new Set((await calls.$callMethod("GetCapabilities", [])) as string[]);
    if (abilities.has(REPLY))
      await calls.$subscribe("NotificationReplied", (id: number, text: string) => told(id)?.replied(text));
    return { calls, abilities };
  }
}

/** The arguments of the service's "Notify". */
function notificationOf(content: NotificationContent, abilities: ReadonlySet<string>): unknown[] {
  const { title, body, replyPlaceholder, actions } = content;
  const hasReply = replyPlaceholder !== undefined && abilities.has(REPLY);
  const buttons = actions.flatMap((text, index) => [`${index}`, text]);
  const hints = {
    "desktop-entry": new dbus.Variant("s", "Talvero"),
    category: new dbus.Variant("s", "im.received"),
    ...(hasReply ? { "x-kde-reply-placeholder-text": new dbus.Variant("s", replyPlaceholder) } : {}),
  };
  return [
    "Talvero",
    0,
    "",
    busText(title),
    busText(abilities.has("body-markup") ? escapeMarkup(body) : body),
    [PRESSED, "Open", ...(hasReply ? [REPLY, "Reply"] : []), ...buttons],
    hints,
    USUAL_TIME,
  ];
}
