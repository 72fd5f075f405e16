/** Keys with Ctrl that edit text or move in it; every other one may be a shortcut of the browser's. */
const EDITING = new Set(["a", "c", "v", "x", "y", "z", "backspace", "delete", "home", "end", "enter", "insert"]);

function isBrowserKey(event: KeyboardEvent): boolean {
  const key = event.key.toLowerCase();
  if (/^f\d+$/.test(key) || key.startsWith("browser")) return true;
  if (event.ctrlKey || event.metaKey) return !EDITING.has(key) && !key.startsWith("arrow");
  return event.altKey && (key.startsWith("arrow") || key === "home" || key === "d" || key === "f" || key === "e");
}

const EDITABLE = "input, textarea, [contenteditable]:not([contenteditable='false'])";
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

/** Keeps the browser's own shortcuts away from a page that is an app. */
export const guardKeys = (): void => preventLast("keydown", isBrowserKey);

/**
 * Keeps the browser's menus, new windows, navigation and dropped files away from the app's page. What the page leaves
 * unhandled and would lead to an address goes to `openElsewhere`.
 */
export function guardPage(openElsewhere: (url: string) => void): void {
  guardKeys();
  preventLast("contextmenu", (event) => !isEditable(event.target));
  const holdsFiles = (event: DragEvent): boolean => event.dataTransfer?.types.includes("Files") ?? false;
  for (const name of ["dragover", "drop"] as const)
    preventLast(name, (event) => holdsFiles(event) || !isEditable(event.target));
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
