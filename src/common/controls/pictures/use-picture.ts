import { type RefCallback, useCallback, useState, useSyncExternalStore } from "react";
import type { PictureState } from "../../core/pictures/picture-store.ts";
import type { Listener, Remover } from "../../core/readable-store.ts";
import { followView } from "../follow-view.ts";

/** A picture that its readers make load. */
export interface Picture {
  readonly state: PictureState;
  readonly subscribe: (listener: Listener) => Remover;
}

const NOTHING = (): Remover => () => {};

/** Reads a picture. One that is not wanted yet is not asked for, but shown where it is there. */
export function usePicture(picture: Picture, isWanted = true): PictureState {
  const isRead = isWanted || picture.state.kind === "Loaded";
  return useSyncExternalStore(isRead ? picture.subscribe : NOTHING, () => picture.state);
}

/** What comes this near to the view is loaded, so that it is there when the reader comes to it. */
const NEAR = 1000;

/** Whether an element has come near the view: of a long list only what is looked at is asked for. */
export function useNearView(): readonly [boolean, RefCallback<Element>] {
  const [isNear, setNear] = useState(false);
  const follow = useCallback(
    (element: Element | null) =>
      element && !isNear ? followView(element, NEAR, (isIn) => isIn && setNear(true)) : undefined,
    [isNear],
  );
  return [isNear, follow];
}

type PictureLoad = "Waiting" | "Loaded" | "Failed";

/** Follows how a picture element gets on with one address: its two handlers are for the element. */
export function usePictureLoad(url: string | undefined) {
  const [told, setTold] = useState<{ readonly url: string; readonly kind: PictureLoad }>();
  const tell = (kind: PictureLoad) => (): void => {
    if (url !== undefined) setTold({ url, kind });
  };
  const kind: PictureLoad = told?.url === url && told ? told.kind : "Waiting";
  return { kind, onLoad: tell("Loaded"), onError: tell("Failed") };
}
