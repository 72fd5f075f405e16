import { type ReactNode, useEffect, useState } from "react";
import { Logger } from "../../shared/log.ts";
import { useStore } from "../core/use-store.ts";
import { ValueStore } from "../core/value-store.ts";
import { HeldKeys } from "./focus/held-keys.ts";

const logger = new Logger("common/controls/late-view");

/** By then the first rooms and messages are drawn. A script that loads earlier would keep them waiting. */
const AHEAD_AFTER_MS = 1000;

type View<Props> = (props: Props) => ReactNode;

/** What loads each of the views. */
const loads: (() => Promise<void>)[] = [];

/**
 * A view that shows only once its reader opens it, and that the first paint doesn't wait for. Its script loads ahead of
 * time; whoever opens it before that sees it whole as soon as it is there, and nothing that they type meanwhile is lost.
 */
export function lateView<Props extends object>(load: () => Promise<View<Props>>): View<Props> {
  const view = new ValueStore<View<Props> | undefined>(undefined);
  let loading: Promise<void> | undefined;
  const loadOnce = (): Promise<void> => {
    loading ??= load().then(view.set, (error: unknown) => {
      logger.error("a view's script could not be loaded", { error });
      view.set(() => null);
    });
    return loading;
  };
  loads.push(loadOnce);
  return (props) => {
    const Loaded = useStore(view);
    const isThere = Loaded !== undefined;
    const [keys] = useState(() => new HeldKeys());
    useEffect(() => {
      if (isThere) {
        // What is drawn inside this one has taken the focus before. React's own work ends first: it would undo the text.
        queueMicrotask(keys.release);
      } else {
        keys.hold();
        void loadOnce();
      }
    }, [isThere, keys]);
    useEffect(() => keys.release, [keys]);
    return isThere && <Loaded {...props} />;
  };
}

/** Loads the views one after another, each when the page has nothing else to do. */
export async function loadViewsAhead(): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, AHEAD_AFTER_MS));
  for (const load of loads) {
    await new Promise((resolve) => requestIdleCallback(resolve));
    await load();
  }
}
