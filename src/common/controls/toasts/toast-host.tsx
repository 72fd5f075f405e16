import { type ReactNode, useCallback, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import { classNames } from "../class-names.ts";
import { standAside } from "./stand-aside.ts";
import styles from "./toast-host.module.css";
import { type Toast, ToastContext } from "./use-toast.ts";

/** How long a toast stays unless a newer one takes its place: longer where there is much to read. */
const TOAST_DURATION_MS = 4000;
const LETTER_MS = 80;

interface ShownToast extends Toast {
  readonly id: number;
}

const keepAside = (toast: HTMLElement | null) => (toast ? standAside(toast) : undefined);

/** Shows the toasts of the views under it, one at a time, over everything else. */
export function ToastHost({ children }: { readonly children?: ReactNode }) {
  const [shown, setShown] = useState<ShownToast>();
  const show = useCallback((toast: Toast) => setShown((before) => ({ ...toast, id: (before?.id ?? 0) + 1 })), []);

  useEffect(() => {
    if (!shown) return;
    const duration = Math.max(TOAST_DURATION_MS, LETTER_MS * shown.text.length);
    const timer = setTimeout(() => setShown((now) => (now === shown ? undefined : now)), duration);
    return () => clearTimeout(timer);
  }, [shown]);

  return (
    <ToastContext value={show}>
      {children}
      {/* In the body, as the cards are: one of them would hide what went wrong in it. */}
      {createPortal(
        <div className={styles.layer} aria-live="polite">
          {shown && (
            <p
              key={shown.id}
              ref={keepAside}
              role="status"
              className={classNames(styles.toast, shown.kind === "Failure" && styles.failure)}
            >
              <span className={styles.words}>{shown.text}</span>
            </p>
          )}
        </div>,
        document.body,
      )}
    </ToastContext>
  );
}
