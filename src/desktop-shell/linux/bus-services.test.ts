import dbus from "dbus-native";
import { afterAll, beforeAll, expect, it } from "vitest";
import { openTestBus, type TestBus } from "../../testing/message-bus.ts";
import type { NotificationEvents } from "../interface.ts";
import { BusNotifications } from "./bus-notifications.ts";
import { followColourScheme } from "./colour-scheme.ts";
import { askForFile } from "./file-dialogues.ts";
import { readIdleTime } from "./idle-monitor.ts";
import { busInterface } from "./session-bus.ts";
import { openTray } from "./tray.ts";

let bus: TestBus;
beforeAll(async () => {
  bus = await openTestBus();
});
afterAll(() => bus.close());

/**
 * One point with four different bytes in the order red, green, blue, opacity, so that a wrong byte
 * order shows in the tray test.
 */
const PICTURE = { width: 1, height: 1, pixels: Uint8Array.of(1, 2, 3, 255) };

/** Listeners that write down what they hear, and a wait for the next of it. */
function heard(): { readonly events: NotificationEvents; readonly next: () => Promise<string> } {
  // Events queue up here, so one that arrives before anybody waits is not lost. The tests can
  // therefore emit several signals and read them afterwards in order.
  const all: string[] = [];
  let wake = (): void => undefined;
  const hear = (what: string): void => {
    all.push(what);
    wake();
  };
  return {
    events: {
      clicked: () => hear("clicked"),
      closed: () => hear("closed"),
      failed: () => hear("failed"),
      replied: (text) => hear(`replied ${text}`),
      acted: (index) => hear(`acted ${index}`),
    },
    next: async () => {
      // The queue is checked again after each wake. There is one place for a waiter, so a second
      // wait started at the same time would replace the first; the tests await one after the
      // other.
      while (all.length === 0) await new Promise<void>((done) => (wake = done));
      return all.shift() ?? "";
    },
  };
}

it("shows notifications by the desktop's service, with its markup escaped, and hears what becomes of them", async () => {
  const app = bus.connect();
  const notifications = new BusNotifications(app);
  // The body holds markup, an ampersand and a null character. The title holds an ampersand too,
  // but it must arrive unescaped, since the escaping applies to the body alone.
  const content = { title: "A & B", body: "1 < 2 & <b>bold\0</b>", replyPlaceholder: "Message @A", actions: ["Read"] };
  const tooEarly = heard();
  // Nobody owns the service's name yet, so this one fails. The same object is used again below,
  // which proves that a failed search is not kept and the next notification looks anew.
  notifications.show(content, tooEarly.events);
  expect(await tooEarly.next()).toBe("failed");

  const shown: unknown[][] = [];
  const service = dbus.defineInterface({
    name: "org.freedesktop.Notifications",
    methods: {
      GetCapabilities: { out: { names: "as" }, handler: () => ["body", "body-markup", "inline-reply"] },
      Notify: {
        in: { app: "s", replaces: "u", icon: "s", title: "s", body: "s", actions: "as", hints: "a{sv}", time: "i" },
        out: { id: "u" },
        // The push returns the new length of the list, which doubles as the notification's id: the
        // first one shown gets 1, and the signals below use that number.
        handler: ({ title, body, actions, hints }) =>
          shown.push([title, body, actions, hints["x-kde-reply-placeholder-text"]]),
      },
      CloseNotification: { in: { id: "u" }, handler: ({ id }) => service.emit.NotificationClosed?.(id, 3) },
    },
    signals: {
      ActionInvoked: { args: { id: "u", action: "s" } },
      NotificationClosed: { args: { id: "u", reason: "u" } },
      NotificationReplied: { args: { id: "u", text: "s" } },
    },
  });
  const desktop = bus.connect();
  // The interface is exported before the name is taken, so whoever finds the name also finds the
  // object behind it.
  await desktop.export("/org/freedesktop/Notifications", service);
  await desktop.ownName("org.freedesktop.Notifications");

  const { events, next } = heard();
  const notification = notifications.show(content, events);
  while (shown.length === 0) await new Promise((done) => setTimeout(done, 5));
  // The actions travel as one flat list of pairs, key then label. The content's own button has its
  // index "0" as key, which comes back as the number 0 in "acted 0".
  const actions = ["default", "Open", "inline-reply", "Reply", "0", "Read"];
  expect(shown).toEqual([["A & B", "1 &lt; 2 &amp; &lt;b&gt;bold&lt;/b&gt;", actions, "Message @A"]]);
  // What either is answered comes behind the notification's id.
  await desktop.listNames();
  await app.listNames();
  service.emit.ActionInvoked?.(1, "default");
  service.emit.ActionInvoked?.(1, "0");
  service.emit.NotificationReplied?.(1, "typed");
  expect([await next(), await next(), await next()]).toEqual(["clicked", "acted 0", "replied typed"]);
  // Closing goes the whole way round: the app calls CloseNotification, the handler above answers
  // with the NotificationClosed signal, and that signal is what reaches the listener.
  notification.close();
  expect(await next()).toBe("closed");
});

