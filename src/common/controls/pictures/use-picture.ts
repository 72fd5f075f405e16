import { type RefCallback, useCallback, useState, useSyncExternalStore } from "react";
import type { PictureState } from "../../core/pictures/picture-store.ts";
import type { Listener, Remover } from "../../core/readable-store.ts";
import { followView } from "../follow-view.ts";

/** A picture that its readers make load. */
export interface Picture {
  readonly state: PictureState;
  readonly subscribe: (listener: Listener) => Remover;
}

/** Pictures this near to the view are loaded, so that they are there when it comes to them. */
const NEAR = 1000;

const NOTHING = (): Remover => () => {};

/**
 * Reads a picture once the element that shows it comes near the view: of a long list only what is looked at is asked for.
 */
export function usePicture(picture: Picture): readonly [PictureState, RefCallback<Element>] {
  const [isNear, setNear] = useState(false);
  const frame = useCallback(
    (element: Element | null) =>
      element && !isNear ? followView(element, NEAR, (isIn) => isIn && setNear(true)) : undefined,
    [isNear],
  );
  const isRead = isNear || picture.state.kind === "Loaded";
  const state = useSyncExternalStore(isRead ? picture.subscribe : NOTHING, () => picture.state);
  return [state, frame];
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
