import { useEffect, useRef } from "react";

/** Closes the dialogue that asks for it, and no other that was opened since: after it has gone this does nothing. */
export function useOwnClose(onClose: () => void): () => void {
  const isOpen = useRef(true);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  return () => {
    if (isOpen.current) onClose();
  };
}