it("shows its icon and menu in a tray that starts later than the app", async () => {
  // Opening succeeds without a watcher on the bus; the icon merely counts as not shown.
  const tray = await openTray(bus.connect(), PICTURE);
  expect(tray.shown).toBe(false);

  const registered: string[] = [];
  const watcher = dbus.defineInterface({
    name: "org.kde.StatusNotifierWatcher",
    methods: {
      RegisterStatusNotifierItem: { in: { service: "s" }, handler: ({ service }) => void registered.push(service) },
    },
  });
  const desktop = bus.connect();
  await desktop.export("/StatusNotifierWatcher", watcher);
  await desktop.ownName("org.kde.StatusNotifierWatcher");
  // Taking the watcher's name makes the bus announce a new owner, upon which the tray registers
  // itself. Nothing here calls it again.
  while (!tray.shown) await new Promise((done) => setTimeout(done, 5));
  const [item = ""] = registered;

  const chosen: string[] = [];
  tray.setMenu(["Open_it", "Quit"].map((label) => ({ label, choose: () => chosen.push(label) })));
  const menu = await busInterface(desktop, item, "/MenuBar", "com.canonical.dbusmenu");
  type Row = readonly [id: number, properties: { readonly label: string }];
  // The reply is the revision followed by the root entry, which is itself an id, its properties
  // and its rows; only the rows matter here.
  const [, [, , rows]] = (await menu.$callMethod("GetLayout", [0, -1, []])) as [number, [number, object, Row[]]];
  expect(rows.map(([id, { label }]) => [id, label])).toEqual([
    [1, "Open__it"],
    [2, "Quit"],
  ]);
  // Ids count from 1, so 2 is the second entry, "Quit".
  await menu.$callMethod("Event", [2, "clicked", new dbus.Variant("s", ""), 0]);
  expect(chosen).toEqual(["Quit"]);
  const icon = await busInterface(desktop, item, "/StatusNotifierItem", "org.kde.StatusNotifierItem");
  // The point 1, 2, 3, 255 comes back with its opacity moved to the front.
  expect(await icon.$readProp("IconPixmap")).toEqual([[1, 1, Buffer.of(255, 1, 2, 3)]]);
  tray.remove();
});

