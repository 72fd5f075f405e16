/** Timers stand still while the machine sleeps: the clock is looked at again after so long. */
const LOOK_MS = 30_000;

/** Calls back once the clock has reached a time, also where the machine slept meanwhile; gives what ends the wait. */
export function atTime(timeMs: number, call: () => void): () => void {
  let timer: NodeJS.Timeout;
  const look = (): void => {
    const left = timeMs - Date.now();
    timer = setTimeout(() => (Date.now() < timeMs ? look() : call()), Math.min(Math.max(0, left), LOOK_MS)).unref();
  };
  look();
  return () => clearTimeout(timer);
}
