import { createContext, use } from "react";

/** A short sentence on the outcome of something that the reader did. */
export interface Toast {
  readonly kind: "Failure" | "Result";
  readonly text: string;
}

/** Shows a toast at once, in place of the one on screen. It stays the same function while its host lives. */
export type ShowToast = (toast: Toast) => void;

export const ToastContext = createContext<ShowToast | undefined>(undefined);

export function useToast(): ShowToast {
  const show = use(ToastContext);
  if (!show) throw new Error("a view asked for the toast outside its host");
  return show;
}
