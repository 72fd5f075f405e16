import { type KeyPress, latinKeyOf } from "../../shared/shortcuts/shortcut-catalogue.ts";

/** Keys with Ctrl that edit text or move in it; every other one may be a shortcut of the browser's. */
const EDITING = new Set(["a", "c", "v", "x", "y", "z", "backspace", "delete", "home", "end", "enter", "insert"]);
/** Keys with Ctrl and Shift that edit text or move in it. */
const EDITING_WITH_SHIFT = new Set(["v", "z", "backspace", "home", "end", "enter"]);

const IS_MAC = navigator.platform.startsWith("Mac");

/** Whether the browser might do something of its own at this press. */
export function isBrowserKey(press: KeyPress, isMac = IS_MAC): boolean {
  const key = latinKeyOf(press).toLowerCase();
  // Asks for the menu of what has the focus, as the menu key does.
  if (press.shiftKey && key === "f10") return false;
  if (/^f\d+$/.test(key) || key.startsWith("browser")) return true;
  // The browser's list of its processes.
  if (press.shiftKey && key === "escape") return true;
  // Its browsers go by the command key; the others move in a text and edit it.
  if (isMac && !press.metaKey) return false;
  if (press.ctrlKey || press.metaKey) {
    const editing = press.shiftKey ? EDITING_WITH_SHIFT : EDITING;
    return !editing.has(key) && !key.startsWith("arrow");
  }
  return press.altKey && (key.startsWith("arrow") || key === "home" || key === "d" || key === "f" || key === "e");
}

/** Fields that can't be written in are none of these, nor are boxes to tick: the browser has its own page's menu there. */
const EDITABLE = ":read-write";
const isEditable = (target: EventTarget | null): boolean => target instanceof Element && !!target.closest(EDITABLE);

const linkOf = (event: Event): HTMLAnchorElement | undefined =>
  event.composedPath().find((target) => target instanceof HTMLAnchorElement && target.href !== "") as
    | HTMLAnchorElement
    | undefined;

type EventsByName = WindowEventMap;

/** Hears the event after every listener that the page has on its way; a listener that stops it stops it here too. */
function hearLast<Name extends keyof EventsByName>(name: Name, hear: (event: EventsByName[Name]) => void): void {
  const again = (): void => {
    window.removeEventListener(name, hear);
    window.addEventListener(name, hear);
  };
  window.addEventListener(name, again, true);
}

/**
 * Prevents the event's default action once every listener of the page has seen it as untouched. A listener that stops
 * the event would end its way before that, so there the default is prevented with the stop.
 */
function preventLast<Name extends keyof EventsByName>(
  name: Name,
  isUnwanted: (event: EventsByName[Name]) => boolean,
): void {
  const prevent = (event: EventsByName[Name]): void => {
    if (!event.defaultPrevented && isUnwanted(event)) event.preventDefault();
  };
  hearLast(name, prevent);
  window.addEventListener(
    name,
    (event) => {
      for (const stop of ["stopPropagation", "stopImmediatePropagation"] as const) {
        const own = event[stop];
        const value = (): void => {
          prevent(event);
          own.call(event);
        };
        Object.defineProperty(event, stop, { value });
      }
    },
    true,
  );
}

/**
 * Keeps Ctrl with the wheel from zooming the page. What may stop a wheel has every scroll wait for the page, so it
 * listens only while Ctrl is down.
 */
function guardZoom(): void {
  const prevent = (event: WheelEvent): void => {
    if (event.ctrlKey) event.preventDefault();
  };
  const follow = ({ ctrlKey }: MouseEvent | KeyboardEvent): void => {
    if (ctrlKey) window.addEventListener("wheel", prevent, { passive: false });
    else window.removeEventListener("wheel", prevent);
  };
  for (const name of ["keydown", "keyup", "pointermove", "wheel"] as const) {
    window.addEventListener(name, follow, { capture: true, passive: true });
  }
}

/** Keeps the browser's own shortcuts and zoom, and the opening of what is dropped, away from any frame of an app. */
export function guardFrame(): void {
  preventLast("keydown", isBrowserKey);
  guardZoom();
  const hasNoPlace = (event: DragEvent): boolean =>
    event.dataTransfer?.types.includes("Files") || !isEditable(event.target);
  preventLast("drop", hasNoPlace);
  const refuse = (event: DragEvent): boolean => {
    if (!hasNoPlace(event)) return false;
    // The pointer says so too.
    if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
    return true;
  };
  // Of a pointer that comes to rest on another element, the page hears by the first alone.
  preventLast("dragenter", refuse);
  preventLast("dragover", refuse);
}

/**
 * Keeps the browser's menus, new windows, navigation and dropped files away from the app's page. What the page leaves
 * unhandled and would lead to an address goes to `openElsewhere`.
 */
export function guardPage(openElsewhere: (url: string) => void): void {
  guardFrame();
  preventLast("contextmenu", (event) => !isEditable(event.target));
  // The mouse's own buttons for "back" and "forward".
  preventLast("mouseup", (event) => event.button > 2);

  const openLink = (event: MouseEvent): void => {
    const link = event.defaultPrevented || event.button > 1 ? undefined : linkOf(event);
    if (link === undefined) return;
    event.preventDefault();
    openElsewhere(link.href);
  };
  hearLast("click", openLink);
  hearLast("auxclick", openLink);
  window.open = (url) => {
    if (url !== undefined) openElsewhere(new URL(url, location.href).href);
    return null;
  };
}
