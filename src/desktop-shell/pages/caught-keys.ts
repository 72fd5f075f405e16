import { isGesturePressed } from "../../shared/shortcuts/shortcut-catalogue.ts";
import type { PageSettings } from "./page-wire.ts";

type CaughtKeys = PageSettings["caughtKeys"];

/** The type of the window message by which a frame inside the page tells it of such a key. */
const FRAME_KEY_MESSAGE = "talvero:frame-key";

/** Takes the keys that the main process catches before anything else in this frame hears of them. */
export function catchKeys(keys: CaughtKeys, tell: (action: string) => void): void {
  window.addEventListener(
    "keydown",
    (event) => {
      const caught = keys.find(({ gestures }) => gestures.some((gesture) => isGesturePressed(event, gesture)));
      if (caught === undefined) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      tell(caught.action);
    },
    true,
  );
}

/** Catches keys in a frame inside the page, which may be somebody else's player: the page's relay tells them on. */
export function catchFrameKeys(keys: CaughtKeys): void {
  catchKeys(keys, (action) => window.top?.postMessage({ type: FRAME_KEY_MESSAGE, action }, "*"));
}

/** What a frame may say is no more than one of the actions. */
export function hearFrameKeys(keys: CaughtKeys, tell: (action: string) => void): void {
  window.addEventListener("message", ({ data }) => {
    if (data?.type !== FRAME_KEY_MESSAGE) return;
    const caught = keys.find(({ action }) => action === data.action);
    if (caught !== undefined) tell(caught.action);
  });
}

/** Has a shortcut that is pressed before the page's scripts have run reach them then, unless the reader has typed on. */
export function passOnEarlyShortcut(scriptsRan: Promise<unknown>): void {
  let last: KeyboardEvent | undefined;
  const note = (press: KeyboardEvent): void => {
    last = press;
  };
  window.addEventListener("keydown", note);
  void scriptsRan.then(() => {
    window.removeEventListener("keydown", note);
    if (last?.ctrlKey || last?.metaKey) document.dispatchEvent(new KeyboardEvent("keydown", last));
  });
}
