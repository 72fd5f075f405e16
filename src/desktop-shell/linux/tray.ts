/*
 * Offers an icon and its menu as two objects on the message bus, which the desktop's tray host
 * reads and calls. The objects read the tooltip, entries and revision from variables they share
 * with the returned handle, so a setter changes the variable first and then signals the host to
 * read again. The item registers with the tray's watcher at the start and again whenever the
 * watcher's name gets a new owner. Clicks and menu events come back as method calls from the host.
 */
import dbus, { type MessageBus } from "dbus-native";
import { Listeners } from "../../shared/listeners.ts";
import { Logger } from "../../shared/log.ts";
import type { Picture, TrayEntry, TrayIcon } from "../interface.ts";
import { busInterface } from "./session-bus.ts";

const log = new Logger("desktop-shell/linux/tray");

const WATCHER = "org.kde.StatusNotifierWatcher";
const WATCHER_PATH = "/StatusNotifierWatcher";
const ITEM_PATH = "/StatusNotifierItem";
const MENU_PATH = "/MenuBar";

const variant = (type: string, value: unknown): dbus.Variant => new dbus.Variant(type, value);

/** The picture as the tray's host reads it: each point as opacity, red, green, blue. */
function trayPicture({ width, height, pixels }: Picture): readonly unknown[] {
  const bytes = Buffer.alloc(pixels.length);
  for (let at = 0; at < pixels.length; at += 4) {
    // Reads four bytes for each point: 1, 2, 3, 255 is written back as 255, 1, 2, 3.
    const [red = 0, green = 0, blue = 0, opacity = 0] = pixels.subarray(at, at + 4);
    bytes.set([opacity, red, green, blue], at);
  }
  // The host expects a list of pictures in different sizes; this is a list of one.
  return [[width, height, bytes]];
}

