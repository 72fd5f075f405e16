import { useIsShown } from "../use-is-shown.ts";

/** Closes the dialogue that asks for it, and no other that was opened since: after it has gone this does nothing. */
export function useOwnClose(onClose: () => void): () => void {
  const isShown = useIsShown();
  return () => {
    if (isShown()) onClose();
  };
}
