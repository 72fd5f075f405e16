import { type ReactNode, useEffect, useState } from "react";
import { lateModule } from "../core/late-module.ts";
import { useStore } from "../core/use-store.ts";
import { HeldKeys } from "./focus/held-keys.ts";

type View<Props> = (props: Props) => ReactNode;

/**
 * A view that shows only once its reader opens it. Whoever does so before its script has come sees it whole as soon as
 * it is there, and nothing that they type meanwhile is lost.
 */
export function lateView<Props extends object>(fetch: () => Promise<View<Props>>): View<Props> {
  const view = lateModule(fetch, () => null);
  return (props) => {
    const Loaded = useStore(view);
    const isThere = Loaded !== undefined;
    const [keys] = useState(() => new HeldKeys());
    useEffect(() => {
      if (isThere) {
        // What is drawn inside this one has taken the focus before. React's own work ends first: it would undo the text.
        queueMicrotask(() => void keys.release());
      } else {
        keys.hold();
        void view.load();
      }
    }, [isThere, keys]);
    useEffect(() => () => void keys.release(), [keys]);
    return isThere && <Loaded {...props} />;
  };
}