/** Puts an icon into the desktop's tray. A tray that starts later, or anew, gets the icon then. */
export async function openTray(bus: MessageBus, picture: Picture): Promise<TrayIcon> {
  const clicks = new Listeners<[]>();
  let tooltip = "";
  let entries: readonly TrayEntry[] = [];
  let revision = 1;

  const item = dbus.defineInterface({
    name: "org.kde.StatusNotifierItem",
    methods: {
      Activate: { in: { x: "i", y: "i" }, handler: () => clicks.tell() },
      SecondaryActivate: { in: { x: "i", y: "i" }, handler: () => clicks.tell() },
      ContextMenu: { in: { x: "i", y: "i" }, handler: () => undefined },
      Scroll: { in: { delta: "i", orientation: "s" }, handler: () => undefined },
    },
    properties: {
      Category: { type: "s", access: "read", value: "Communications" },
      Id: { type: "s", access: "read", value: "talvero" },
      Title: { type: "s", access: "read", value: "Talvero" },
      Status: { type: "s", access: "read", value: "Active" },
      IconName: { type: "s", access: "read", value: "" },
      IconPixmap: { type: "a(iiay)", access: "read", get: () => trayPicture(picture) },
      ToolTip: { type: "(sa(iiay)ss)", access: "read", get: () => ["", [], tooltip, ""] },
      ItemIsMenu: { type: "b", access: "read", value: false },
      Menu: { type: "o", access: "read", value: MENU_PATH },
      WindowId: { type: "i", access: "read", value: 0 },
    },
    signals: { NewToolTip: { args: {} }, NewStatus: { args: { status: "s" } } },
  });

  // An underscore in a menu label marks the access key, and a doubled one stands for itself:
  // "Open_it" is sent as "Open__it".
  const propertiesOf = ({ label }: TrayEntry) => ({
    label: variant("s", label.replaceAll("_", "__")),
    enabled: variant("b", true),
    visible: variant("b", true),
  });
  // Ids are positions counted from 1, because 0 is the menu's root. An id beyond the present
  // entries does nothing, and so do events other than a click, such as hovering.
  const choose = (id: number, event: string): void => {
    if (event === "clicked") entries[id - 1]?.choose();
  };
  const menu = dbus.defineInterface({
    name: "com.canonical.dbusmenu",
    methods: {
      GetLayout: {
        in: { parentId: "i", recursionDepth: "i", propertyNames: "as" },
        out: { revision: "u", layout: "(ia{sv}av)" },
        // The rows are built from the present entries at each call, so the host sees what the last
        // setMenu left.
        handler: () => {
          const rows = entries.map((entry, at) => variant("(ia{sv}av)", [at + 1, propertiesOf(entry), []]));
          return { revision, layout: [0, { "children-display": variant("s", "submenu") }, rows] };
        },
      },
      GetGroupProperties: {
        in: { ids: "ai", propertyNames: "as" },
        out: { properties: "a(ia{sv})" },
        // An empty list of ids asks for all the entries.
        handler: ({ ids }: { readonly ids: readonly number[] }) =>
          entries
            .map((entry, at): [number, unknown] => [at + 1, propertiesOf(entry)])
            .filter(([id]) => ids.length === 0 || ids.includes(id)),
      },
      GetProperty: { in: { id: "i", name: "s" }, out: { value: "v" }, handler: () => variant("s", "") },
      Event: {
        in: { id: "i", eventId: "s", data: "v", timestamp: "u" },
        handler: ({ id, eventId }: { readonly id: number; readonly eventId: string }) => choose(id, eventId),
      },
      EventGroup: {
        in: { events: "a(isvu)" },
        out: { idErrors: "ai" },
        handler: ({ events }: { readonly events: readonly [number, string][] }) => {
          for (const [id, event] of events) choose(id, event);
          return [];
        },
      },
      AboutToShow: { in: { id: "i" }, out: { needUpdate: "b" }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: "ai" },
        out: { updatesNeeded: "ai", idErrors: "ai" },
        handler: () => ({ updatesNeeded: [], idErrors: [] }),
      },
    },
    properties: {
      Version: { type: "u", access: "read", value: 3 },
      Status: { type: "s", access: "read", value: "normal" },
      TextDirection: { type: "s", access: "read", value: "ltr" },
      IconThemePath: { type: "as", access: "read", value: [] },
    },
    signals: { LayoutUpdated: { args: { revision: "u", parent: "i" } } },
  });

  const name = `org.kde.StatusNotifierItem-${process.pid}-1`;
  // Both objects are exported before the name is taken and registered, so a host that reacts at
  // once finds them.
  const exported = [await bus.export(ITEM_PATH, item), await bus.export(MENU_PATH, menu)];
  const owned = await bus.ownName(name);
  let shown = false;
  // Never rejects: without a watcher the icon just stays unshown. That is why the call on a change
  // of owner needs no catch.
  const register = async (): Promise<void> => {
    try {
      const watcher = await busInterface(bus, WATCHER, WATCHER_PATH, WATCHER);
      await watcher.$callMethod("RegisterStatusNotifierItem", [name]);
      shown = true;
    } catch (error) {
      log.info("the desktop has no tray now", { error });
    }
  };
  const daemon = await busInterface(bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus");
  // The signal carries the name, its old owner and its new one. An empty new owner means that the
  // watcher has gone; any other is a fresh watcher that doesn't know this icon yet.
  const followWatcher = (changed: string, _: string, owner: string): void => {
    if (changed !== WATCHER) return;
    shown = false;
    if (owner !== "") void register();
  };
  // Subscribing comes before the first registration, so a watcher that starts between the two
  // steps isn't missed.
  await daemon.$subscribe("NameOwnerChanged", followWatcher);
  await register();
  // The subscription goes first, so a watcher that starts during the removal can't get the icon
  // registered again.
  const remove = async (): Promise<void> => {
    await daemon.$unsubscribe("NameOwnerChanged", followWatcher);
    for (const registration of exported) await registration.remove();
    await owned.release();
  };

  return {
    // A getter, since the value changes as watchers come and go; a copied value would stay as it
    // was at the start.
    get shown() {
      return shown;
    },
    setTooltip(text) {
      tooltip = text;
      item.emit.NewToolTip?.();
    },
    setMenu(next) {
      entries = next;
      // The number has to change with the entries, as it tells the host that its copy is out of
      // date. The first menu set is announced as revision 2, with 0 for the whole menu below the
      // root.
      revision += 1;
      menu.emit.LayoutUpdated?.(revision, 0);
    },
    onClick: (listener) => clicks.add(listener),
    // The icon counts as hidden at once, while the bus is tidied up in the background and a
    // failure there is only logged.
    remove() {
      shown = false;
      remove().catch((error) => log.warn("the tray icon could not be removed", { error }));
    },
  };
}
