let hasPressed = false;

/** For the window's first key and first press of the pointer. */
export function noteInput(): void {
  hasPressed = true;
}

/** Whether the reader has pressed anything in this window. The engine's own mark of it is set at every load. */
export const hasHadInput = (): boolean => hasPressed;