it("asks for a file's place over its window by the desktop's dialogue", async () => {
  const app = bus.connect();
  const desktop = bus.connect();
  const asked: unknown[][] = [];
  // One answer for each question in turn: a chosen file, then a dialogue that was cancelled.
  const answers = [{ uris: ["file:///home/ada/a%20b.json"] }, undefined];
  const answer = dbus.defineInterface({
    name: "org.freedesktop.portal.Request",
    methods: {},
    signals: { Response: { args: { response: "u", results: "a{sv}" } } },
  });
  const chooser = dbus.defineInterface({
    name: "org.freedesktop.portal.FileChooser",
    methods: {
      SaveFile: {
        in: { parent: "s", title: "s", options: "a{sv}" },
        out: { handle: "o" },
        handler: async ({ parent, title, options }) => {
          asked.push([parent, title, options.current_name]);
          // This must match the path that the asking side works out for itself, or the answer is
          // ignored. A bus name such as ":1.5" becomes "1_5" in it.
          const path = `/org/freedesktop/portal/desktop/request/${app.name?.slice(1).replaceAll(".", "_")}/${options.handle_token}`;
          await desktop.export(path, answer);
          const chosen = answers.shift();
          const results = chosen ? { uris: new dbus.Variant("as", chosen.uris) } : {};
          // The delay lets the method's own reply leave first. Code 0 means a choice was made, and
          // the cancelled question gets 1.
          setTimeout(() => answer.emit.Response?.(chosen ? 0 : 1, results), 20);
          return path;
        },
      },
    },
  });
  await desktop.export("/org/freedesktop/portal/desktop", chooser);
  await desktop.ownName("org.freedesktop.portal.Desktop");
  await app.listNames();
  const question = { kind: "Save", offered: "a.json", filters: [], parent: "x11:2a" } as const;
  // The address holds "%20", which has to arrive as a space in the path.
  expect(await askForFile(app, question)).toBe("/home/ada/a b.json");
  expect(await askForFile(app, question)).toBeUndefined();
  expect(asked[0]).toEqual(["x11:2a", "Save", "a.json"]);
});

it("reads from GNOME how long nobody has touched the computer, and fails elsewhere", async () => {
  const reader = bus.connect();
  // This has to come before the monitor takes its name below, as it covers a desktop without one.
  await expect(readIdleTime(reader)).rejects.toThrow();
  const desktop = bus.connect();
  const monitor = dbus.defineInterface({
    name: "org.gnome.Mutter.IdleMonitor",
    methods: { GetIdletime: { out: { time: "t" }, handler: () => 600_000 } },
  });
  await desktop.export("/org/gnome/Mutter/IdleMonitor/Core", monitor);
  await desktop.ownName("org.gnome.Mutter.IdleMonitor");
  expect(await readIdleTime(reader)).toBe(600_000);
});

it("hears whether the desktop's reader prefers dark windows, and fails where the desktop doesn't tell", async () => {
  // A bus of its own, because the file dialogue's test has already taken the portal's name on the
  // shared one and the first attempt here must find nobody.
  const own = await openTestBus();
  const schemes: string[] = [];
  const follow = () => followColourScheme(own.connect(), (scheme) => schemes.push(scheme));
  await expect(follow()).rejects.toThrow();
  const desktop = own.connect();
  const appearance = "org.freedesktop.appearance";
  const number = (value: number) => new dbus.Variant("u", value);
  const settings = dbus.defineInterface({
    name: "org.freedesktop.portal.Settings",
    methods: {
      Read: {
        in: { namespace: "s", key: "s" },
        out: { value: "v" },
        handler: ({ namespace, key }) => {
          if (`${namespace} ${key}` !== `${appearance} color-scheme`) throw new Error("no such setting");
          // The value is wrapped twice, a variant within the variant that the method returns, and
          // still has to be read as 1.
          return new dbus.Variant("v", number(1));
        },
      },
    },
    signals: { SettingChanged: { args: { namespace: "s", key: "s", value: "v" } } },
  });
  await desktop.export("/org/freedesktop/portal/desktop", settings);
  await desktop.ownName("org.freedesktop.portal.Desktop");
  await follow();
  expect(schemes).toEqual(["dark"]);
  // A change of another setting must be passed over. Its value 2 would otherwise add a second
  // "light" to the list.
  settings.emit.SettingChanged?.(appearance, "accent-color", number(2));
  settings.emit.SettingChanged?.(appearance, "color-scheme", number(2));
  settings.emit.SettingChanged?.(appearance, "color-scheme", number(0));
  await expect.poll(() => schemes).toEqual(["dark", "light", "system"]);
  await own.close();
});
